// Missions and the manager on a whole node: routes, timers and restarts.

import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import type { Environment } from '../../../node-runtime/common/settings.js';
import type { ListedMission } from '../../../node-runtime/telk-runtime/missions/durable-graph.js';
import { fieldsOf } from '../../../public/common/fields.js';
import { stepFor } from '../../support/missions.js';
import { refused } from '../../support/node.js';
import { until } from '../../support/until.js';
import { startWorkforceNode } from '../../support/workforce.js';

const OBJECTIVE = 'Get the boats ready for the regatta';

async function startMissionNode(t: TestContext, settings: Environment = {}) {
  t.mock.method(console, 'error', () => undefined);
  const intervals = t.mock.method(globalThis, 'setInterval');
  const node = await startWorkforceNode(t, settings);
  const post = (path: string, body: object, token = node.owner) =>
    node.ask('POST', `${node.ai}/telk/${path}`, token, JSON.stringify(body));
  await post('manager/ensure', {});
  const missions = async () =>
    (await node.call('GET', `${node.ai}/telk/missions`, node.admin)).missions as ListedMission[];

  /** Fires the node's timers of one period, without waiting for it. */
  function fire(periodMs: number): void {
    for (const call of intervals.mock.calls) {
      const [tick, everyMs] = call.arguments;
      if (everyMs === periodMs) tick();
    }
  }
  return { ...node, post, missions, fire };
}

test('with monitoring on and no model, the node’s timers give a task its checklists', async (t) => {
  const node = await startMissionNode(t, { WOVENT_VESK_ADAPTER: '' });
  await node.post('manager', { action: 'monitor' });
  await node.write('task', { title: 'Paint the boathouse' });
  node.fire(60_000);
  await until(async () => {
    node.fire(15_000);
    return (await node.missions())[0]?.state === 'done';
  });
  assert.equal((await node.records('ai-worklog')).length, 2);

  const [status, reason] = await refused(await node.post('plan', { objective: OBJECTIVE }));
  assert.equal(status, 422);
  assert.match(String(reason), /needs a language model/);
});

test('monitoring orders nothing new while its earlier reviews wait', async (t) => {
  const node = await startMissionNode(t);
  await node.post('manager', { action: 'monitor' });
  for (let each = 0; each < 5; each += 1)
    await node.write('task', { title: 'Paint the boathouse' });
  node.fire(60_000);
  await until(async () => (await node.missions()).length === 2);
  await node.post('missions', { steps: [stepFor(node)] });
  for (let minute = 0; minute < 3; minute += 1) {
    node.fire(60_000);
    await setTimeout(100);
  }
  assert.equal((await node.missions()).length, 3);
  await until(async () => {
    node.fire(15_000);
    return (await node.missions()).every(({ state }) => state === 'done');
  });
  node.fire(60_000);
  await until(async () => (await node.missions()).length === 5);
});

test('VESK’s status counts the missions that people have ordered under another button, too', async (t) => {
  const node = await startMissionNode(t);
  const status = async () => {
    const { manager } = await node.call('GET', `${node.ai}/telk/manager`, node.owner);
    return String(fieldsOf(manager).message);
  };
  assert.match(await status(), /^VESK has no completed or currently queued/);
  const { assignmentId } = node;
  await node.call('POST', `${node.ai}/autonomy/missions`, node.owner, { assignmentId });
  assert.match(await status(), /^VESK has 1 active, 0 completed and 0 blocked/);
});

test('a mission outlasts a computer that sleeps while its answer is written', async (t) => {
  const { now } = Date;
  const clock = { aheadMs: 0 };
  t.mock.method(Date, 'now', () => now() + clock.aheadMs);
  const node = await startMissionNode(t);
  node.adapter.behave({ delayMs: 1500 });
  await node.post('missions', { steps: [stepFor(node)] });
  await until(() => {
    node.fire(15_000);
    return node.adapter.calls().length === 1;
  });
  clock.aheadMs = 8 * 60 * 60_000;
  await until(async () => (await node.missions())[0]?.state !== 'running');
  assert.equal((await node.missions())[0]?.state, 'done');
});

test('a reviewed plan is accepted, outlives a restart and runs once', async (t) => {
  const node = await startMissionNode(t);
  const answer = JSON.stringify({ steps: [{ assignmentId: node.assignmentId, dependsOn: [] }] });
  node.adapter.behave({ receipt: { answer } });
  const preview = await node.post('plan', { objective: OBJECTIVE });
  const { plan } = (await preview.json()) as { plan: { planSha256: string } };
  const order = { objective: OBJECTIVE, mode: 'submit', expectedPlanSha256: plan.planSha256 };
  assert.equal((await node.post('plan', order)).status, 202);

  await node.restart(async () => undefined);
  await until(async () => (await node.missions())[0]?.state === 'done');
  await node.restart(async () => undefined);
  assert.equal((await node.missions()).length, 1);
  assert.equal((await node.records('ai-worklog')).length, 1);
});

test('the routes refuse unknown fields and actions, and callers without the right', async (t) => {
  const node = await startMissionNode(t);
  for (const [path, body, text] of [
    ['manager/ensure', { scopes: [] }, 'Provisioning accepts no client-defined permissions'],
    ['manager/roster', [], 'Invalid organization workforce payload'],
    ['manager/import-role', { handoffId: 'x', more: 1 }, 'Accepted role handoff ID required'],
    ['manager', { action: 'work', sourceId: 'x' }, 'Invalid VESK manager request'],
    ['manager', { action: 'fire' }, 'VESK manager action must be work, monitor or stop'],
    ['plan', { steps: [] }, 'Unrecognized TELK goal planning input'],
    ['plan', { mode: 'run' }, 'TELK planning mode must be preview or submit'],
    ['missions', { mission: {} }, 'Only assigned TELK steps are accepted'],
  ] as const) {
    assert.deepEqual(await refused(await node.post(path, body)), [400, text]);
  }

  for (const [path, body, status, isLocalOnly] of [
    ['manager/roster', { templates: ['accountant'] }, 200, false],
    ['manager', { action: 'work', objective: OBJECTIVE }, 202, true],
    ['missions', { steps: [stepFor(node)] }, 202, false],
  ] as const) {
    const statusOf = async (token: string, headers = {}) =>
      (await node.ask('POST', `${node.ai}/telk/${path}`, token, JSON.stringify(body), headers))
        .status;
    assert.equal(await statusOf(node.editor), 403);
    assert.equal(await statusOf(node.owner, { origin: 'https://example.org' }), 403);
    const forwarded = await statusOf(node.owner, { 'x-forwarded-for': '203.0.113.9' });
    assert.equal(forwarded, isLocalOnly ? 403 : status);
    if (isLocalOnly) assert.equal(await statusOf(node.owner), status);
  }
});
