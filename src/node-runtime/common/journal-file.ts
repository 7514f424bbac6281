// A service's journal: one JSON object of lists in one file. Readers share a frozen value. A change
// gets lists of its own around the same frozen entries, so it costs what it changes and not what the
// journal holds:
//
//   await journal.change(({ jobs }) => {
//     jobs.push(next);
//     return amend(jobs, previous, { status: 'done' });
//   });

import { deepFreeze } from '../../public/common/frozen.js';
import type { Shape } from '../../public/common/shapes.js';
import { createQueueLock } from './queue-lock.js';
import { rememberFile } from './remembered-file.js';

/** A private copy: its fields and lists can be changed, the entries in them only replaced. */
export type JournalDraft<Value> = {
  -readonly [Name in keyof Value]: Value[Name] extends readonly (infer Entry)[]
    ? Entry[]
    : Value[Name];
};

export type JournalFile<Value extends object> = ReturnType<typeof openJournalFile<Value>>;

interface JournalOptions<Value> {
  readonly path: string;
  readonly shape: Shape<Value>;
  /** What a missing file stands for. */
  readonly empty: Value;
  /** The error for a file of another shape, or for one that does not parse. */
  readonly damaged: (parseError?: unknown) => Error;
}

/** Replaces an entry of a draft's list by one with these fields, and returns the new entry. */
export function amend<Listed, Entry extends Listed & object>(
  list: Listed[],
  entry: Entry,
  fields: NoInfer<Partial<Entry>>,
): Entry {
  const place = list.lastIndexOf(entry);
  if (place === -1) throw new Error('The entry is not in this list');
  const differs = Object.entries(fields).some(
    ([name, value]) => Reflect.get(entry, name) !== value,
  );
  if (!differs) return entry;
  const amended = { ...entry, ...fields };
  list[place] = amended;
  return amended;
}

/** The JSON text of each entry. Entries never change, so each is converted only once. */
const entryTexts = new WeakMap<object, string>();

function entryText(entry: unknown): string {
  if (typeof entry !== 'object' || entry === null) return JSON.stringify(entry);
  let text = entryTexts.get(entry);
  if (text === undefined) {
    text = JSON.stringify(deepFreeze(entry));
    entryTexts.set(entry, text);
  }
  return text;
}

/** How many entries are converted together. */
const BLOCK = 1000;

/**
 * The bytes of each list in blocks of entries, without its brackets. They are kept because a change
 * leaves most blocks as they are, and converting a journal of years would take a second every time.
 */
const listBlocks = new WeakMap<readonly unknown[], readonly Buffer[]>();

function blocksOf(list: readonly unknown[], earlier: readonly unknown[]): readonly Buffer[] {
  const known = listBlocks.get(list);
  if (known) return known;
  const earlierBlocks = listBlocks.get(earlier) ?? [];
  const blocks = Array.from({ length: Math.ceil(list.length / BLOCK) }, (_, number) => {
    const start = number * BLOCK;
    const entries = list.slice(start, start + BLOCK);
    const block = earlierBlocks[number];
    if (block && isSame(entries, earlier.slice(start, start + BLOCK))) return block;
    return Buffer.from((start > 0 ? ',' : '') + entries.map(entryText).join(','));
  });
  listBlocks.set(list, blocks);
  return blocks;
}

/**
 * The JSON text of an object of lists, in parts. It costs what has changed since `before`, which may share
 * lists and entries with it. None of them is ever changed.
 */
export function journalParts(journal: object, before: object): Buffer[] {
  const fields = Object.entries(journal)
    .filter(([, value]) => value !== undefined)
    .flatMap(([name, value]: [string, unknown], place) => {
      const key = `${place > 0 ? ',' : ''}${JSON.stringify(name)}:`;
      if (!Array.isArray(value)) return [Buffer.from(key + entryText(value))];
      const earlier: unknown = Reflect.get(before, name);
      const blocks = blocksOf(value, Array.isArray(earlier) ? earlier : []);
      return [Buffer.from(`${key}[`), blocks, Buffer.from(']')].flat();
    });
  return [Buffer.from('{'), ...fields, Buffer.from('}')];
}

const isSame = (before: unknown, after: unknown): boolean =>
  Array.isArray(before) && Array.isArray(after)
    ? before.length === after.length && before.every((entry, place) => entry === after[place])
    : before === after;

export function openJournalFile<Value extends object>({
  path,
  shape,
  empty,
  damaged,
}: JournalOptions<Value>) {
  const withLock = createQueueLock();
  const file = rememberFile(path, (text) => {
    let value: unknown;
    try {
      value = JSON.parse(text);
    } catch (error) {
      throw damaged(error);
    }
    if (!shape(value)) throw damaged();
    return deepFreeze(value);
  });
  /** The journal as of the last completed change, without waiting for the lock. */
  const read = async (): Promise<Value> => (await file.read()) ?? deepFreeze(empty);

  return {
    read,
    /**
     * Runs one change after every earlier one and completes with its answer once the journal is on
     * disk. Nothing is written when the change throws or leaves its draft as it was.
     */
    change: <Answer>(
      change: (draft: JournalDraft<Value>) => Answer | Promise<Answer>,
    ): Promise<Answer> =>
      withLock(path, async () => {
        const before = await read();
        const draft = Object.fromEntries(
          Object.entries(before).map(([name, value]) => [
            name,
            Array.isArray(value) ? [...value] : value,
          ]),
        );
        const answer = await change(draft as JournalDraft<Value>);
        const names = Object.keys({ ...before, ...draft });
        const unchanged = names.filter((name) => isSame(Reflect.get(before, name), draft[name]));
        if (unchanged.length < names.length) {
          for (const name of unchanged) draft[name] = Reflect.get(before, name);
          const parts = journalParts(draft, before);
          for (const value of Object.values(draft)) Object.freeze(value);
          await file.replace(parts, Object.freeze(draft) as Value);
        }
        return answer;
      }),
  };
}
