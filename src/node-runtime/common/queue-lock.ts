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

/** Like a lock for each key, but a few holders may have it at once. */
export function createFewAtOnce(most: number): WithLock {
  const lines = new Map<string, { running: number; readonly waiting: (() => void)[] }>();
  return async (key, holder) => {
    const line = lines.get(key) ?? { running: 0, waiting: [] };
    lines.set(key, line);
    if (line.running < most) line.running += 1;
    else await new Promise<void>((resolve) => line.waiting.push(resolve));
    try {
      return await holder();
    } finally {
      // Whoever ends hands their place on, so nobody who comes now gets in between.
      const next = line.waiting.shift();
      if (next) next();
      else line.running -= 1;
      if (line.running === 0) lines.delete(key);
    }
  };
}
