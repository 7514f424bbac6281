// Queue and missions on a whole node, as an owner meets them.

import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { isProcessAlive } from '../../node-runtime/common/child-process.js';
import {
  type OperationEnvelope,
  openEnvelope,
  roomProof,
} from '../../node-runtime/common/envelopes.js';
import { OWNER_FOLDER } from '../../node-runtime/common/files.js';
import type { Environment } from '../../node-runtime/common/settings.js';
import type { AutonomousMission } from '../../node-runtime/workforce/autonomous-workforce.js';
import type { NodeJob } from '../../node-runtime/workforce/node-authority.js';
import type { SupervisedQueueItem } from '../../node-runtime/workforce/supervised-queue.js';
import { isActive } from '../../node-runtime/workforce/unattended-work.js';
import { itemsByType, type WorkspaceOperation } from '../../public/log/core.js';
import { startNode } from '../../server.js';
import { answering, flooding, saying, startModelService } from '../support/model-service.js';
import { refused } from '../support/node.js';
import { spawnNode } from '../support/program.js';
import { until } from '../support/until.js';
import { startWorkforceNode } from '../support/workforce.js';

/** A node whose continuity host ticks when it starts, and after that only when the test says so. */
async function startClub(t: TestContext, settings: Environment = {}) {
  t.mock.method(console, 'error', () => undefined);
  t.mock.timers.enable({ apis: ['setInterval'] });
  const club = await startWorkforceNode(t, settings);
  const { ai, call, owner, employeeId, assignmentId } = club;
  await club.hire({ name: 'VESK', managementRole: 'universal-ai-manager' });
  const colleague = await club.employ({ name: 'Colin' });

  const items = async () => (await call('GET', `${ai}/jobs`, owner)).items as SupervisedQueueItem[];
  const missions = async () =>
    (await call('GET', `${ai}/autonomy`, owner)).jobs as AutonomousMission[];
  const tickUntil = (condition: () => unknown) =>
    until(() => {
      t.mock.timers.tick(15_000);
      return condition();
    });
  return {
    ...club,
    items,
    missions,
    tickUntil,
    enqueue: () =>
      call('POST', `${ai}/jobs/queue`, owner, { employeeId, assignmentId, dueAt: new Date() }),
    /** Two specialists, the first with a peer review. */
    submit: () =>
      call('POST', `${ai}/autonomy/missions`, owner, {
        steps: [
          { assignmentId, reviewerAssignmentId: colleague.assignmentId },
          { assignmentId: colleague.assignmentId },
        ],
      }),
    finishAll: () =>
      tickUntil(async () => ![...(await items()), ...(await missions())].some(isActive)),
    /** The states of the jobs that the node has begun. */
    async nodeJobs() {
      const journal = await readFile(
        join(club.root, OWNER_FOLDER, 'node-enrollments-and-audit.json'),
        'utf8',
      );
      return (JSON.parse(journal).jobs as NodeJob[]).map(({ status }) => status);
    },
  };
}

type Club = Awaited<ReturnType<typeof startClub>>;

/** The workspace as a member's device pulls and opens it. */
async function pulledBy({ call, ask, organizationId }: Club, token: string) {
  const { organizations } = await call('GET', '/api/auth/me', token);
  const key = Buffer.from((organizations as [{ secret: string }])[0].secret, 'base64url');
  const operations: WorkspaceOperation[] = [];
  for (;;) {
    const path = `/api/workspaces/${organizationId}?cursor=${operations.length}`;
    const page = await ask('GET', path, token, undefined, { 'x-workspace-proof': roomProof(key) });
    const { messages } = (await page.json()) as { messages: OperationEnvelope[] };
    if (messages.length === 0) return operations;
    operations.push(...messages.map((envelope) => JSON.parse(openEnvelope(key, envelope))));
  }
}

test('a job and a mission run once and reach every member, and pushes meanwhile are kept', async (t) => {
  const club = await startClub(t);
  await club.enqueue();
  await club.submit();
  const pushed: string[] = [];
  const work = { done: false };
  const keepPushing = async (): Promise<void> => {
    while (!work.done) pushed.push(await club.write('task', { title: 'Meanwhile' }));
  };
  const finishing = club.finishAll().finally(() => Object.assign(work, { done: true }));
  await Promise.all([finishing, keepPushing(), keepPushing()]);
  await club.restart(async () => undefined);
  await club.finishAll();

  const [[item], [mission]] = [await club.items(), await club.missions()];
  assert.deepEqual([item?.status, mission?.status], ['review-required', 'review-required']);
  assert.equal(club.adapter.calls().length, 4);

  const log = await pulledBy(club, club.viewer);
  const idsOf = (type: 'task' | 'note') => itemsByType(log, type).map(({ id }) => id);
  assert.deepEqual(idsOf('task').sort(), pushed.sort());
  assert.deepEqual(idsOf('note').reverse(), mission?.artifactIds);
  const worklogs = itemsByType(log, 'ai-worklog').reverse();
  assert.equal(worklogs[0]?.values.nodeTaskId, item?.taskId);
  assert.deepEqual(
    worklogs.slice(1).map(({ id }) => id),
    mission?.worklogIds,
  );
  for (const { values } of worklogs) {
    const signed = { receipt: values.nodeReceipt, signature: values.nodeReceiptSignature };
    const verified = await club.call('POST', `${club.ai}/receipts/verify`, club.owner, signed);
    assert.equal(verified.taskId, values.nodeTaskId);
  }
});

