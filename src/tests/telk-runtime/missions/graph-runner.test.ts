import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import {
  createTELKOriginalCognition,
  TELK_COGNITION_BRIDGE_SCHEMA,
} from '../../../node-runtime/telk-runtime/reasoning/original-cognition-bridge.js';
import type { ApprovedTask } from '../../../node-runtime/workforce/agent-executor.js';
import { portableSha256 } from '../../../node-runtime/workforce/telk-portable-contract.js';
import { refuses } from '../../support/accounts.js';
import { type Missions, openMissions, stepFor } from '../../support/missions.js';
import { SCRIPTED_ANSWER } from '../../support/scripted-model.js';
import { until } from '../../support/until.js';

const submit = (m: Missions, steps: unknown = [stepFor(m)], requester = m.requester) =>
  m.runner.submit({ ...m.asker, requester, steps });

const states = async (m: Missions) =>
  (await m.missions()).map(({ state, steps }) => [state, steps.map((step) => step.state)].flat());

/** Somebody's live question, which the model answers only when told to. */
async function askLive(m: Missions) {
  let release = (): void => {};
  const released = new Promise<object>((resolve) => (release = () => resolve({})));
  m.model.answer = async () => ({ ...(await released) });
  const { organizationId: orgId, employeeId, assignmentId, requester } = m;
  const answered = m.executor.executeApproved({ orgId, employeeId, assignmentId, requester });
  return { release, answered };
}

test('steps run in order, and each leaves a signed worklog and a draft note', async (t) => {
  const m = await openMissions(t);
  const first = stepFor(await m.employ({ name: 'Nils' }));
  const second = stepFor(m, first);
  const inCapitals = {
    ...second,
    id: second.id.toUpperCase(),
    dependsOn: [first.id.toUpperCase()],
  };
  await submit(m, [inCapitals, first]);
  const outcomes = await m.runAll();
  assert.deepEqual(
    outcomes.map(({ taskId, missionDone, usedReasoningModel }) => [
      taskId,
      missionDone,
      usedReasoningModel,
    ]),
    [
      [first.id, false, true],
      [second.id, true, true],
    ],
  );
  const worklogs = await m.records('ai-worklog');
  assert.deepEqual(
    (await m.missions())[0]?.steps.map(({ id, outputRef }) => [outputRef, `graph-${id}`]),
    worklogs.map(({ id, values }) => [id, values.autonomousPhase]),
  );
  assert.deepEqual(
    (await m.records('note')).map(({ values }) => [values.title, values.body]),
    [
      ['AI draft: Mara', SCRIPTED_ANSWER],
      ['AI draft: Nils', SCRIPTED_ANSWER],
    ],
  );
});

test('a mission is admitted only with real, granted assignments of this organization', async (t) => {
  const m = await openMissions(t);
  const { employeeId } = m;
  const assigned = async (...order: [string, Record<string, unknown>?]) =>
    stepFor({ employeeId, assignmentId: await m.assign(employeeId, ...order) });
  const unreal = 'TELK_GRAPH_RUNNER: real assigned employee task required';
  const ungranted = await m.hire();
  for (const [step, status, message] of [
    [null, 403, unreal],
    [{ ...stepFor(m), employeeId: ungranted }, 403, unreal],
    [await assigned('Too short'), 403, unreal],
    [
      await assigned('Look after the boats', { scopeOrganizationId: randomUUID() }),
      403,
      'TELK_GRAPH_RUNNER: cross-organization work rejected',
    ],
    [
      stepFor({ employeeId: ungranted, assignmentId: await m.assign(ungranted) }),
      403,
      'VESK node is not enrolled for this organization, employee and permission',
    ],
    [{ ...stepFor(m), prompt: 'x' }, 400, 'TELK_GRAPH: invalid specialist task shape'],
  ] as const) {
    await refuses(submit(m, [stepFor(m), step]), status, message);
  }
  await refuses(submit(m, []), 400, 'TELK_GRAPH_RUNNER: 1 to 256 assigned steps required');
  const { principal: editor } = await m.addMember('Eve', 'editor');
  const notAdmin = 'TELK_GRAPH_RUNNER: current organization administrator required';
  await refuses(submit(m, undefined, editor), 403, notAdmin);
  await refuses(m.runner.list({ ...m.asker, requester: editor }), 403, notAdmin);
  assert.deepEqual(await states(m), []);

  // Without its management role, the manager is known only by its name. That is enough for a
  // mission that was already admitted, but not for a new one.
  await submit(m);
  await m.write('ai-employee', { managementRole: null }, m.managerId);
  await refuses(submit(m), 403, 'TELK_GRAPH_RUNNER: VESK manager not present');
  assert.equal((await m.runner.runDue()).missionDone, true);
});

