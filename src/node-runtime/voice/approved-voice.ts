// The owner's own narrator: an engine outside Wovent, in the folder `VESK_VOICE_ENGINE_DIR`.

import { type NarratorOptions, narrate } from './narrator.js';
import { removeSpokenFiles } from './report-voice-worker/approved-engine.js';
import { segmentsOf } from './report-voice-worker/segments.js';
import { getApprovedVESKWake } from './vesk-approved-wake.js';
import { freeMemoryMB, REQUIRED_FREE_MEMORY_MB, type Voice } from './voice.js';
import { isEngineInstalled, voiceEngine } from './voice-engine.js';

export const NARRATOR_READY =
  'Approved VESK voice prerequisites are present; actual synthesis and speakers still require a user test.';

interface ApprovedOptions extends NarratorOptions {
  /** Fires when the node stops. A cancelled job is no reason to kill an engine that isn't ours. */
  readonly closing?: AbortSignal | undefined;
}

export const synthesizeApprovedVESK = (
  text: string,
  options: ApprovedOptions = {},
): Promise<Buffer> =>
  narrate(text, {
    ...options,
    signal: options.closing,
    async clearUp(processId) {
      const engine = voiceEngine(options.environment);
      if (engine) await removeSpokenFiles(engine, segmentsOf(text), processId);
    },
  });

export function createApprovedVoice(
  options: ApprovedOptions & { readonly freeMemory?: () => number },
): Voice {
  const { environment, freeMemory = freeMemoryMB } = options;
  return {
    label: 'Approved original VESK Chatterbox Nano',
    synthesize: (text) => synthesizeApprovedVESK(text, options),
    async readiness() {
      const isInstalled = isEngineInstalled(voiceEngine(environment));
      const approvedWakeReady = await getApprovedVESKWake({ environment }).then(
        () => true,
        () => false,
      );
      const free = freeMemory();
      const obstacle =
        (!isInstalled && 'Original Chatterbox VESK runtime is missing') ||
        (!approvedWakeReady && 'Approved VESK wake voice cannot be integrity-verified') ||
        (free < REQUIRED_FREE_MEMORY_MB &&
          'Insufficient free RAM for approved VESK synthesis. Close unused programs without interrupting active KRT work; the 3500 MB safety gate remains enforced.');
      return {
        available: !obstacle,
        approvedWakeReady,
        approvedVoiceEngineInstalled: isInstalled,
        freeMemoryMB: free,
        requiredFreeMemoryMB: REQUIRED_FREE_MEMORY_MB,
        liveAudioPlaybackVerified: false,
        reason: obstacle || NARRATOR_READY,
      };
    },
  };
}
