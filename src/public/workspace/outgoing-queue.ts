// A queue for the frames that a device sends over a live channel. It limits their rate, because the
// node closes a connection that sends too fast.

/** Half of what the node accepts within a second, because frames may arrive in bursts. */
const MOST_FRAMES = 8;
const WINDOW_MS = 1000;
/**
 * A frame that has waited this long is dropped. By then, the other devices have its change from the
 * relay.
 */
const LONGEST_WAIT_MS = 10_000;

export function makeOutgoingQueue(
  options: {
    /** A frame that would wait longer is dropped. */
    readonly longestWaitMs?: number;
    readonly now?: () => number;
    readonly wait?: (milliseconds: number) => Promise<void>;
  } = {},
) {
  const {
    longestWaitMs = LONGEST_WAIT_MS,
    now = () => performance.now(),
    wait = (milliseconds) => new Promise((resolve) => setTimeout(resolve, milliseconds)),
  } = options;
  const sentAt: number[] = [];
  let last: Promise<void> = Promise.resolve();

  async function sendInTurn(send: () => Promise<boolean>, added: number): Promise<void> {
    const earliest = sentAt.length < MOST_FRAMES ? now() : (sentAt[0] ?? 0) + WINDOW_MS;
    if (Math.max(earliest, now()) - added > longestWaitMs) return;
    if (earliest > now()) await wait(earliest - now());
    if (!(await send())) return;
    sentAt.push(now());
    if (sentAt.length > MOST_FRAMES) sentAt.shift();
  }

  return {
    /**
     * Calls `send` as soon as everything before it has been sent and the rate limit allows. `send`
     * returns whether it sent a frame. Completes after that, or when the frame has waited for too
     * long and is dropped.
     */
    add(send: () => Promise<boolean>): Promise<void> {
      const added = now();
      const turn = last.then(() => sendInTurn(send, added));
      // A failure is reported to the caller that added the frame. The queue goes on with the next
      // one.
      last = turn.catch(() => undefined);
      return turn;
    },
  };
}
