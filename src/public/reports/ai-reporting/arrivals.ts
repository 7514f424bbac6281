// Which scheduled report to speak by itself now. Two may be due at the same time, and the second waits
// until the first has been spoken.

import type { MaterializedRecord } from '../../log/core.js';
import { createScheduledSpeechGate } from '../vesk-scheduled-speech.js';
import type { Member } from './options.js';

/**
 * The page looks every nine seconds. After a longer gap its window was hidden, or the computer slept, and
 * nobody expects the report any more.
 */
const LONGEST_GAP_MS = 180_000;

export function createArrivals() {
  const gate = createScheduledSpeechGate({ maxAgeMs: LONGEST_GAP_MS });
  let waiting: readonly string[] = [];
  let lookedAt = 0;

  return {
    /**
     * Takes the member's reports, and whether they want new ones to be spoken. While another one is being
     * spoken, the answer is none.
     */
    next(
      { workspace, userId }: Member,
      reports: readonly MaterializedRecord[],
      { isWanted, isBusy }: { readonly isWanted: boolean; readonly isBusy: boolean },
    ): string | undefined {
      const now = Date.now();
      if (!isWanted || now - lookedAt > LONGEST_GAP_MS) waiting = [];
      lookedAt = now;
      const arrived = gate.take(reports, workspace.id, userId, isWanted);
      if (arrived) waiting = [...waiting, arrived];
      if (isBusy) return undefined;
      const [next, ...others] = waiting;
      waiting = others;
      return next;
    },
    drop(): void {
      waiting = [];
    },
  };
}
