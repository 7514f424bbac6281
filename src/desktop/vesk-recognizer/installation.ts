// What `npm run setup -- listening` puts into the recognizer's folder, and where.

import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import {
  type ChildCommand,
  listedEnvironment,
  SYSTEM_VARIABLES,
} from '../../node-runtime/common/child-process.js';
import { MANIFEST_NAME } from '../../node-runtime/common/engines.js';
import type { Environment } from '../../node-runtime/common/settings.js';

export const LISTENING_ENGINE = 'listening';
export const RECOGNIZER_SCRIPT = fileURLToPath(new URL('../vesk-recognizer.js', import.meta.url));
export const MODEL_NAME = 'vosk-model-small-en-us-0.15';

/** The engine's library, by system, below its package's `lib`. */
const LIBRARIES: Readonly<Record<string, string>> = {
  'linux-x64': 'linux-x86_64/libvosk.so',
  'win32-x64': 'win-x86_64/libvosk.dll',
  'darwin-x64': 'osx-universal/libvosk.dylib',
  'darwin-arm64': 'osx-universal/libvosk.dylib',
};

/** The variables by which a program finds its user's sound server. */
const SOUND_VARIABLES = ['HOME', 'XDG_RUNTIME_DIR', 'PULSE_SERVER', 'PULSE_SOURCE', 'PULSE_COOKIE'];

export const modelFolder = (root: string): string => join(root, MODEL_NAME);
export const packagesFolder = (root: string): string => join(root, 'runtime-0.3.39');

/** The engine's library, or null on a system for which there is none. */
export function libraryFile(root: string): string | null {
  const name = LIBRARIES[`${process.platform}-${process.arch}`];
  return name ? join(packagesFolder(root), 'node_modules', 'vosk', 'lib', name) : null;
}

/** The setup writes this file last, so its presence means that the installation is complete. */
export const manifestFile = (root: string): string => join(root, MANIFEST_NAME);

export const isRecognizerInstalled = (root: string): boolean =>
  [manifestFile(root), packagesFolder(root), join(modelFolder(root), 'am', 'final.mdl')].every(
    existsSync,
  );

function recognizerEnvironment(root: string, environment: Environment): Environment {
  const listed = listedEnvironment([...SYSTEM_VARIABLES, ...SOUND_VARIABLES], environment);
  const library = libraryFile(root);
  if (process.platform !== 'win32' || !library) return listed;
  // Windows looks for the libraries that the engine needs on the search path, however that is spelt.
  const path = Object.keys(listed).find((name) => name.toUpperCase() === 'PATH') ?? 'PATH';
  return { ...listed, [path]: `${join(library, '..')}${delimiter}${listed[path] ?? ''}` };
}

export function recognizerCommand(options: {
  readonly root: string;
  readonly stopFile: string;
  readonly environment: Environment;
  readonly script?: string;
}): ChildCommand {
  const { root, stopFile, environment, script = RECOGNIZER_SCRIPT } = options;
  return {
    command: process.execPath,
    args: [script, '--model', modelFolder(root), '--stop-file', stopFile],
    env: recognizerEnvironment(root, environment),
  };
}
