// The trained voice of a test node. Its model takes long to load, so one worker keeps it loaded.

import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { cutText, messageOf } from '../../public/common/text.js';
import { sha256OfFile } from '../common/digests.js';
import { type Environment, readSetting } from '../common/settings.js';
import { TRAINED_VESK_VOICE_ID } from './vesk-trained-voice.js';
import {
  RESIDENT_WORKER,
  type VESKWarmVoiceSession,
} from './vesk-trained-voice-resident/session.js';
import { freeMemoryMB, REQUIRED_FREE_MEMORY_MB, type Voice } from './voice.js';
import { voiceEngine } from './voice-engine.js';

export { VESKWarmVoiceSession } from './vesk-trained-voice-resident/session.js';

const PREWARM_PAUSE_MS = 60_000;

async function isManifestPinned(environment: Environment): Promise<boolean> {
  const folder = readSetting('VESK_TRAINED_MODEL_DIR', environment);
  if (!folder) return false;
  const digest = await sha256OfFile(join(folder, 'VESK_MODEL_MANIFEST.json')).catch(() => null);
  return digest === readSetting('VESK_TRAINED_MANIFEST_SHA256', environment);
}

export function createTrainedVoice(options: {
  readonly session: Pick<VESKWarmVoiceSession, 'speak' | 'warmUp' | 'metrics'>;
  readonly environment: Environment;
  readonly freeMemory?: () => number;
  readonly clock?: () => number;
}): Voice {
  const { session, environment, freeMemory = freeMemoryMB, clock = Date.now } = options;
  let lastPrewarmAt = 0;
  let lastPrewarmError: string | null = null;

  /**
   * Loads the model when a page asks whether the voice is ready, since the page will soon ask for
   * speech.
   */
  function prewarm(): void {
    if (clock() - lastPrewarmAt <= PREWARM_PAUSE_MS) return;
    lastPrewarmAt = clock();
    lastPrewarmError = null;
    session.warmUp({ enabled: true }).catch((error: unknown) => {
      lastPrewarmError = cutText(messageOf(error) || 'model load unavailable', 110);
    });
  }

  return {
    label: TRAINED_VESK_VOICE_ID,
    trainedModel: true,
    synthesize: (text, call) => session.speak(text, call),
    async readiness() {
      const modelManifestVerified = await isManifestPinned(environment);
      const engine = voiceEngine(environment);
      const workerInstalled =
        engine !== null && existsSync(engine.interpreter) && existsSync(RESIDENT_WORKER);
      const { warmed, warming } = session.metrics();
      const isCold = !warmed && !warming;
      const free = freeMemory();
      const obstacle =
        (!modelManifestVerified && 'Custom VESK trained model manifest is missing or mismatched') ||
        (!workerInstalled && 'VESK trained resident voice worker unavailable') ||
        (isCold &&
          free < REQUIRED_FREE_MEMORY_MB &&
          'Insufficient free RAM for custom voice; no synthesis will start.');
      if (!obstacle && isCold) prewarm();
      return {
        available: !obstacle,
        voice: TRAINED_VESK_VOICE_ID,
        modelWarmed: warmed,
        prewarming: !obstacle && !warmed,
        lastPrewarmError,
        modelManifestVerified,
        workerInstalled,
        freeMemoryMB: free,
        requiredFreeMemoryMB: REQUIRED_FREE_MEMORY_MB,
        trainedVoiceCandidate: true,
        productionApproved: false,
        humanListeningApproved: false,
        liveAudioPlaybackVerified: false,
        reason:
          obstacle ||
          'Pinned custom-trained VESK voice candidate available for signed, authorized preview. Human listening and device approval remain open.',
      };
    },
  };
}
