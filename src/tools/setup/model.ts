// Sets up the language model: runtime, weights, one trial question. The manifest that puts them to use
// is written last, so until then AI employees go on answering as they did.

import { randomUUID } from 'node:crypto';
import { stat } from 'node:fs/promises';
import { basename, join, resolve } from 'node:path';
import { sha256OfFile } from '../../node-runtime/common/digests.js';
import { engineFolder, engineManifest } from '../../node-runtime/common/engines.js';
import { removeFile, replaceFile } from '../../node-runtime/common/files.js';
import type { Environment } from '../../node-runtime/common/settings.js';
import type { InstalledModel } from '../../node-runtime/workforce/local-adapter/installed-model.js';
import {
  HAS_ONLY_METAL,
  RUNTIME_PACKAGE,
} from '../../node-runtime/workforce/local-adapter/runtime.js';
import { runPinnedVESK } from '../../node-runtime/workforce/local-model.js';
import { BLOCKED_OUTPUT, type ReasoningRequest } from '../../node-runtime/workforce/reasoning.js';
import { cutText, messageOf } from '../../public/common/text.js';
import { download, type PinnedFile, type Progress } from './download.js';
import { installPackages, versionsIn } from './packages.js';

const ENGINE = new URL('./model/', import.meta.url);
const RUNTIME_VERSION = String(versionsIn(ENGINE)[RUNTIME_PACKAGE]);
export const RUNTIME_FOLDER = `runtime-${RUNTIME_VERSION}`;

const DEFAULT_MODEL = {
  name: 'Qwen2.5-1.5B-Instruct Q4_K_M',
  url: 'https://huggingface.co/Qwen/Qwen2.5-1.5B-Instruct-GGUF/resolve/91cad51170dc346986eccefdc2dd33a9da36ead9/qwen2.5-1.5b-instruct-q4_k_m.gguf',
  bytes: 1_117_320_736,
  sha256: '6a1a2eb6d15622bf3c96857206351ba97e1af16c30d7a74ee38970e434e9407e',
};

/** The runtime's build for each system's processor. All builds together are nine times as large. */
const CPU_BUILDS: Readonly<Record<string, string>> = {
  'linux-x64': 'linux-x64',
  'linux-arm64': 'linux-arm64',
  'linux-arm': 'linux-armv7l',
  'linux-riscv64': 'linux-riscv64',
  'win32-x64': 'win-x64',
  'win32-arm64': 'win-arm64',
  'darwin-x64': 'mac-x64',
};

const PLAIN_REASONS: readonly (readonly [RegExp, string])[] = [
  [/ModelFileDamaged/, 'The file is damaged, or no GGUF model that the runtime can read.'],
  [
    /ModelSetupDamaged/,
    `The runtime does not start. Remove its folder ${RUNTIME_FOLDER} and try again.`,
  ],
  [/RAM/, 'This machine has too little free memory for the model.'],
  [/timed out/, 'The model is too slow on this machine. Try a smaller one.'],
];

interface ModelSetup {
  /** A GGUF file of the user's choice, which is used where it lies. */
  readonly ownFile?: string;
  readonly offered?: PinnedFile & { readonly name: string };
  readonly environment?: Environment;
  readonly say?: (line: string) => void;
  readonly progress?: Progress;
}

export function installRuntime(folder: string): Promise<void> {
  const system = `${process.platform}-${process.arch}`;
  const build = HAS_ONLY_METAL ? 'mac-arm64-metal' : CPU_BUILDS[system];
  if (!build) throw new Error(`There is no runtime for a language model on ${system}.`);
  const required = { [`@${RUNTIME_PACKAGE}/${build}`]: RUNTIME_VERSION };
  return installPackages(folder, ENGINE, required, ['--omit=optional']);
}

function trialRequest(): ReasoningRequest {
  const organizationId = randomUUID();
  const content = 'The boathouse opens at seven on weekdays and at nine on weekends.';
  return {
    organizationId,
    organizationName: 'Trial',
    employeeId: randomUUID(),
    kind: 'organizational_assistant',
    // A question with the words of its source would be answered without the model.
    question: 'Write one sentence for the door: when is the boathouse open?',
    evidence: [
      { organizationId, id: randomUUID(), title: 'Opening hours', content, approved: true },
    ],
    roleStandards: [],
    legalStandards: [],
  };
}

/** Asks the model as the node will, but through a manifest that the node does not look at. */
async function tryOut(folder: string, model: InstalledModel, say: (line: string) => void) {
  const manifest = join(folder, 'trial.json');
  const request = trialRequest();
  say(`Asking: ${request.question}`);
  await replaceFile(manifest, JSON.stringify(model));
  try {
    const { answer, citationStatus, seconds = 0 } = await runPinnedVESK(request, { manifest });
    if (citationStatus === BLOCKED_OUTPUT) throw new Error('The model gave no usable answer');
    say(`${model.name} (${Math.round(seconds)} s): ${answer}`);
  } catch (cause) {
    const message = messageOf(cause);
    const reason = PLAIN_REASONS.find(([pattern]) => pattern.test(message))?.[1] ?? `${message}.`;
    throw new Error(`${reason} The model was not put to use.`, { cause });
  } finally {
    await removeFile(manifest);
  }
}

export async function setUpModel(setup: ModelSetup = {}): Promise<void> {
  const { ownFile, offered = DEFAULT_MODEL, environment, say = console.log, progress } = setup;
  const folder = engineFolder('model', environment);
  if (ownFile && !(await stat(ownFile).catch(() => null))?.isFile()) {
    throw new Error(`There is no file ${ownFile}`);
  }
  say(`Installing the runtime in ${folder} …`);
  await installRuntime(join(folder, RUNTIME_FOLDER));

  const file = ownFile ?? basename(new URL(offered.url).pathname);
  const path = resolve(folder, file);
  if (!ownFile) {
    say(`Downloading ${offered.name} …`);
    await download(offered, path, progress);
  }
  const { size, mtimeMs } = await stat(path);
  const model: InstalledModel = {
    name: cutText(ownFile ? basename(ownFile) : offered.name, 120),
    runtime: RUNTIME_FOLDER,
    file,
    bytes: size,
    modifiedMs: mtimeMs,
    sha256: ownFile ? await sha256OfFile(path) : offered.sha256,
  };
  await tryOut(folder, model, say);
  await replaceFile(engineManifest('model', environment), JSON.stringify(model, null, 2));
  say(
    'The model is set up. AI employees use it from now on, unless they work through an AI service.',
  );
}