test('authority that is lost while a step waits ends it before any work', async (t) => {
  const m = await openMissions(t);
  const { principal: admin } = await m.addMember('Adam', 'admin');
  type Worker = Awaited<ReturnType<typeof m.employ>>;
  const demote = `/api/orgs/${m.organizationId}/members/${admin.userId}`;
  const revoked = { executionState: 'revoked' };
  const losses: [lose: (worker: Worker) => Promise<unknown>, reason: RegExp][] = [
    [({ grantId }) => m.authority.revoke({ ...m.asker, grantId }), /not enrolled for this/],
    [({ employeeId }) => m.write('ai-employee', revoked, employeeId), /real assigned employee/],
    [({ assignmentId }) => m.write('ai-assignment', null, assignmentId), /real assigned employee/],
    [
      ({ assignmentId: id }) => m.write('ai-assignment', { veskInternalDocumentDraft: true }, id),
      /document effect policy unavailable/,
    ],
    [() => m.write('ai-employee', revoked, m.managerId), /VESK manager not enrolled/],
    [() => m.accounts.call('PATCH', demote, m.token, { role: 'editor' }), /access denied/],
  ];
  for (const [lose, reason] of losses) {
    await m.manager.ensureManager(m.asker);
    const worker = await m.employ();
    const first = stepFor(worker);
    const { missionId } = await submit(m, [first, stepFor(m, first)], admin);
    await lose(worker);
    const [outcome, ...others] = await m.runAll();
    assert.match(outcome?.error ?? '', reason);
    assert.deepEqual([others, (await states(m))[0]], [[], ['failed', 'failed', 'blocked']]);
    assert.deepEqual(m.logged.splice(0), [
      `TELK continuity: step ${first.id} of mission ${missionId} failed: ${outcome?.error}`,
    ]);
  }
  assert.deepEqual([m.model.requests, await m.records('ai-worklog')], [[], []]);
});

test('the reason of a failure takes a single line in the log, even if it contains line breaks', async (t) => {
  const m = await openMissions(t);
  await submit(m);
  const loadOrganization = () => Promise.reject(new Error('Disk error\nStep done'));
  assert.equal((await m.makeRunner({ loadOrganization }).runDue()).processed, true);
  assert.match(m.logged.join('\n'), /failed: Disk error Step done$/);
});

test('the stop marker holds everything where it is', async (t) => {
  const m = await openMissions(t);
  await submit(m);
  await m.stop();
  await refuses(submit(m), 409, 'TELK_GRAPH_RUNNER: OWNER_STOP: TELK admission paused');
  assert.deepEqual(await m.runner.runDue(), { processed: false, reason: 'OWNER_STOP' });
  assert.deepEqual(await states(m), [['queued', 'queued']]);
  await m.resume();
  assert.equal((await m.runner.runDue()).missionDone, true);
});

test('a live question delays a step and never fails it', async (t) => {
  const m = await openMissions(t);
  await submit(m);
  const before = await askLive(m);
  assert.equal((await m.runner.runDue()).processed, false);
  assert.deepEqual(await states(m), [['queued', 'queued']]);
  before.release();
  await before.answered;

  // The question arrives after the claim.
  let isWaiting = false;
  let during: Awaited<ReturnType<typeof askLive>> | undefined;
  const runner = m.makeRunner({
    async resolvePrincipal() {
      during = await askLive(m);
      return m.requester;
    },
    executor: {
      ...m.executor,
      executeApproved(task) {
        isWaiting = true;
        return m.executor.executeApproved(task);
      },
    },
  });
  const dispatch = runner.runDue();
  await until(() => isWaiting);
  assert.deepEqual(await runner.runDue(), { busy: true });
  during?.release();
  assert.equal((await dispatch).missionDone, true);
});

