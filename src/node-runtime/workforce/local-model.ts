// Answers a request on this machine: one adapter process for each answer, one JSON text in and one
// out. What the adapter says about its own trouble stays here; it may hold paths or evidence.

import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { fieldsOf } from '../../public/common/fields.js';
import type { RefusalCode } from '../../public/common/refusal-codes.js';
import { is } from '../../public/common/shapes.js';
import { cutText, parseJson, textOf } from '../../public/common/text.js';
import {
  type ChildOutcome,
  listedEnvironment,
  runChild,
  SYSTEM_VARIABLES,
} from '../common/child-process.js';
import { engineManifest } from '../common/engines.js';
import { INSTALLATION_ROOT } from '../common/installation.js';
import { passing, type Refusal, refusal } from '../common/refusal.js';
import { type Environment, readSetting } from '../common/settings.js';
import { CPU_WORKER_VARIABLES, programExists, workerCommand } from '../common/worker-launcher.js';
import { readInstalledModel } from './local-adapter/installed-model.js';
import {
  LONGEST_REQUEST,
  REASONING_SCHEMA,
  type ReasoningReceipt,
  type ReasoningRequest,
} from './reasoning.js';

export const DEFAULT_ADAPTER = join(
  INSTALLATION_ROOT,
  'node-runtime',
  'workforce',
  'local-adapter.js',
);
const TIMEOUT_MS = 85_000;

/** What pages can say more about than that the engine is unavailable. */
const PAGE_CODES: Readonly<Record<string, RefusalCode | null>> = {
  Stopped: null,
  TimeoutError: 'VESK_MODEL_TIMEOUT',
  ModelFileMissing: 'VESK_MODEL_SETUP',
  ModelFileDamaged: 'VESK_MODEL_SETUP',
  ModelSetupDamaged: 'VESK_MODEL_SETUP',
};

interface LocalModelOptions {
  /** Where the settings and the adapter's own variables come from. */
  readonly environment?: Environment;
  readonly python?: string;
  readonly adapter?: string;
  /** Asks Wovent's own adapter with this model, whatever is set up. */
  readonly manifest?: string;
  /** In milliseconds. */
  readonly timeout?: number;
  readonly signal?: AbortSignal | undefined;
}

function failureClass(output: string): string {
  return cutText(textOf(fieldsOf(parseJson(output)).error), 40) || 'RuntimeError';
}

function failureOf({ ending, output }: ChildOutcome): Refusal {
  if (ending === 'not-started') {
    return refusal(503, 'VESK CPU model worker failed to start', 'VESK_MODEL_START_FAILED');
  }
  if (ending === 'timed-out') {
    return refusal(504, 'VESK CPU inference timed out', 'VESK_MODEL_TIMEOUT');
  }
  const name = ending === 'aborted' ? 'Stopped' : failureClass(output);
  if (name === 'ValueError' || name === 'PermissionError') {
    return refusal(422, 'VESK inference rejected invalid scoped evidence', 'VESK_MODEL_EVIDENCE');
  }
  if (name === 'MemoryError') {
    return passing(
      refusal(503, 'VESK CPU inference cannot allocate sufficient RAM', 'VESK_MODEL_RAM'),
    );
  }
  const message = `VESK CPU inference engine unavailable (${name.replace(/[^A-Za-z]/g, '')})`;
  const unavailable = refusal(503, message, 'VESK_MODEL_UNAVAILABLE');
  return Object.assign(unavailable, { pageCode: PAGE_CODES[name] });
}

function readReceipt(request: ReasoningRequest, output: string): ReasoningReceipt {
  const receipt: unknown = JSON.parse(output);
  const LocalReceipt = is.object({
    schema: is.oneOf(REASONING_SCHEMA),
    organizationId: is.oneOf(request.organizationId),
    employeeId: is.oneOf(request.employeeId),
    cpuOnly: is.oneOf(true),
    gpuLayers: is.oneOf(0),
    externalActionExecuted: is.oneOf(false),
    answer: is.text({ pattern: /\S/ }),
    plainText: is.optional(is.text()),
  });
  if (!LocalReceipt(receipt)) throw new Error('Not the receipt of this request');
  return receipt as ReasoningReceipt;
}

/**
 * An adapter that the caller or the settings name is always used. When it fails, no other one steps
 * in.
 */
function adapterOf({ adapter, manifest, environment }: LocalModelOptions) {
  const script = adapter || readSetting('WOVENT_VESK_ADAPTER', environment);
  if (script && !manifest) return { script };
  return { script: DEFAULT_ADAPTER, args: [manifest ?? engineManifest('model', environment)] };
}

/**
 * Why this machine can't answer with a language model, or null when it can. Quoting sources is no
 * such answer.
 */
export async function whatLocalModelLacks(
  environment: Environment = process.env,
): Promise<string | null> {
  const script = readSetting('WOVENT_VESK_ADAPTER', environment);
  if (!script) {
    const model = await readInstalledModel(engineManifest('model', environment)).catch(() => null);
    const isThere = model && existsSync(model.file) && existsSync(model.runtime);
    return isThere ? null : 'a language model (npm run setup -- model)';
  }
  if (!existsSync(script)) return `the adapter ${script}`;
  const interpreter = readSetting('WOVENT_VESK_PYTHON', environment);
  const { command } = workerCommand({ script, interpreter, env: {} });
  return programExists(command, environment) ? null : `the interpreter ${command}`;
}

export async function runPinnedVESK(
  request: ReasoningRequest,
  options: LocalModelOptions = {},
): Promise<ReasoningReceipt> {
  const { environment = process.env, timeout = TIMEOUT_MS, signal } = options;
  const input = JSON.stringify(request);
  if (input.length > LONGEST_REQUEST) throw new Error('VESK request too large');
  const command = workerCommand({
    ...adapterOf(options),
    interpreter: options.python || readSetting('WOVENT_VESK_PYTHON', environment),
    env: {
      ...listedEnvironment([...SYSTEM_VARIABLES, 'VIRTUAL_ENV'], environment),
      ...CPU_WORKER_VARIABLES,
    },
  });
  const limits = { mostOutput: 30_000, mostErrors: 20_000, timeoutMs: timeout };
  const outcome = await runChild({ ...command, ...limits, input, signal });
  if (outcome.exitCode !== 0) throw failureOf(outcome);
  try {
    return readReceipt(request, outcome.output);
  } catch {
    throw refusal(502, 'VESK model receipt verification failed', 'VESK_MODEL_RECEIPT_INVALID');
  }
}
