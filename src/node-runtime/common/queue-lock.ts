/** Runs the holder after every earlier holder of the same key, and hands on its outcome. */
export type WithLock = <Result>(key: string, holder: () => Promise<Result>) => Promise<Result>;

/**
 * A lock for each key, kept in memory only while somebody holds or awaits it. It is not reentrant:
 * a holder that asks for its own key waits for itself.
 */
export function createQueueLock(): WithLock {
  const tails = new Map<string, Promise<unknown>>();
  return async (key, holder) => {
    const run = (tails.get(key) ?? Promise.resolve()).then(holder);
    // A failed holder concerns its caller alone; the next one starts all the same.
    const tail = run.then(
      () => undefined,
      () => undefined,
    );
    tails.set(key, tail);
    try {
      return await run;
    } finally {
      if (tails.get(key) === tail) tails.delete(key);
    }
  };
}
