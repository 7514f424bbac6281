// Has the node speak the dialog's reply.

import { fieldsOf } from '../../common/fields.js';
import { type Narration, type Narrator, narrationService } from '../narration.js';
import { promisedVoice, type Reply } from '../spoken-answers.js';
import { TRAINED_VESK_VOICE_ID } from '../voice-terms.js';
import { rememberAsker, type VoiceHudOptions } from './options.js';
import type { Speakable } from './requests.js';

const PATIENCE = { polls: 150, intervalMs: 3000 };
const TEXTS = {
  notAccepted: 'VESK voice queue did not accept the signed answer',
  failed: 'Voice engine stopped',
  interrupted: 'Voice playback interrupted, organization changed or HUD closed',
  interruptedBeforePlayback: 'Organization changed or voice interrupted before playback',
  notReady: 'Voice generation has not completed; text answer remains available',
  voiceChanged: 'VESK spoken response model identity changed before playback',
};

export const readReadiness = async ({ request }: VoiceHudOptions, id: string): Promise<Reply> =>
  fieldsOf(await request(`/api/ai/orgs/${id}/assistant/voice/readiness`));

export function speak(
  options: VoiceHudOptions,
  narrator: Narrator,
  { organization, base, body, isAnswer }: Speakable,
  { isTrainedPreview }: { readonly isTrainedPreview: boolean },
): Promise<Narration> {
  const token = options.getToken();
  async function expectVoice(): Promise<string> {
    if (!isAnswer) return '';
    const readiness = await readReadiness(options, organization.id);
    const voice = promisedVoice(readiness, 'VESK voice prerequisites are not available');
    if (isTrainedPreview && (!readiness.trainedVoiceCandidate || voice !== TRAINED_VESK_VOICE_ID)) {
      throw new Error('The pinned custom VESK model is not the current authorized voice');
    }
    return voice;
  }
  const audioDenied = 'Verified VESK WAV delivery denied';
  return narrator.speak({
    service: narrationService({ base, body, token, audioDenied }),
    isCurrent: rememberAsker(options),
    expectVoice,
    patience: PATIENCE,
    texts: TEXTS,
  });
}
