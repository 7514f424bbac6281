// The node ends a connection that sends too fast, so what a device has to say waits here in line.

/** Half of what the node takes within a second: frames may bunch up on their way. */
const MOST_FRAMES = 8;
const WINDOW_MS = 1000;
/** After this long the relay has delivered the change anyway. */
const LONGEST_WAIT_MS = 10_000;

interface OutgoingQueue {
  /**
   * Calls `send` when everything before it has gone and the pace allows; it tells whether it sent a
   * frame. Completes after that, or when the frame has waited for too long and is dropped.
   */
  add(send: () => Promise<boolean>): Promise<void>;
}

export function makeOutgoingQueue(
  options: {
    /** A frame that would wait longer is dropped. */
    readonly longestWaitMs?: number;
    readonly now?: () => number;
    readonly wait?: (milliseconds: number) => Promise<void>;
  } = {},
): OutgoingQueue {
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
    add(send) {
      const added = now();
      const turn = last.then(() => sendInTurn(send, added));
      // A frame that fails concerns its sender alone.
      last = turn.catch(() => undefined);
      return turn;
    },
  };
}
