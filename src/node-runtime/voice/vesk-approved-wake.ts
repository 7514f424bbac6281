// The greeting in the owner's voice: a finished recording, handed out only as it was approved.

import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isSha256HexInAnyCase } from '../../public/common/identifiers.js';
import { is, read } from '../../public/common/shapes.js';
import { sha256Hex } from '../common/digests.js';
import { type Environment, readSetting } from '../common/settings.js';
import { voiceEngine } from './voice-engine.js';
import { isWav } from './wav.js';

export const WAKE_PHRASE = 'VESK is ready to help.';

const UNVERIFIED = 'Original VESK speech identity verification failed';

/**
 * The phrase's recording from a cache folder, if the file beside it names its digest and the
 * approved values.
 */
export async function readWakeRecording(
  folder: string,
  pins: { readonly reference: string; readonly pronunciation: string },
): Promise<Buffer> {
  // An approved value that is not set matches nothing, not even an empty field.
  const pinned = (value: string) => (value ? is.oneOf(value) : is.oneOf());
  const Sidecar = is.object({
    text: is.oneOf(WAKE_PHRASE),
    approved_reference_sha256: pinned(pins.reference),
    tts_pronunciation: pinned(pins.pronunciation),
    wav_sha256: isSha256HexInAnyCase,
  });
  const entry = join(folder, sha256Hex(WAKE_PHRASE));
  const stored: unknown = JSON.parse(await readFile(`${entry}.json`, 'utf8'));
  const { wav_sha256: digest } = read(Sidecar, stored, () => new Error(UNVERIFIED));
  const wav = await readFile(`${entry}.wav`);
  if (wav.length < 128 || wav.length > 4_000_000 || sha256Hex(wav) !== digest || !isWav(wav)) {
    throw new Error('Original VESK approved wake recording integrity failed');
  }
  return wav;
}

export async function getApprovedVESKWake(
  options: {
    readonly folder?: string;
    readonly phrase?: string;
    readonly reference?: string;
    readonly environment?: Environment | undefined;
  } = {},
): Promise<Buffer> {
  const { environment, folder = voiceEngine(environment)?.phraseCache } = options;
  const pinned = readSetting('VESK_WAKE_REFERENCE_SHA256', environment);
  const { phrase = WAKE_PHRASE, reference = pinned } = options;
  if (phrase !== WAKE_PHRASE || reference !== pinned) {
    throw new Error('Approved VESK phrase is fixed');
  }
  if (!folder) throw new Error(UNVERIFIED);
  const pronunciation = readSetting('VESK_WAKE_PRONUNCIATION', environment);
  return readWakeRecording(folder, { reference, pronunciation });
}