test('a node killed in the middle shows the work as interrupted and repeats none of it', async (t) => {
  const service = await startModelService(t);
  const club = await startClub(t, service.environment);

  /** Lets a node in a process of its own work until the model is asked for this task. */
  const killAt = (task: RegExp, before?: () => Promise<void>) =>
    club.restart(async () => {
      await before?.();
      const env = { ...service.environment, PORT: '0', COLLAB_DATA_DIR: club.root };
      const node = spawnNode(t, env);
      service.behaviour = (response, call) =>
        task.test(call.asked.task)
          ? node.kill('SIGKILL')
          : answering(`Answer ${service.calls.length}.`)(response, call);
      assert.deepEqual(await once(node, 'exit'), [null, 'SIGKILL']);
    });

  await club.enqueue();
  await club.submit();
  // The job comes first. The node that starts after the kill would run the mission, so hold that.
  const stop = join(club.root, OWNER_FOLDER, 'STOP');
  await writeFile(stop, '');
  await killAt(/^How/);
  const [item] = await club.items();
  assert.deepEqual(
    [item?.status, item?.error],
    ['interrupted', 'Execution interrupted by node shutdown; manual review required'],
  );

  await killAt(/^Continue/, () => rm(stop));
  const [mission] = await club.missions();
  assert.deepEqual([mission?.status, mission?.stepIndex], ['interrupted', 1]);
  assert.deepEqual(
    (await club.records('ai-worklog')).reverse().map(({ id }) => id),
    mission?.worklogIds,
  );

  service.behaviour = answering('Afterwards.');
  await club.enqueue();
  await club.finishAll();
  assert.equal(service.calls.length, 5);
  assert.deepEqual(await club.nodeJobs(), [
    'interrupted',
    'review-required',
    'review-required',
    'interrupted',
    'review-required',
  ]);
});

/** Queues a job, lets it end, and tells its state, its error and the state of its node job. */
async function runJob(club: Club, meanwhile?: () => Promise<unknown>) {
  await club.enqueue();
  await meanwhile?.();
  await club.finishAll();
  const item = (await club.items()).at(-1);
  return [item?.status, item?.error, (await club.nodeJobs()).at(-1)];
}

const PASSED = ['review-required', null, 'review-required'];

test('a local model that is missing, floods, talks nonsense or hangs fails its job alone', async (t) => {
  const club = await startClub(t);
  const { adapter } = club;
  const unavailable = 'VESK CPU inference engine unavailable (RuntimeError)';

  const script = await readFile(adapter.path);
  await rm(adapter.path);
  assert.deepEqual(await runJob(club), ['failed', unavailable, 'failed']);
  await writeFile(adapter.path, script);
  adapter.behave({ output: 'x'.repeat(30_001), hangs: true });
  assert.deepEqual(await runJob(club), ['failed', unavailable, 'failed']);
  adapter.behave({ output: 'Boats, mostly.' });
  const nonsense = 'VESK model receipt verification failed';
  assert.deepEqual(await runJob(club), ['failed', nonsense, 'failed']);

  adapter.behave({ hangs: true });
  const timers = t.mock.method(globalThis, 'setTimeout');
  const passTimeLimit = async (): Promise<void> => {
    await club.tickUntil(() => adapter.calls().length === 3);
    const limit = timers.mock.calls.find((call) => call.arguments[1] === 85_000);
    const [expire, , ...given] = limit?.arguments ?? [];
    Reflect.apply(expire ?? assert.fail, undefined, given);
  };
  const timedOut = ['failed', 'VESK CPU inference timed out', 'failed'];
  assert.deepEqual(await runJob(club, passTimeLimit), timedOut);

  adapter.behave({});
  assert.deepEqual(await runJob(club), PASSED);
  assert.equal((await club.records('ai-worklog')).length, 1);
});

