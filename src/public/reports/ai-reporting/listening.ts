// Has the node narrate one of the member's reports, and plays the recording.

import { messageOf } from '../../common/text.js';
import { showWaiting } from '../../ui/waiting.js';
import { createNarrator, NarrationInterrupted, narrationService } from '../../voice/narration.js';
import type { Member, ReportingOptions } from './options.js';

const TEXTS = {
  notAccepted: 'Voice job not accepted',
  interrupted: 'Organization changed; voice playback cancelled',
  interruptedBeforePlayback: 'Organization changed before playback',
  notReady: 'Voice generation is still pending; retry once the local VESK node is available',
};

export function createListening({ token, notify, catchUp }: ReportingOptions) {
  const narrator = createNarrator();
  /** Stopping overtakes a request that still waits for the synchronization. */
  let stops = 0;

  function stop(): void {
    stops += 1;
    narrator.stop();
  }

  async function listen({ workspace, isCurrent }: Member, reportId: string): Promise<void> {
    stop();
    const stopsBefore = stops;
    notify('Requesting approved VESK voice');
    try {
      // The node narrates only a report that it has.
      await catchUp();
      if (!isCurrent()) throw new Error(TEXTS.interrupted);
      if (stops !== stopsBefore) return;
      const speaking = narrator.speak({
        service: narrationService({
          base: `/api/ai/orgs/${workspace.id}/reports/voice`,
          body: { reportId },
          token: token(),
          audioDenied: 'VESK audio access was denied',
          canCancel: false,
        }),
        isCurrent,
        patience: { polls: 120, intervalMs: 2500 },
        texts: TEXTS,
      });
      // The notice fades long before a briefing has been synthesized.
      const { voice } = await showWaiting(speaking);
      notify(`Playing original VESK voice narration${voice && ` · ${voice}`}`);
    } catch (error) {
      // The member has stopped it, or asked for another report.
      if (error instanceof NarrationInterrupted && isCurrent()) return;
      notify(`VESK voice unavailable: ${messageOf(error)}`);
    }
  }

  return { listen, stop };
}
