// How long the processor works on something. Other programs make that no longer, and a slower computer makes the
// yardstick longer, too.

export function startTimer(): () => number {
  const start = process.cpuUsage();
  return () => {
    const { user, system } = process.cpuUsage(start);
    return user + system;
  };
}

export function timeOf(work: () => unknown): number {
  const stop = startTimer();
  work();
  return stop();
}

const yardstick = JSON.stringify(
  Array.from({ length: 100_000 }, (_, at) => ({
    id: `id ${at}`,
    lines: [`line ${at}`, at],
    next: null,
  })),
);

/** About 0.05 s on a computer at rest. */
export const timeOfYardstick = (): number => timeOf(() => JSON.parse(yardstick));
