// The message records in the device's database, each in an entry of its own. Those of a busy club take
// tens of megabytes, and whoever writes or gets a message must not wait until all are written anew.

import type { StoredMessage } from '../message-format.js';
import { valueOf, valuesBetween } from './requests.js';

type Records = readonly StoredMessage[];

const DIGITS = 8;
const READ_AT_ONCE = 500;

const entryKey = (scope: string, place: number): string =>
  `messages:${scope}:${String(place).padStart(DIGITS, '0')}`;
const lastKey = (scope: string): string => `messages:${scope}:${'9'.repeat(DIGITS)}`;
/** Holds another text each time that a list begins or one of its records is replaced. */
const editionKey = (scope: string): string => `edition:${scope}`;
/** Where earlier versions kept the whole list. A window that was not reloaded since still does. */
const earlierKey = (scope: string): string => `messages:${scope}`;

/** What this window has read last. Of the same edition, only what has been added since is read again. */
let known: {
  readonly scope: string;
  readonly edition: unknown;
  readonly records: Records;
} | null = null;

async function readEntries(store: IDBObjectStore, scope: string): Promise<Records> {
  const edition = await valueOf(store, editionKey(scope));
  const before = known?.scope === scope && known.edition === edition ? known.records : [];
  const records = [...before];
  for (let added = READ_AT_ONCE; added === READ_AT_ONCE; ) {
    const range = [entryKey(scope, records.length), lastKey(scope)] as const;
    const part = (await valuesBetween(store, range, READ_AT_ONCE)) as Records;
    records.push(...part);
    added = part.length;
  }
  known = { scope, edition, records };
  return records;
}

/** What only the list of an earlier version holds. */
async function earlierThan(
  store: IDBObjectStore,
  scope: string,
  records: Records,
): Promise<Records> {
  const earlier = (await valueOf(store, earlierKey(scope))) as Records | null;
  if (!earlier) return [];
  const ids = new Set(records.map(({ payload }) => payload.id));
  return earlier.filter(({ payload }) => !ids.has(payload.id));
}

export async function readMessages(store: IDBObjectStore, scope: string): Promise<Records> {
  const records = await readEntries(store, scope);
  const earlier = await earlierThan(store, scope, records);
  return earlier.length > 0 ? [...records, ...earlier] : records;
}

const renewEdition = (store: IDBObjectStore, scope: string) =>
  store.put({ key: editionKey(scope), value: crypto.randomUUID() });

/** Gives each message of an earlier version's list its entry. Call it before a list is read to be changed. */
export async function adoptEarlierList(store: IDBObjectStore, scope: string): Promise<void> {
  const records = await readEntries(store, scope);
  const earlier = await earlierThan(store, scope, records);
  store.delete(earlierKey(scope));
  if (earlier.length === 0) return;
  for (const [place, value] of earlier.entries()) {
    store.put({ key: entryKey(scope, records.length + place), value });
  }
  // Should this transaction fail, then nobody takes what was read in it for what is stored.
  renewEdition(store, scope);
}

/**
 * Writes what has changed since the list was read. Lists only grow, and a record keeps its place.
 *
 * @param before the list as this transaction has read it
 */
export function writeMessages(
  store: IDBObjectStore,
  scope: string,
  records: Records,
  before: Records = [],
): void {
  const changed = [...records.entries()].filter(([place, value]) => value !== before[place]);
  for (const [place, value] of changed) store.put({ key: entryKey(scope, place), value });
  const isReplaced = changed.some(([place]) => place < before.length);
  if (isReplaced || before.length === 0) renewEdition(store, scope);
}
