// A JSON list that only grows, held as its own text: writing it out again costs no more than its
// bytes, and an entry is parsed only for whoever asks for it.

import { setImmediate } from 'node:timers/promises';
import { parseJson } from '../../public/common/text.js';
import { SLICE_BYTES } from './large-files.js';

export interface GrowingList {
  /** The entries with commas between them, without the brackets. */
  readonly text: Buffer;
  at(index: number): unknown;
  /**
   * The list with one more entry; this one stays as it is. Both share their memory, so of two lists
   * made from the same one only the later is good: call it under the lock of the list's file.
   */
  with(entry: object): GrowingList;
}

/** A list over its own text, with the place where each entry ends; a comma stands between two. */
function listOver(space: Buffer, ends: readonly number[]): GrowingList {
  const end = ends.at(-1) ?? 0;
  return {
    text: space.subarray(0, end),
    at: (index) => JSON.parse(space.toString('utf8', (ends[index - 1] ?? -1) + 1, ends[index])),
    with(entry) {
      const added = `${end > 0 ? ',' : ''}${JSON.stringify(entry)}`;
      const length = end + Buffer.byteLength(added);
      const grown = length <= space.length ? space : Buffer.alloc(Math.ceil(length * 1.125));
      if (grown !== space) space.copy(grown, 0, 0, end);
      grown.write(added, end);
      return listOver(grown, ends.concat(length));
    },
  };
}

export function growingList(entries: readonly unknown[] = []): GrowingList {
  const texts = entries.map((entry) => JSON.stringify(entry));
  let end = -1;
  const ends = texts.map((text) => {
    end += 1 + Buffer.byteLength(text);
    return end;
  });
  return listOver(Buffer.from(texts.join(',')), ends);
}

/**
 * Takes up a list from its own text, and serves others in between, since a long one takes seconds. Null when
 * the text has another form than a list gives it, or `take` refuses an entry with false.
 *
 * @param firstField the field with which every entry begins, and no object inside of one
 */
export async function readList(
  text: Buffer,
  firstField: string,
  take: (entry: unknown) => boolean,
): Promise<GrowingList | null> {
  // Inside a JSON string it can't occur, because quotes are escaped there.
  const seam = `},{"${firstField}":`;
  const ends: number[] = [];
  let pausedAt = 0;
  for (let from = 0; from < text.length; ) {
    const found = text.indexOf(seam, from);
    const end = found === -1 ? text.length : found + 1;
    const entry = parseJson(text.toString('utf8', from, end));
    if (entry === undefined || !take(entry)) return null;
    ends.push(end);
    from = end + 1;
    if (from - pausedAt < SLICE_BYTES) continue;
    pausedAt = from;
    await setImmediate();
  }
  return listOver(text, ends);
}
