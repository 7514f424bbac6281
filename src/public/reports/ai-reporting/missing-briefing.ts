// Says that the node owes the member a briefing. Its log has the reason, which the member never sees.

import type { ScheduledMode } from '../reporting-engine.js';

export const MISSING_BRIEFING = 'woventMissingBriefing';

/**
 * How often the page, which looks every nine seconds, must find the briefing missing: the node looks
 * once a minute, and what it has made must still arrive. A time would not do, since both may have slept.
 */
const PATIENCE = 10;

export function watchForMissing() {
  let looks = 0;
  return {
    /** Takes what is due and not there, and answers with the line to show; empty when all is well. */
    look([mode]: readonly ScheduledMode[]): string {
      looks = mode ? looks + 1 : 0;
      return looks < PATIENCE
        ? ''
        : `Your ${mode} briefing is due and has not been made. Wovent keeps trying, and whoever runs its node finds the reason in the node’s log. “Generate full briefing” makes one now.`;
    },
    reset(): void {
      looks = 0;
    },
  };
}
