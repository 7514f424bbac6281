// Asks an optional worker program for a hypothesis on how to approach one goal. What it says is advice
// for an AI employee to read, never a plan that grants anything.

import { fileURLToPath } from 'node:url';
import { is } from '../../../public/common/shapes.js';
import { cutText, parseJson } from '../../../public/common/text.js';
import { runChild } from '../../common/child-process.js';
import { type Refusal, refusal } from '../../common/refusal.js';
import { type Environment, readSetting } from '../../common/settings.js';
import { CPU_WORKER_VARIABLES, workerCommand } from '../../common/worker-launcher.js';
import {
  type PortableTask,
  portableSha256,
  validatePortableTask,
} from '../../workforce/telk-portable-contract.js';

export const TELK_COGNITION_GOAL_SCHEMA = 'krt.telk.wovent-cognitive-goal.v1';
export const TELK_COGNITION_BRIDGE_SCHEMA = 'krt.telk.wovent-cognitive-goal-result.v1';

const OWN_WORKER = fileURLToPath(new URL('./cognition-worker.js', import.meta.url));
const COPIED_VARIABLES = ['PATH', 'SYSTEMROOT', 'WINDIR', 'TEMP', 'TMP'];

export interface CognitionGoalRequest {
  readonly schema: typeof TELK_COGNITION_GOAL_SCHEMA;
  readonly task: PortableTask;
  readonly goal: string;
}

interface CognitionOptions {
  readonly enabled?: boolean;
  readonly environment?: Environment;
  readonly python?: string;
  readonly worker?: string;
  readonly timeoutMs?: number;
  /** Used in place of the worker program. */
  readonly invoke?: (request: CognitionGoalRequest) => Promise<unknown>;
  /** Ends a running worker. */
  readonly signal?: AbortSignal;
}

const failure = (message: string): Refusal => refusal(502, `TELK_ORIGINAL_COGNITION: ${message}`);

const isGoal = is.text({ min: 12, max: 250 });

const receiptFor = (task: PortableTask) =>
  is.object({
    schema: is.oneOf(TELK_COGNITION_BRIDGE_SCHEMA),
    organizationId: is.oneOf(task.organizationId),
    employeeId: is.oneOf(task.employeeId),
    taskId: is.oneOf(task.taskId),
    taskDigest: is.oneOf(portableSha256(task)),
    professionalModelQualified: is.oneOf(false),
    productionReady: is.oneOf(false),
    externalEffectsExecuted: is.oneOf(false),
    memoryPayloadSha256: is.digest,
    memoryRecordId: is.anything,
    hypothesis: is.anything,
  });

export function createTELKOriginalCognition({
  enabled = false,
  environment = process.env,
  python = readSetting('TELK_COGNITION_PYTHON', environment),
  worker = readSetting('TELK_COGNITION_WORKER', environment) || OWN_WORKER,
  timeoutMs = 90_000,
  invoke,
  signal,
}: CognitionOptions = {}) {
  if (!is.integer({ min: 1000, max: 180_000 })(timeoutMs)) {
    throw new Error('Invalid cognitive worker timeout');
  }

  async function askWorker(request: CognitionGoalRequest): Promise<unknown> {
    const copied = COPIED_VARIABLES.map((name) => [name, environment[name] ?? ''] as const);
    const env = { ...Object.fromEntries(copied), ...CPU_WORKER_VARIABLES };
    const { ending, exitCode, output } = await runChild({
      ...workerCommand({ script: worker, interpreter: python, env }),
      input: JSON.stringify(request),
      mostOutput: 32_000,
      mostErrors: 12_000,
      timeoutMs,
      signal,
    });
    if (ending === 'not-started') throw failure('worker unavailable');
    if (exitCode !== 0) throw failure('source-pinned worker returned nonzero status');
    const receipt = parseJson(output);
    if (receipt === undefined) throw failure('invalid structured cognitive receipt');
    return receipt;
  }

  async function run({ task, goal }: Pick<CognitionGoalRequest, 'task' | 'goal'>) {
    if (!enabled) throw failure('original cognition is not enabled on this trusted host');
    validatePortableTask(task);
    const isReasoning = task.kind === 'reason' && task.scope === 'ai.reason';
    if (!isReasoning || !isGoal(goal) || portableSha256(goal) !== task.payloadSha256) {
      throw failure('cognitive goal scope mismatch');
    }
    const receipt = await (invoke ?? askWorker)({ schema: TELK_COGNITION_GOAL_SCHEMA, task, goal });
    if (!receiptFor(task)(receipt)) {
      throw failure('original cognitive receipt was not tenant-verified');
    }
    const { hypothesis } = receipt;
    return {
      schema: TELK_COGNITION_BRIDGE_SCHEMA,
      organizationId: task.organizationId,
      employeeId: task.employeeId,
      taskId: task.taskId,
      memoryRecordId: receipt.memoryRecordId,
      memoryPayloadSha256: receipt.memoryPayloadSha256,
      goalPlan: hypothesis === undefined ? '' : cutText(JSON.stringify(hypothesis), 1300),
      originalCognition: true,
      professionalModelQualified: false,
    } as const;
  }

  return { enabled, run };
}

export type OriginalCognition = ReturnType<typeof createTELKOriginalCognition>;
