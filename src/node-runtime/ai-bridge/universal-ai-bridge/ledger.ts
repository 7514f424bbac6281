// One signed entry for every call to a provider, with digests instead of the texts. Everything here
// must run inside `lockedCall`.

import { createHmac, randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { parseJson } from '../../../public/common/text.js';
import { fileIdentity, publishFile, readBytesFile, replaceFile } from '../../common/files.js';
import { type Slot, slotPath, withSubjectKey } from './credentials.js';
import { refused } from './refused.js';

const MOST_ENTRIES = 20_000;
const EMPTY = { bytes: Buffer.from('[]'), count: 0 };

interface RecordedCall {
  readonly id: string;
  /** The UTC day on which the call began. */
  readonly date: string;
  readonly at: string;
  readonly actor: string;
  readonly status: string;
  readonly promptSha256: string;
  /** Empty for a call that failed. */
  readonly outputSha256: string;
}

function signedEntry(slot: Slot, organizationKey: Uint8Array, call: RecordedCall): string {
  const { id, date, at, actor, status, promptSha256, outputSha256 } = call;
  const { organizationId, provider, scope } = slot;
  const who = { id, date, at, actor, organizationId, provider, scope };
  const fields = { ...who, status, promptSha256, outputSha256 };
  const signature = withSubjectKey(organizationKey, slot, (key) =>
    createHmac('sha256', key).update(JSON.stringify(fields)).digest('hex'),
  );
  return JSON.stringify({ ...fields, signature });
}

function unreadable(): never {
  throw refused(409, 'Bridge audit ledger unreadable');
}

function countEntries(bytes: Buffer): number {
  const entries = parseJson(bytes.toString('utf8'));
  if (entries === undefined) unreadable();
  if (!Array.isArray(entries)) throw refused(409, 'Bridge audit is invalid');
  return entries.length;
}

export function createLedgers(root: string) {
  /** A ledger is parsed once for each identity of its file. Its bytes, up to 10 MB, are not kept. */
  const checked = new Map<string, { readonly identity: string | null; readonly count: number }>();
  const pathOf = (slot: Slot): string => join(root, slotPath(slot, '-audit'));
  const identityOf = (path: string) => fileIdentity(path).catch(unreadable);

  async function read(path: string): Promise<{ readonly bytes: Buffer; readonly count: number }> {
    const identity = await identityOf(path);
    const bytes = await readBytesFile(path).catch(unreadable);
    if (!bytes) return EMPTY;
    // The file was replaced while it was being read, so the result can't be remembered.
    if (identity !== (await identityOf(path))) return { bytes, count: countEntries(bytes) };
    const known = checked.get(path);
    const count = known?.identity === identity ? known.count : countEntries(bytes);
    checked.set(path, { identity, count });
    return { bytes, count };
  }

  return {
    /** Refuses when the slot's ledger is damaged, so that no call is made that can't be recorded. */
    async check(slot: Slot): Promise<void> {
      const path = pathOf(slot);
      if (checked.get(path)?.identity !== (await identityOf(path))) await read(path);
    },

    async append(slot: Slot, organizationKey: Uint8Array, call: RecordedCall): Promise<void> {
      const path = pathOf(slot);
      let { bytes, count } = await read(path);
      if (count >= MOST_ENTRIES) {
        // A kill between the two writes leaves these entries twice, and none lost.
        await publishFile(join(root, slotPath(slot, `-audit-archive-${randomUUID()}`)), bytes);
        ({ bytes, count } = EMPTY);
      }
      const added = `${count > 0 ? ',' : ''}${signedEntry(slot, organizationKey, call)}]`;
      const parts = [bytes.subarray(0, bytes.lastIndexOf(']')), Buffer.from(added)];
      const identity = await replaceFile(path, parts, `${path}.${randomUUID()}.tmp`);
      checked.set(path, { identity, count: count + 1 });
    },
  };
}
