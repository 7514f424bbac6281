// Which voice speaks for which service. Chosen once, from the settings alone: a voice that is set
// and fails is never replaced by another.

import { refusal } from '../common/refusal.js';
import { type Environment, readSetting } from '../common/settings.js';
import { createApprovedVoice } from './approved-voice.js';
import type { VoiceAccess } from './narration-routes.js';
import { createStandardVoice } from './standard-voice.js';
import { trustedVESKMobileVoiceGateway } from './vesk-mobile-voice-gateway.js';
import { TRAINED_VESK_VOICE_ID } from './vesk-trained-voice.js';
import { createTrainedVoice, VESKWarmVoiceSession } from './vesk-trained-voice-resident.js';
import type { Voice } from './voice.js';
import { voiceEngine } from './voice-engine.js';

type Cast = Readonly<Record<'answers' | 'manager' | 'coordination' | 'reports', Voice>>;

function narratorCast(environment: Environment, closing: AbortSignal): Cast {
  if (!voiceEngine(environment)) {
    const voice = createStandardVoice({ closing });
    return { answers: voice, manager: voice, coordination: voice, reports: voice };
  }
  const voice = createApprovedVoice({ environment, closing });
  return {
    answers: voice,
    manager: { ...voice, label: 'Original VESK Chatterbox Nano' },
    coordination: voice,
    reports: { ...voice, label: 'Original approved Chatterbox VESK' },
  };
}

export function chooseVoices(environment: Environment, localOwnerRequest: VoiceAccess) {
  const isTestNode = readSetting('VESK_CUSTOM_TTS_QA_ENABLED', environment);
  const model = readSetting('VESK_CUSTOM_TTS_MODEL', environment);
  if (isTestNode && model && model !== TRAINED_VESK_VOICE_ID) {
    throw refusal(500, 'VESK configured voice does not match the pinned trained model');
  }
  const closing = new AbortController();
  const session = isTestNode ? new VESKWarmVoiceSession({ environment }) : null;
  const trained = session && createTrainedVoice({ session, environment });
  const admits: VoiceAccess = (request) =>
    localOwnerRequest(request) ||
    (isTestNode && trustedVESKMobileVoiceGateway(request, environment));

  return {
    ...narratorCast(environment, closing.signal),
    // A briefing is longer than the trained voice can speak.
    ...(trained && { answers: trained, manager: trained, coordination: trained }),
    /** Decides from where the audio of answers and coordinations may be requested. */
    admits,
    /** Ends every speech worker; jobs that are still waiting fail without starting one. */
    async close(): Promise<void> {
      closing.abort();
      await session?.close();
    },
  };
}
