// Time limits that don't count the time for which the computer was asleep.
//
// No clock of Node.js tells that time everywhere. Its monotonic clock, by which its timers run, stands
// still during a sleep on Linux but goes on on macOS and Windows, where a limit has then passed in the
// moment of waking. The time of day goes on everywhere, and jumps too when somebody sets it. So a tick
// looks at the clock again and again: a gap that no busy process explains is a jump.

const TICK_MS = 5000;
const LONGEST_GAP_MS = 2 * TICK_MS;

type Clock = () => number;

function watchJumps(clock: Clock) {
  let read = clock();
  let sum = 0;
  /** How far the clock has jumped since the watch began; less than 0 when it was set back. */
  function jumped(): number {
    const now = clock();
    const passed = now - read;
    read = now;
    if (passed < 0) sum += passed;
    else if (passed > LONGEST_GAP_MS) sum += passed - TICK_MS;
    return sum;
  }
  const ticks = setInterval(jumped, TICK_MS).unref();
  return { jumped, end: () => clearInterval(ticks) };
}

/** Acts once after this much waking time. Returns the function that prevents it. */
export function afterWaking(
  ms: number,
  act: () => void,
  clock: Clock = () => performance.now(),
): () => void {
  const began = clock();
  const watch = watchJumps(clock);
  let timer = setTimeout(expire, ms);
  function expire(): void {
    const slept = watch.jumped();
    const left = ms - (clock() - began - slept);
    if (slept > 0 && left > 0) {
      timer = setTimeout(expire, left);
    } else {
      watch.end();
      act();
    }
  }
  return () => {
    watch.end();
    clearTimeout(timer);
  };
}

/** A clock for work whose limits are stored as times of day, such as leases. */
export function createWorkClock(clock: Clock = Date.now) {
  let watch: ReturnType<typeof watchJumps> | undefined;
  return {
    now: () => clock() - (watch?.jumped() ?? 0),
    /**
     * Until this work ends, the clock stands still while the computer sleeps, and ignores that somebody
     * sets the time. Afterwards it tells the time of day again.
     */
    async during<Result>(work: () => Promise<Result>): Promise<Result> {
      const own = watchJumps(clock);
      watch = own;
      try {
        return await work();
      } finally {
        own.end();
        if (watch === own) watch = undefined;
      }
    },
  };
}
