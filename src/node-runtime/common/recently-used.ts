// What a service keeps in memory for its organizations, within a limit for all of them together.

interface RecentlyUsed<Value> {
  get(key: string): Value | undefined;
  /**
   * Keeps a value as the last used one, however large it is, and lets go of the longest unused ones
   * until all fit. Values may grow while they are kept: their sizes are asked anew each time.
   */
  keep(key: string, value: Value): Value;
  delete(key: string): void;
}

export function createRecentlyUsed<Value>(
  limit: number,
  sizeOf: (value: Value) => number,
): RecentlyUsed<Value> {
  /** The last used one last. */
  const values = new Map<string, Value>();
  return {
    get: (key) => values.get(key),
    delete: (key) => void values.delete(key),
    keep(key, value) {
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
