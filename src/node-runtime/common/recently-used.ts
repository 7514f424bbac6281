// What a service keeps in memory for its organizations, within a limit for all of them together.

export function createRecentlyUsed<Value>(limit: number, sizeOf: (value: Value) => number) {
  /** The last used one last. */
  const values = new Map<string, Value>();
  return {
    get: (key: string) => values.get(key),
    delete: (key: string) => void values.delete(key),
    /**
     * Keeps a value as the last used one, however large it is, and lets go of the longest unused ones
     * until all fit. Values may grow while they are kept: their sizes are asked anew each time.
     */
    keep(key: string, value: Value): Value {
      values.delete(key);
      values.set(key, value);
      let size = 0;
      for (const kept of values.values()) size += sizeOf(kept);
      for (const [oldest, kept] of values) {
        if (size <= limit || oldest === key) break;
        values.delete(oldest);
        size -= sizeOf(kept);
      }
      return value;
    },
  };
}
