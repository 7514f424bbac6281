// A JSON list that only grows, held as its own text: writing it out again costs no more than its
// bytes, and an entry is parsed only for whoever asks for it.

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
export function listOver(space: Buffer, ends: readonly number[]): GrowingList {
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
