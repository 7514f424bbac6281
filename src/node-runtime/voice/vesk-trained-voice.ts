// What the trained voice is called and what it may be asked, and a way to have it speak a single text
// in a process of its own. The node itself uses the resident worker, which loads the model only once.

import { SPOKEN_ANSWER_LENGTH } from '../../public/voice/voice-terms.js';
import type { ChildCommand } from '../common/child-process.js';
import { refusal } from '../common/refusal.js';
import { type Environment, readSetting } from '../common/settings.js';
import { workerCommand } from '../common/worker-launcher.js';
import { runSpeechWorker } from './narrator.js';
import { EXIT_LOW_MEMORY } from './voice.js';
import { voiceEngine, workerEnvironment, workerScript } from './voice-engine.js';
import { verifyPCM16WAV } from './wav.js';

export { TRAINED_VESK_VOICE_ID } from '../../public/voice/voice-terms.js';

export interface TrainedWorkerOptions {
  readonly environment?: Environment | undefined;
  /** By default the interpreter of the owner's engine. */
  readonly python?: string;
  readonly worker?: string;
}

export const isTrainedVoiceText = (text: unknown): boolean =>
  typeof text === 'string' &&
  text.length <= SPOKEN_ANSWER_LENGTH.max &&
  text.trim().length >= SPOKEN_ANSWER_LENGTH.min;

/** Null without an engine: the system's own Python would not have what the model needs. */
export function trainedWorkerCommand(
  script: string,
  options: TrainedWorkerOptions,
): ChildCommand | null {
  const { environment, python = voiceEngine(environment)?.interpreter, worker = script } = options;
  if (!python) return null;
  return workerCommand({
    script: worker,
    interpreter: python,
    env: workerEnvironment(environment),
  });
}

export async function synthesizeTrainedVESKQA(
  text: string,
  options: TrainedWorkerOptions & { readonly enabled?: boolean; readonly timeout?: number } = {},
): Promise<Buffer> {
  const { environment, timeout = 600_000 } = options;
  if (!(options.enabled ?? readSetting('VESK_CUSTOM_TTS_QA_ENABLED', environment))) {
    throw refusal(503, 'Trained VESK QA voice not enabled. Use the approved original voice.');
  }
  if (!isTrainedVoiceText(text)) throw refusal(400, 'VESK signed speech length invalid');
  const command = trainedWorkerCommand(workerScript('vesk-trained-voice-worker.py'), options);
  if (!command) throw refusal(503, 'No VESK custom voice worker available');

  const { ending, exitCode, audio } = await runSpeechWorker(command, text, { timeoutMs: timeout });
  if (ending === 'not-started') throw refusal(503, 'Trained VESK voice worker unavailable');
  if (ending === 'timed-out')
    throw refusal(504, 'Trained VESK inference exceeded resource timeout');
  if (ending === 'flooded') throw refusal(502, 'VESK speech exceeds audio limit');
  if (exitCode === EXIT_LOW_MEMORY) throw refusal(503, 'VESK voice paused to preserve KRT RAM');
  if (exitCode !== 0) throw refusal(503, 'Trained VESK inference was unavailable; no fallback');
  verifyPCM16WAV(audio);
  return audio;
}