test('a model service that floods, talks nonsense or is gone fails its job alone', async (t) => {
  const service = await startModelService(t);
  const club = await startClub(t, service.environment);
  const failed = (message: string) => ['failed', `TELK_MODEL_ROUTER: ${message}`, 'failed'];
  service.behaviour = flooding;
  assert.deepEqual(await runJob(club), failed('invalid model response'));
  service.behaviour = saying('Boats, mostly.');
  assert.deepEqual(await runJob(club), failed('model did not produce a structured result'));

  service.behaviour = answering('Rinse them.', [club.lessonId]);
  assert.deepEqual(await runJob(club), PASSED);
  const [worklog] = await club.records('ai-worklog');
  const { citationStatus, modelCpuOnly } = worklog?.values ?? {};
  assert.deepEqual([citationStatus, modelCpuOnly], ['verified_indices', false]);

  service.stop();
  assert.match(String(await runJob(club)), /^failed,.*: model service unavailable \(\w+\),failed$/);
});

test('closing the node ends a running model call and starts no further work', async (t) => {
  const club = await startClub(t);
  club.adapter.behave({ hangs: true });
  await club.enqueue();
  await club.submit();
  await club.tickUntil(() => club.adapter.calls().length === 1);
  await club.restart(async () => {
    assert.equal(isProcessAlive(club.adapter.calls()[0]?.pid ?? 0), false);
    await writeFile(join(club.root, OWNER_FOLDER, 'STOP'), '');
  });
  const [[item], [mission]] = [await club.items(), await club.missions()];
  assert.deepEqual([item?.status, mission?.status, mission?.attempts], ['failed', 'queued', 0]);
});

test('behind a gateway work runs only in service mode, and a damaged journal stops the start', async (t) => {
  const club = await startClub(t);
  await club.enqueue();
  await club.restart(async () => {
    const file = join(club.root, OWNER_FOLDER, 'supervised-queue.json');
    const gateway = {
      PORT: '0',
      COLLAB_DATA_DIR: club.root,
      WOVENT_VESK_ADAPTER: club.adapter.path,
      WOVENT_GATEWAY_MODE: '1',
    };
    const idle = await startNode(gateway);
    const url = `http://127.0.0.1:${idle.port}${club.ai}/jobs`;
    const refusal = await refused(await fetch(url)).finally(idle.close);
    assert.deepEqual(refusal, [403, 'Supervised VESK tasks require an owner-local node']);
    assert.match(await readFile(file, 'utf8'), /"status":"queued"/);

    const service = await startNode({ ...gateway, TELK_SERVICE_MODE: '1' });
    const isDone = async () => (await readFile(file, 'utf8')).includes('review-required');
    await until(isDone).finally(service.close);

    await writeFile(file, '{');
    await assert.rejects(startNode(gateway), { message: 'Supervised queue state invalid' });
    await rm(file);
  });
});

test('the routes refuse foreign pages, other methods and bodies that are not theirs', async (t) => {
  const { ai, ask, owner, editor, assignmentId, enqueue } = await startClub(t);
  const post = (path: string, body: unknown, headers = {}, token = owner) =>
    ask('POST', `${ai}/${path}`, token, JSON.stringify(body), headers);
  const foreign = { origin: 'https://elsewhere.example' };
  const cases: [Promise<Response>, number, string][] = [
    [post('jobs/queue', {}, foreign), 403, 'Cross-origin supervised work denied'],
    [post('autonomy/missions', {}, foreign), 403, 'Cross-origin autonomous action rejected'],
    [post('jobs', {}), 405, 'Unsupported supervised work method'],
    [post('autonomy', {}), 405, 'Unsupported autonomous workforce operation'],
    [post('jobs/queue', { requester: {} }), 400, 'Invalid supervised work schema'],
    [post('autonomy/missions', null), 400, 'Invalid autonomous mission schema'],
    [post('autonomy/missions', { steps: 'x'.repeat(1024) }), 413, 'Request too large'],
    [post(`jobs/${randomUUID()}/cancel`, { why: 1 }), 400, 'Cancel request must be empty'],
    [
      post('autonomy/missions', {}, {}, editor),
      403,
      'Verified organization administrator required',
    ],
  ];
  for (const [response, ...refusal] of cases)
    assert.deepEqual(await refused(await response), refusal);

  const accepted = await post('autonomy/missions', { assignmentId, reviewerAssignmentId: '' });
  assert.equal(accepted.status, 202);
  const { mission } = (await accepted.json()) as { mission: AutonomousMission };
  const job = (await enqueue()).job as SupervisedQueueItem;
  for (const path of [`autonomy/missions/${mission.id}/cancel`, `jobs/${job.id}/cancel`]) {
    assert.match(await (await post(path, {})).text(), /"status":"cancelled"/);
  }
});
