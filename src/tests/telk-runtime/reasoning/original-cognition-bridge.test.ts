import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import {
  createTELKOriginalCognition,
  TELK_COGNITION_BRIDGE_SCHEMA,
} from '../../../node-runtime/telk-runtime/reasoning/original-cognition-bridge.js';
import {
  createPortableTask,
  portableSha256,
} from '../../../node-runtime/workforce/telk-portable-contract.js';
import { refuses } from '../../support/accounts.js';

const goal = 'Plan the spring regatta';
const task = createPortableTask({
  organizationId: randomUUID(),
  employeeId: randomUUID(),
  managerId: randomUUID(),
  assignmentId: randomUUID(),
  authorizedBy: randomUUID(),
  payload: goal,
});
const RECEIPT = {
  schema: TELK_COGNITION_BRIDGE_SCHEMA,
  organizationId: task.organizationId,
  employeeId: task.employeeId,
  taskId: task.taskId,
  taskDigest: portableSha256(task),
  professionalModelQualified: false,
  productionReady: false,
  externalEffectsExecuted: false,
  memoryPayloadSha256: 'a'.repeat(64),
};

const fails = (outcome: Promise<unknown>, message: string) =>
  refuses(outcome, 502, `TELK_ORIGINAL_COGNITION: ${message}`);

function runWorker(t: TestContext, script: string, name = 'worker.mjs') {
  const folder = mkdtempSync(join(tmpdir(), 'wovent-cognition-'));
  t.after(() => rmSync(folder, { recursive: true }));
  writeFileSync(join(folder, name), script);
  const environment = {
    TELK_COGNITION_WORKER: join(folder, name),
    TELK_COGNITION_PYTHON: join(folder, 'no-interpreter'),
    TELK_MODEL_API_KEY: 'hidden',
  };
  return createTELKOriginalCognition({ enabled: true, environment }).run({ task, goal });
}

test("a worker gets the goal and none of the node's secrets", async (t) => {
  const { goalPlan } = await runWorker(
    t,
    `import { json } from 'node:stream/consumers';
    const { goal } = await json(process.stdin);
    const hypothesis = [goal, process.env.TELK_MODEL_API_KEY, process.env.OMP_NUM_THREADS, 'x'.repeat(5000)];
    console.log(JSON.stringify({ ...${JSON.stringify(RECEIPT)}, hypothesis }));`,
  );
  assert.equal(goalPlan, `["${goal}",null,"2","`.padEnd(1300, 'x'));
});

test('a worker that is missing, fails, floods or talks prose gives a named failure', async (t) => {
  const stopped = 'source-pinned worker returned nonzero status';
  await Promise.all([
    fails(runWorker(t, '', 'worker.py'), 'worker unavailable'),
    fails(runWorker(t, 'process.exit(3)'), stopped),
    fails(runWorker(t, "process.stdout.write('x'.repeat(32_001))"), stopped),
    fails(runWorker(t, "console.log('Just do it')"), 'invalid structured cognitive receipt'),
  ]);
});

test("only the task's own goal is sent, and only its own receipt is accepted", async () => {
  const run = (changes: object, asked = goal) =>
    createTELKOriginalCognition({
      enabled: true,
      invoke: async () => ({ ...RECEIPT, ...changes }),
    }).run({ task, goal: asked });
  assert.equal((await run({})).goalPlan, '');
  await fails(run({}, 'Plan something else'), 'cognitive goal scope mismatch');
  for (const changes of [
    { organizationId: randomUUID() },
    { taskDigest: 'b'.repeat(64) },
    { productionReady: undefined },
    { memoryPayloadSha256: 'A'.repeat(64) },
  ]) {
    await fails(run(changes), 'original cognitive receipt was not tenant-verified');
  }
  await fails(
    createTELKOriginalCognition().run({ task, goal }),
    'original cognition is not enabled on this trusted host',
  );
});
