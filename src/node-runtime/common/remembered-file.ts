// Files that stay parsed in memory for as long as they are the same on disk.

import { fileIdentity, readTextFile, withPath } from './files.js';
import { growFile } from './growing-file.js';

/** In one piece or in parts. */
type Text = string | readonly Uint8Array[];

/** What some parts together hold from a place on. */
function* partsFrom(parts: readonly Uint8Array[], place: number): Generator<Uint8Array> {
  let start = 0;
  for (const part of parts) {
    if (start + part.length > place) yield part.subarray(Math.max(place - start, 0));
    start += part.length;
  }
}

/** A JSON file that is parsed again only after it changed on disk. */
export type RememberedFile<Value> = ReturnType<typeof rememberLoaded<Value>>;

/**
 * Remembers what `parse` made of a file's text for as long as the file stays the same. `parse` may
 * throw; then nothing is remembered and the next read tries again.
 */
export const rememberFile = <Value>(
  path: string,
  parse: (text: string) => Value,
): RememberedFile<Value> =>
  rememberLoaded(path, async () => {
    const text = await readTextFile(path);
    return text === null ? null : withPath(path, () => parse(text));
  });

/** The same for a file that `loadValue` reads and parses itself; null when it finds none. */
export function rememberLoaded<Value>(path: string, loadValue: () => Promise<Value | null>) {
  let remembered: {
    readonly identity: string;
    readonly value: Value;
    /** Whether it was written here. Another program may give the same value another text. */
    readonly isOwnText: boolean;
  } | null = null;
  let loading: { readonly identity: string; readonly value: Promise<Value | null> } | null = null;
  let replacing: Promise<void> | null = null;

  async function load(identity: string): Promise<Value | null> {
    try {
      const value = await loadValue();
      if (value === null) return null;
      // If the file was replaced during the read, the value may be returned once but not
      // remembered.
      if ((await fileIdentity(path)) === identity) {
        remembered = { identity, value, isOwnText: false };
      }
      return value;
    } finally {
      if (loading?.identity === identity) loading = null;
    }
  }

  /** The current value; null when there is no file. Callers share it and must not change it. */
  async function read(): Promise<Value | null> {
    const identity = await fileIdentity(path);
    if (identity === null) return null;
    if (remembered?.identity === identity) return remembered.value;
    if (replacing) {
      // The write under way will remember its value, which saves parsing the new file.
      await replacing.catch(() => undefined);
      return read();
    }
    loading = loading?.identity === identity ? loading : { identity, value: load(identity) };
    return loading.value;
  }

  async function write(text: Text, value: Value, same: number) {
    const parts = typeof text === 'string' ? [Buffer.from(text)] : text;
    const identity = await growFile(path, remembered?.identity ?? null, {
      same: remembered?.isOwnText ? same : 0,
      from: (place) => partsFrom(parts, place),
    });
    remembered = identity === null ? null : { identity, value, isOwnText: true };
  }

  return {
    read,
    /** What stays in memory, for measuring it; the file may have changed since. */
    held: () => remembered?.value ?? null,
    /**
     * Replaces the file with a text and remembers the value that the text stands for. Whoever says how many
     * bytes at its start are the `same` as in the text before has only the others written.
     */
    async replace(text: Text, value: Value, same = 0): Promise<void> {
      const writing = write(text, value, same);
      replacing = writing;
      try {
        await writing;
      } finally {
        if (replacing === writing) replacing = null;
      }
    },
  };
}
