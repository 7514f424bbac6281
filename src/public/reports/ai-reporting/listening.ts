// Has the node narrate one of the member's reports, and plays the recording.

import { messageOf } from '../../common/text.js';
import { showWaiting } from '../../ui/waiting.js';
import { createNarrator, NarrationInterrupted, narrationService } from '../../voice/narration.js';
import type { Member, ReportingOptions } from './options.js';
import { type Speech, showSpeech } from './speech.js';

const TEXTS = {
  notAccepted: 'Voice job not accepted',
  interrupted: 'Organization changed; voice playback cancelled',
  interruptedBeforePlayback: 'Organization changed before playback',
  notReady: 'Voice generation is still pending; retry once the local VESK node is available',
};

export function createListening({ token, notify, catchUp }: ReportingOptions) {
  const narrator = createNarrator();
  let speech: Speech | undefined;
  /**
   * Counts the stops, so that a request notices when it was stopped while it waited for the
   * synchronization.
   */
  let stops = 0;

  function tell(next: Speech | undefined): void {
    speech = next;
    showSpeech(speech);
  }

  function stop(): void {
    stops += 1;
    narrator.stop();
    tell(undefined);
  }

  async function listen({ workspace, isCurrent }: Member, reportId: string): Promise<void> {
    stop();
    const stopsBefore = stops;
    function say(phase: Speech['phase'], text: string, notice = text): void {
      notify(notice, phase === 'failed' ? 'failure' : undefined);
      if (stops === stopsBefore) tell({ reportId, phase, text });
    }
    say('preparing', 'Preparing VESK’s voice…', 'Requesting approved VESK voice');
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
      const { voice, ended } = await showWaiting(speaking);
      const label = voice && ` · ${voice}`;
      say('playing', `VESK is speaking${label}`, `Playing original VESK voice narration${label}`);
      const end = await ended;
      if (end === 'failed') throw new Error('The recording broke off');
      if (stops === stopsBefore) tell(undefined);
    } catch (error) {
      // The member has stopped it, or asked for another report.
      if (error instanceof NarrationInterrupted && isCurrent()) return;
      say('failed', `VESK voice unavailable: ${messageOf(error)}`);
    }
  }

  return { listen, stop, afterDraw: (): void => showSpeech(speech) };
}
