// What the member has read of a log that goes on changing on their screen.

import type { OperationLog } from '../../log/core.js';

/** Whoever clicks a cell just as a colleague's text appears there hasn't read it. */
const READING_MS = 1000;

interface Shown {
  readonly log: OperationLog;
  readonly since: number;
}

export function createShownLogs(now = () => performance.now()) {
  let logs: readonly Shown[] = [];
  const isRead = ({ since }: Shown): boolean => now() - since >= READING_MS;

  return {
    latest: () => logs.at(-1)?.log,
    add(log: OperationLog): void {
      if (log === logs.at(-1)?.log) return;
      logs = [...logs.slice(Math.max(logs.findLastIndex(isRead), 0)), { log, since: now() }];
    },
    /** The latest one that has been on show for long enough; what was there from the start counts as read. */
    read: () => (logs.findLast(isRead) ?? logs[0])?.log,
    /** That one, and what has been on show since. */
    lately: () => logs.slice(Math.max(logs.findLastIndex(isRead), 0)).map(({ log }) => log),
    /** Nobody reads while they type. `read` is what they had read when they began. */
    endTyping(read: OperationLog): void {
      const latest = logs.slice(-1).map(({ log }) => ({ log, since: now() }));
      logs = [{ log: read, since: Number.NEGATIVE_INFINITY }, ...latest];
    },
  };
}