test('a step keeps its lease for as long as it waits', async (t) => {
  t.mock.timers.enable({ apis: ['setInterval'] });
  const m = await openMissions(t);
  await submit(m);
  m.model.answer = () => {
    for (let waited = 0; waited < 300_000; waited += 30_000) {
      m.clock.aheadMs += 30_000;
      t.mock.timers.tick(30_000);
    }
    return {};
  };
  assert.equal((await m.runner.runDue()).missionDone, true);
});

test('work that outlasts its lease is kept, and is neither completed nor repeated', async (t) => {
  const m = await openMissions(t);
  await submit(m);
  m.model.answer = () => {
    m.clock.aheadMs = 120_000;
    return {};
  };
  assert.deepEqual(await m.runAll(), [
    { processed: true, passed: false, error: 'TELK_GRAPH: execution lease expired' },
  ]);
  assert.deepEqual(await states(m), [['interrupted', 'interrupted']]);
  assert.equal((await m.records('ai-worklog')).length, 1);
});

test('a result of another dispatch or another job is never stored', async (t) => {
  const m = await openMissions(t);
  for (const [change, reason] of [
    [{ telkPortableDispatchSha256: 'a'.repeat(64) }, 'executor result does not bind TELK dispatch'],
    [{ employeeId: m.managerId }, 'executor result does not bind TELK dispatch'],
    [{ jobId: randomUUID() }, 'work result lacked a current signed node receipt'],
  ] as const) {
    const executeApproved = async (task: ApprovedTask) => ({
      ...(await m.executor.executeApproved(task)),
      ...change,
    });
    await submit(m);
    const { error } = await m.makeRunner({ executor: { ...m.executor, executeApproved } }).runDue();
    assert.equal(error, `TELK_GRAPH_RUNNER: ${reason}`);
  }
  assert.deepEqual(await m.records('ai-worklog'), []);
});

test('the cognition worker’s hypothesis reaches the model as advice', async (t) => {
  const m = await openMissions(t);
  const cognition = createTELKOriginalCognition({
    enabled: true,
    invoke: async ({ task }) => ({
      ...task,
      schema: TELK_COGNITION_BRIDGE_SCHEMA,
      taskDigest: portableSha256(task),
      professionalModelQualified: false,
      productionReady: false,
      externalEffectsExecuted: false,
      memoryPayloadSha256: 'a'.repeat(64),
      hypothesis: 'Rinse first',
    }),
  });
  await submit(m);
  await m.makeRunner({ cognition }).runDue();
  assert.match(m.model.requests[0]?.question ?? '', /not a tool grant: "Rinse first"$/);
});

test('the maker’s engineer runs the fixed tests in place of a model when asked for them', async (t) => {
  const m = await openMissions(t);
  const { employeeId } = await m.employ({ name: 'Orvan', templateId: 'software-engineer' });
  const { principal: editor } = await m.addMember('Eve', 'editor');
  for (const [description, maker, runsTests, isEditors = false] of [
    ['Run the regression suite', m.asFeature, true],
    ['Run the regression suite', m.asFeature, false, true],
    ['Write about our tests', m.asFeature, false],
    ['Run the regression suite', { ...m.asFeature, id: randomUUID() }, false],
  ] as const) {
    const assignmentId = await m.assign(employeeId, description, {
      portfolioKey: isEditors ? null : 'wovent',
    });
    if (isEditors) {
      await m.writeAs(editor.userId, 'ai-assignment', { portfolioKey: 'wovent' }, assignmentId);
    }
    await submit(m, [stepFor({ employeeId, assignmentId })]);
    const tasks: ApprovedTask[] = [];
    const executeApproved = (task: ApprovedTask) => {
      tasks.push(task);
      return Promise.reject(new Error('Far enough'));
    };
    await m.makeRunner({ maker, executor: { ...m.executor, executeApproved } }).runDue();
    assert.deepEqual([tasks[0]?.runTests, tasks[0]?.verifiedToolOnly], [runsTests, runsTests]);
  }
});
