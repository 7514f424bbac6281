// What a set of rows is made of, and how two ways to the same result are compared.

/** One line of the table: a ratio of two measurements, and the most that it should be. */
export interface Row {
  readonly title: string;
  readonly ratio: number;
  readonly limit: number;
}

/** Measures its rows one after another. The folder is its own, empty at first and removed afterwards. */
export type RowSet = (folder: string) => AsyncIterable<Row>;

/** One of two ways to a result. What `prepare` makes for each round is not part of the time. */
export interface Way<Prepared> {
  readonly prepare?: () => Prepared;
  readonly run: (prepared: Prepared) => unknown;
}

/** For a callback that a measurement has no use for. */
export const nothing = (): void => {};

export function median(values: readonly number[]): number {
  const sorted = [...values].sort((a, b) => a - b);
  const middle = sorted.length >> 1;
  const upper = sorted[middle] ?? Number.NaN;
  return sorted.length % 2 === 1 ? upper : ((sorted[middle - 1] ?? upper) + upper) / 2;
}

/** Frees what earlier rounds left behind, so that no round pays for another one's garbage. */
export function collectGarbage(): void {
  if (!globalThis.gc) throw new Error('Run the benchmark with --expose-gc');
  globalThis.gc();
}

async function time<Prepared>({ prepare, run }: Way<Prepared>): Promise<number> {
  const prepared = prepare?.() as Prepared;
  // A preparation that writes to disk must be over before the time starts.
  await prepared;
  collectGarbage();
  const start = performance.now();
  await run(prepared);
  return performance.now() - start;
}

/** The median time of `ours` over that of `theirs`, measured by turns after two rounds of warm-up. */
export async function compareTimes<Ours, Theirs>(
  ours: Way<Ours>,
  theirs: Way<Theirs>,
  rounds = 11,
): Promise<number> {
  const times: { ours: number[]; theirs: number[] } = { ours: [], theirs: [] };
  for (let round = -2; round < rounds; round += 1) {
    const [first, second] = [await time(ours), await time(theirs)];
    if (round < 0) continue;
    times.ours.push(first);
    times.theirs.push(second);
  }
  return median(times.ours) / median(times.theirs);
}

/** Starts to measure, and answers the function that stops and tells the milliseconds. */
export type Stopwatch = () => () => number;

export const wallClock: Stopwatch = () => {
  const start = performance.now();
  return () => performance.now() - start;
};

/**
 * The best time of `ours` over that of `theirs`, for short work that mostly allocates. A forced
 * collection hands memory back to the system, and whichever side touches those pages next pays for
 * the faults, which can take several times as long as its own work. So none is forced here, and the
 * least disturbed round counts.
 */
export async function compareBestTimes<Ours, Theirs>(
  ours: Way<Ours>,
  theirs: Way<Theirs>,
  stopwatch = wallClock,
  rounds = 40,
): Promise<number> {
  async function timeOnce<Prepared>({ prepare, run }: Way<Prepared>): Promise<number> {
    const prepared = prepare?.() as Prepared;
    await prepared;
    const stop = stopwatch();
    await run(prepared);
    return stop();
  }
  const best = { ours: Infinity, theirs: Infinity };
  for (let round = 0; round < rounds; round += 1) {
    best.ours = Math.min(best.ours, await timeOnce(ours));
    best.theirs = Math.min(best.theirs, await timeOnce(theirs));
  }
  return best.ours / best.theirs;
}

/** The median memory that the result of `ours` holds, over that of `theirs`. */
export function compareMemory(ours: () => unknown, theirs: () => unknown, rounds = 5): number {
  const held: { ours: number[]; theirs: number[] } = { ours: [], theirs: [] };
  const kept: unknown[] = [];
  const measure = (open: () => unknown): number => {
    collectGarbage();
    const before = process.memoryUsage();
    kept.push(open());
    collectGarbage();
    const after = process.memoryUsage();
    kept.length = 0;
    return after.heapUsed + after.external - before.heapUsed - before.external;
  };
  for (let round = 0; round < rounds; round += 1) {
    held.ours.push(measure(ours));
    held.theirs.push(measure(theirs));
  }
  return median(held.ours) / median(held.theirs);
}
