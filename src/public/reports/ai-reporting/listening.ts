// Has the node narrate one of the member's reports, and plays the recording.

import { textOf } from '../../common/text.js';
import type { MaterializedRecord } from '../../log/core.js';
import { isOnThisComputer, statusOf, withPlace } from '../../ui/node-calls.js';
import { isDictating, isInMeeting } from '../../ui/occupied.js';
import { showWaiting } from '../../ui/waiting.js';
import { createNarrator, NarrationInterrupted, narrationService } from '../../voice/narration.js';
import { adviceOnHearing } from '../../voice/next-steps.js';
import type { Member, ReportingOptions } from './options.js';
import { type Speech, showSpeech } from './speech.js';

const TEXTS = {
  notAccepted: 'Voice job not accepted',
  interrupted: 'Organization changed; voice playback cancelled',
  interruptedBeforePlayback: 'Organization changed before playback',
  notReady: 'Voice generation is still pending; retry once the local VESK node is available',
};

/** The node refuses such a report as somebody else's, since it doesn't have it. */
const VIEWERS_OWN =
  'a viewer’s own briefing stays on this device. VESK can read those that the node makes: turn them on under “Scheduled briefings”';

/** Preparing and speaking a report takes less. One that takes longer was paused with the keyboard's keys. */
const LONGEST_MS = 600_000;

export function createListening({ token, notify, catchUp }: ReportingOptions) {
  const narrator = createNarrator();
  let speech: Speech | undefined;
  let beganAt = 0;
  /** Counts the stops, by which a request notices that it was stopped or that another has taken its place. */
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

  async function listen(
    { workspace, role, isCurrent }: Member,
    { id: reportId, values }: MaterializedRecord,
  ): Promise<void> {
    stop();
    const stopsBefore = stops;
    beganAt = Date.now();
    const wasInMeeting = isInMeeting();
    /** In a meeting that its listener joins meanwhile, the others would hear it too. */
    const isWanted = (): boolean => isCurrent() && (wasInMeeting || !isInMeeting());
    const advice = adviceOnHearing(textOf(values.voiceTranscript));
    function say(phase: Speech['phase'], text: string, notice = text): void {
      notify(notice, phase === 'failed' ? 'failure' : undefined);
      if (stops !== stopsBefore) return;
      tell({ reportId, phase, text, advice: phase === 'failed' ? '' : advice });
    }
    say('preparing', 'Preparing VESK’s voice…', 'Requesting approved VESK voice');
    try {
      const speaking = narrator.speak({
        service: narrationService({
          base: `/api/ai/orgs/${workspace.id}/reports/voice`,
          body: { reportId },
          token: token(),
          audioDenied: 'VESK audio access was denied',
          canCancel: false,
        }),
        isCurrent: isWanted,
        async expectVoice() {
          // The node narrates only a report that it has.
          await catchUp();
          return '';
        },
        patience: { polls: 120, intervalMs: 2500 },
        texts: TEXTS,
      });
      const { voice, ended } = await showWaiting(speaking);
      const label = voice && ` · ${voice}`;
      say('playing', `VESK is speaking${label}`, `Playing original VESK voice narration${label}`);
      const end = await ended;
      if (end === 'failed') throw new Error('The recording broke off');
      // The advice stays, since whoever has listened may look at the page only now.
      if (stops === stopsBefore) tell({ reportId, phase: 'ended', text: '', advice });
    } catch (error) {
      // The member has stopped it, asked for another report, or joined a meeting.
      if (error instanceof NarrationInterrupted && isCurrent()) {
        if (stops === stopsBefore) tell(undefined);
        return;
      }
      const isUnshared = role === 'viewer' && statusOf(error) === 403 && isOnThisComputer();
      say('failed', `VESK voice unavailable: ${isUnshared ? VIEWERS_OWN : withPlace(error)}`);
    }
  }

  /** Whether a briefing that comes by itself has to wait. */
  const isBusy = (): boolean =>
    isDictating() ||
    ((speech?.phase === 'preparing' || speech?.phase === 'playing') &&
      Date.now() - beganAt < LONGEST_MS);

  return { listen, stop, isBusy, afterDraw: (): void => showSpeech(speech) };
}
