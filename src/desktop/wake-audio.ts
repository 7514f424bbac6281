// The greeting that answers VESK's name: the owner's approved recording where a voice of their own
// is set, and otherwise the standard voice, which speaks it once. Neither stands in for the other.

import { join } from 'node:path';
import { sha256Hex } from '../node-runtime/common/digests.js';
import { replaceFile } from '../node-runtime/common/files.js';
import { createQueueLock } from '../node-runtime/common/queue-lock.js';
import type { Environment } from '../node-runtime/common/settings.js';
import {
  STANDARD_VOICE_LABEL,
  synthesizeStandardVoice,
} from '../node-runtime/voice/standard-voice.js';
import {
  getApprovedVESKWake,
  readWakeRecording,
  WAKE_PHRASE,
} from '../node-runtime/voice/vesk-approved-wake.js';
import { voiceEngine } from '../node-runtime/voice/voice-engine.js';

const STANDARD_PINS = { reference: sha256Hex(STANDARD_VOICE_LABEL), pronunciation: WAKE_PHRASE };

export function createWakeAudio(options: {
  readonly userData: string;
  readonly environment: Environment;
  readonly speak?: (text: string) => Promise<Buffer>;
}): () => Promise<Buffer> {
  const { userData, environment, speak = synthesizeStandardVoice } = options;
  const folder = join(userData, 'standard_phrase_cache_v1');
  const withLock = createQueueLock();
  const read = (): Promise<Buffer> => readWakeRecording(folder, STANDARD_PINS);

  async function record(): Promise<Buffer> {
    const wav = await speak(WAKE_PHRASE);
    const entry = join(folder, sha256Hex(WAKE_PHRASE));
    const sidecar = {
      text: WAKE_PHRASE,
      approved_reference_sha256: STANDARD_PINS.reference,
      tts_pronunciation: STANDARD_PINS.pronunciation,
      wav_sha256: sha256Hex(wav),
    };
    await replaceFile(`${entry}.wav`, wav);
    await replaceFile(`${entry}.json`, JSON.stringify(sidecar));
    return read();
  }

  return () =>
    voiceEngine(environment)
      ? getApprovedVESKWake({ environment })
      : withLock(folder, () => read().catch(record));
}
