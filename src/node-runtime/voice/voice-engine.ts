// Where an owner's speech engine lies, and what its workers are told.

import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { listedEnvironment, SYSTEM_VARIABLES } from '../common/child-process.js';
import { type Environment, readSetting } from '../common/settings.js';

const IS_WINDOWS = process.platform === 'win32';
const HOST_VARIABLES = [
  ...SYSTEM_VARIABLES,
  'VIRTUAL_ENV',
  ...(IS_WINDOWS ? [] : ['HOME', 'TMPDIR']),
];
const VOICE_SETTINGS = [
  'VESK_VOICE_ENGINE_DIR',
  'VESK_SYNTHESIS_LOCK',
  'VESK_TRAINED_MODEL_DIR',
  'VESK_TRAINED_MANIFEST_SHA256',
  'VESK_TRAINED_MANIFEST_STATUS',
  'VESK_TRAINED_BLEND_SCALE',
];

export type VoiceEngine = NonNullable<ReturnType<typeof voiceEngine>>;

/** Null while the owner has set no voice. */
export function voiceEngine(environment?: Environment) {
  const setting = readSetting('VESK_VOICE_ENGINE_DIR', environment);
  if (!setting) return null;
  const folder = resolve(setting);
  return {
    interpreter: join(
      folder,
      'venv',
      ...(IS_WINDOWS ? ['Scripts', 'python.exe'] : ['bin', 'python']),
    ),
    wrapper: join(folder, 'run_vesk_voice_guarded.py'),
    /** For the files of the segment that is being spoken. */
    samples: join(folder, 'samples'),
    phraseCache: join(folder, 'approved_phrase_cache_v1'),
  };
}

export const isEngineInstalled = (engine: VoiceEngine | null): engine is VoiceEngine =>
  engine !== null && existsSync(engine.wrapper) && existsSync(engine.interpreter);

/** A worker script of this folder. */
export const workerScript = (name: string): string => fileURLToPath(new URL(name, import.meta.url));

/** All that a speech worker sees: what a program needs to start, and the voice's own settings. */
export const workerEnvironment = (environment: Environment = process.env): Environment => ({
  ...listedEnvironment(HOST_VARIABLES),
  ...listedEnvironment(VOICE_SETTINGS, environment),
});
