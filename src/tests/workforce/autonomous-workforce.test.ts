import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { OWNER_FOLDER } from '../../node-runtime/common/files.js';
import { passing, refusal } from '../../node-runtime/common/refusal.js';
import type { ExecutorResult } from '../../node-runtime/workforce/agent-executor.js';
import {
  AUTONOMY_SCHEMA,
  type AutonomousMission,
  createAutonomousWorkforce,
} from '../../node-runtime/workforce/autonomous-workforce.js';
import {
  draftNote,
  READ_IN_PART,
} from '../../node-runtime/workforce/local-adapter/answer-notes.js';
import { END_NOT_STORED } from '../../node-runtime/workforce/unattended-work.js';
import { refuses, requestOf } from '../support/accounts.js';
import { until } from '../support/until.js';
import { openWorkforce } from '../support/workforce.js';

type Options = Partial<Parameters<typeof createAutonomousWorkforce>[0]>;

const BUSY = 'VESK execution node is processing another task';
const TEAM_CHANGED = 'Autonomous mission team changed; fresh owner approval required';

async function openMissions(t: TestContext) {
  const club = await openWorkforce(t);
  const managerId = await club.hire({ name: 'VESK', managementRole: 'universal-ai-manager' });
  const colleague = await club.employ({ name: 'Colin' });
  const clock = { now: Date.UTC(2030, 0, 1, 12) };
  const make = (options: Options = {}) =>
    createAutonomousWorkforce({
      ...club,
      resolvePrincipal: club.accounts.auth.currentAIPrincipal,
      appendReceipt: club.appendAutonomousReceipt,
      now: () => clock.now,
      ...options,
    });
  const workforce = make();
  const asker = { organizationId: club.organizationId, requester: club.requester };
  const file = join(club.root, OWNER_FOLDER, 'autonomous-workforce.json');
  const last = async () => (await workforce.list(asker)).jobs.at(-1);
  return {
    ...club,
    managerId,
    colleague,
    clock,
    make,
    workforce,
    asker,
    file,
    last,
    stopFile: join(club.root, OWNER_FOLDER, 'STOP'),
    twoSteps: {
      steps: [{ assignmentId: club.assignmentId }, { assignmentId: colleague.assignmentId }],
    },
    submit: (order: object = {}) =>
      workforce.submit({ ...asker, assignmentId: club.assignmentId, ...order }),
    store: (jobs: readonly Partial<AutonomousMission>[]) =>
      writeFile(file, JSON.stringify({ schema: AUTONOMY_SCHEMA, jobs })),
    /** Runs what is due and tells how the last mission then stands. */
    async run(options?: Options) {
      await (options ? make(options) : workforce).runDue();
      const mission = await last();
      return [mission?.status, mission?.error, mission?.worklogIds.length];
    },
  };
}

test('a mission needs a manager and real, independent, granted employees', async (t) => {
  const { submit, assign, assignmentId, employeeId, managerId, ...club } = await openMissions(t);
  const { principal: editor } = await club.addMember('Edda', 'editor');
  const step = { assignmentId };
  const other = { assignmentId: club.colleague.assignmentId };
  const ofManager = await assign(managerId);
  const ofRevoked = await assign(await club.hire({ executionState: 'revoked' }));
  const workflow = 'Autonomous workflow must contain 2–5 explicitly assigned employee steps';
  const unreal = 'A real specialist assignment is required';
  const dependent = 'Independent specialist review requires a different assigned employee';
  const cases: [object, number, string][] = [
    [{ requester: editor }, 403, 'Verified organization administrator required'],
    [{ steps: [step] }, 400, workflow],
    [{ steps: [step, { ...other, employeeId }] }, 400, workflow],
    [{ steps: [other, step] }, 400, 'First employee assignment differs from approved workflow'],
    [{ steps: [step, step] }, 409, 'Duplicate assignment within VESK workflow'],
    [{ reviewerAssignmentId: 'x' }, 400, 'Invalid organization mission'],
    [{ assignmentId: ofManager }, 403, unreal],
    [{ assignmentId: await assign(employeeId, 'Eleven char') }, 403, unreal],
    [
      { assignmentId: await assign(employeeId, undefined, { scopeOrganizationId: randomUUID() }) },
      403,
      'Cross-organization assignment rejected',
    ],
    [{ reviewerAssignmentId: assignmentId }, 403, dependent],
    [{ reviewerAssignmentId: ofManager }, 403, dependent],
    [{ reviewerAssignmentId: ofRevoked }, 403, dependent],
    [
      { reviewerAssignmentId: await assign(await club.hire()) },
      403,
      'VESK node is not enrolled for this organization, employee and permission',
    ],
  ];
  for (const [order, status, message] of cases) await refuses(submit(order), status, message);
  await club.write('ai-employee', { executionState: 'revoked' }, managerId);
  await refuses(submit(), 403, 'Organization VESK assistant and manager must be enrolled');
});

test('an assignment has one active mission, and an organization twelve', async (t) => {
  const { submit, workforce, asker, colleague, store, ...club } = await openMissions(t);
  const first = await submit({ reviewerAssignmentId: colleague.assignmentId });
  await refuses(submit(club.twoSteps), 409, 'This assignment already has an active mission');

  const organizationId = randomUUID();
  const foreign = { ...first, id: randomUUID(), organizationId };
  await store([foreign, ...Array.from({ length: 11 }, () => first)]);
  const { id: missionId } = await submit({ assignmentId: colleague.assignmentId });
  await assert.rejects(submit({ assignmentId: colleague.assignmentId }), { status: 429 });

  assert.equal((await workforce.list(asker)).jobs.length, 12);
  await refuses(workforce.cancel({ ...asker, missionId: foreign.id }), 404, 'Mission not found');
  const asEditor = { ...asker, requester: (await club.addMember('Edda', 'editor')).principal };
  await assert.rejects(workforce.list(asEditor), { status: 403 });
  await assert.rejects(workforce.cancel({ ...asEditor, missionId }), { status: 403 });
  await workforce.cancel({ ...asker, missionId });
  assert.equal((await workforce.cancel({ ...asker, missionId })).status, 'cancelled');
  await submit({ assignmentId: colleague.assignmentId });
});

test("a specialist gets the draft before it, never the review's text", async (t) => {
  const { submit, workforce, asker, model, colleague, assignmentId, ...club } =
    await openMissions(t);
  const steps = [
    { assignmentId, reviewerAssignmentId: colleague.assignmentId },
    { assignmentId: colleague.assignmentId, reviewerAssignmentId: assignmentId },
  ];
  const { id: missionId } = await submit({ steps });
  const seen: unknown[] = [];
  model.answer = async () => {
    seen.push((await club.last())?.stepIndex);
    assert.deepEqual(await workforce.runDue(), { busy: true });
    const cancelled = workforce.cancel({ ...asker, missionId });
    await refuses(cancelled, 409, 'Only queued missions can be cancelled');
    return { answer: `Answer ${seen.length}` };
  };
  assert.deepEqual(await club.run(), ['review-required', null, 4]);
  assert.deepEqual(seen, [0, 0, 1, 1]);
  assert.deepEqual(
    model.requests.map(({ question }) => [question.split(' ')[0], question.match(/Answer \d/g)]),
    [
      ['How', null],
      ['Review', ['Answer 1']],
      ['Continue', ['Answer 1']],
      ['Review', ['Answer 3']],
    ],
  );
  assert.deepEqual(
    (await club.records('ai-worklog')).reverse().map(({ values }) => values.autonomousPhase),
    ['specialist', 'peer-review', 'specialist-2', 'peer-review-2'],
  );
  const notes = (await club.records('note')).reverse();
  assert.deepEqual(
    notes.map(({ values }) => values.body),
    ['Answer 1', 'Answer 3'],
  );
  const { artifactId, artifactIds, phase } = (await club.last()) ?? {};
  assert.deepEqual(
    [artifactId, artifactIds, phase],
    [notes[1]?.id, notes.map(({ id }) => id), 'human-acceptance'],
  );
});

test('a colleague gets the draft without its note, and says when that was not all of it', async (t) => {
  const { submit, run, records, model, colleague } = await openMissions(t);
  const note = draftNote(
    false,
    ['Boat care', 'Safety on the water', 'Keys'].map((title) => title.padEnd(100, '.')),
  );
  const fits = `Dear members, ${'we row. '.repeat(115)}See you soon.`;
  for (const [draft, ending] of [
    [fits, 'Well done.'],
    [`${fits} ${'Bring a hat. '.repeat(20)}`, `Well done.${READ_IN_PART}`],
  ] as const) {
    model.answer = async ({ question }) =>
      question.startsWith('Review')
        ? { answer: 'Well done.' }
        : { answer: `${note}\n\n${draft}`, plainText: draft };
    await submit({ reviewerAssignmentId: colleague.assignmentId });
    assert.deepEqual(await run(), ['review-required', null, 2]);
    assert.ok(model.requests.at(-1)?.question.includes(fits));
    assert.equal((await records('ai-worklog'))[0]?.values.response, ending);
  }
});

test('the worklog of a step that only repeats the one before says so', async (t) => {
  const { submit, run, records, twoSteps } = await openMissions(t);
  await submit(twoSteps);
  assert.deepEqual(await run(), ['review-required', null, 2]);
  const [second, first] = await records('ai-worklog');
  assert.deepEqual([first?.values.repeatsDraft, second?.values.repeatsDraft], [undefined, true]);
});

test('a passing failure is retried after 10 s and 20 s, but never once work is stored', async (t) => {
  const { submit, run, clock, model, colleague, assignmentId } = await openMissions(t);
  model.answer = () => Promise.reject(new Error(BUSY));
  await submit();
  for (const wait of [10_000, 20_000]) {
    assert.deepEqual(await run(), ['queued', BUSY, 0]);
    const asked = model.requests.length;
    clock.now += wait - 1;
    await run();
    assert.equal(model.requests.length, asked);
    clock.now += 1;
  }
  assert.deepEqual(await run(), ['failed', BUSY, 0]);

  model.answer = ({ employeeId }) =>
    employeeId === colleague.employeeId ? Promise.reject(new Error(BUSY)) : {};
  await submit({ assignmentId, reviewerAssignmentId: colleague.assignmentId });
  assert.deepEqual(await run(), ['failed', BUSY, 1]);

  await submit({ assignmentId: colleague.assignmentId });
  await run();
  model.answer = () => ({});
  clock.now += 10_000;
  assert.deepEqual(await run(), ['review-required', null, 1]);
});

test('a live question costs a mission no attempt, also one that comes between two steps', async (t) => {
  const { submit, run, last, workforce, model, executor, ...club } = await openMissions(t);
  const ask = () =>
    executor.execute(requestOf(club.token), club.organizationId, {
      employeeId: club.employeeId,
      question: 'What comes first?',
    });
  await submit(club.twoSteps);
  model.answer = async () => {
    assert.deepEqual(await workforce.runDue(), { processed: false, reason: 'EXECUTOR_BUSY' });
    return {};
  };
  await ask();
  assert.deepEqual([(await last())?.status, (await last())?.attempts], ['queued', 0]);

  let answered: Promise<unknown> | undefined;
  let release = (): void => {};
  const options: Options = {
    async appendReceipt(order) {
      if (!answered) {
        const released = new Promise<object>((resolve) => (release = () => resolve({})));
        model.answer = () => released as Promise<Record<string, unknown>>;
        answered = ask();
        await until(() => executor.status().busy);
      }
      return club.appendAutonomousReceipt(order);
    },
    executor: {
      ...executor,
      executeApproved(task) {
        const result = executor.executeApproved(task);
        release();
        return result;
      },
    },
  };
  model.answer = () => ({});
  assert.deepEqual(await run(options), ['review-required', null, 2]);
  await answered;
});

test('STOP holds a queued mission and ends a running one after its step', async (t) => {
  const { submit, run, workforce, model, stopFile, twoSteps } = await openMissions(t);
  await submit(twoSteps);
  await writeFile(stopFile, '');
  assert.deepEqual(await workforce.runDue(), { processed: false, reason: 'OWNER_STOP' });
  await rm(stopFile);
  model.answer = () => writeFile(stopFile, '').then(() => ({}));
  assert.deepEqual(await run(), ['failed', 'OWNER_STOP: employee workflow paused for review', 1]);
});

test('thirty attempts hold an organization until the next UTC day', async (t) => {
  const { submit, store, workforce, run, clock } = await openMissions(t);
  const queued = await submit();
  const startedAt = new Date(clock.now).toISOString();
  const done = (attempts: number, more = {}) =>
    ({ ...queued, id: randomUUID(), status: 'failed', startedAt, attempts, ...more }) as const;
  const used29 = [5, 3, 3, 3, 3, 3, 3, 3, 3, 1, 0].map((attempts) => done(attempts));

  await store([...used29, done(3, { organizationId: randomUUID() }), queued]);
  assert.deepEqual(await run(), ['review-required', null, 1]);
  await submit();
  const held = { processed: false, reason: 'TENANT_DAILY_ATTEMPT_LIMIT' };
  assert.deepEqual(await workforce.runDue(), held);
  assert.deepEqual(await workforce.runDue(), { processed: false });
  clock.now = Date.UTC(2030, 0, 2);
  assert.deepEqual(await run(), ['review-required', null, 1]);
});

test('an organization that has used up its day holds up no other', async (t) => {
  const { submit, store, last, workforce, clock } = await openMissions(t);
  const own = await submit();
  const organizationId = randomUUID();
  const startedAt = new Date(clock.now).toISOString();
  const busy = () => ({ ...own, id: randomUUID(), organizationId });
  await store([
    ...Array.from(
      { length: 10 },
      () => ({ ...busy(), status: 'failed', startedAt, attempts: 3 }) as const,
    ),
    busy(),
    busy(),
    own,
  ]);
  const held = { processed: false, reason: 'TENANT_DAILY_ATTEMPT_LIMIT' };
  assert.deepEqual(await workforce.runDue(), held);
  await workforce.runDue();
  assert.equal((await last())?.status, 'review-required');
});

test('a mission that was put off by a clock far ahead is due once that is put right', async (t) => {
  const { submit, store, run, clock } = await openMissions(t);
  const retryAt = new Date(clock.now + 366 * 86_400_000).toISOString();
  await store([{ ...(await submit()), retryAt }]);
  assert.deepEqual(await run(), ['review-required', null, 1]);
});

test('what passes by itself is tried again, and what somebody must mend is not', async (t) => {
  const { submit, run, model, workforce, asker, makeExecutor } = await openMissions(t);
  for (const [failure, status] of [
    [passing(refusal(502, 'Provider could not be reached')), 'queued'],
    [refusal(502, 'remote model service failed (HTTP 401)'), 'failed'],
    [refusal(503, 'engine unavailable (ModelFileMissing)', 'VESK_MODEL_SETUP'), 'failed'],
  ] as const) {
    model.answer = () => Promise.reject(failure);
    const { id: missionId } = await submit();
    assert.deepEqual(await run(), [status, failure.message, 0]);
    if (status === 'queued') await workforce.cancel({ ...asker, missionId });
  }

  // The node is closed while an outside provider is at work.
  const executor = makeExecutor({
    workforceProvider() {
      void executor.close();
      return new Promise(() => undefined);
    },
  });
  await submit();
  assert.deepEqual(await run({ executor }), ['queued', 'Provider answer unavailable (Stopped)', 0]);
});

test('a mission runs only for the person and with the team that were approved', async (t) => {
  const { submit, run, write, model, colleague, twoSteps, ...club } = await openMissions(t);
  const { principal: admin } = await club.addMember('Adam', 'admin');
  const member = `/api/orgs/${club.organizationId}/members/${admin.userId}`;
  await submit({ ...twoSteps, requester: admin });
  model.answer = () => club.accounts.call('PATCH', member, club.token, { role: 'editor' });
  assert.deepEqual(await run(), ['failed', 'Organization access denied', 1]);

  const { employeeId } = await club.employ();
  const changes = [
    () => write('ai-assignment', { employeeId }, colleague.assignmentId),
    () => write('ai-assignment', { employeeId: colleague.employeeId }, club.assignmentId),
    () => club.hire({ name: 'VESK' }),
  ];
  for (const change of changes) {
    await submit({ reviewerAssignmentId: colleague.assignmentId });
    await change();
    assert.deepEqual(await run(), ['failed', TEAM_CHANGED, 0]);
  }
});

test("an answer that is not this dispatch's own is never stored", async (t) => {
  const { submit, run, executor, colleague } = await openMissions(t);
  const cases: [Partial<ExecutorResult>, string][] = [
    [
      { employeeId: colleague.employeeId },
      'Unsigned or cross-tenant autonomous execution rejected',
    ],
    [{ jobId: randomUUID() }, 'Autonomous employee execution receipt did not verify'],
    [
      { telkPortableDispatchSha256: 'a'.repeat(64) },
      'TELK specialist receipt does not bind portable dispatch',
    ],
  ];
  for (const [changed, error] of cases) {
    await submit();
    const changing: Options['executor'] = {
      ...executor,
      executeApproved: async (task) => ({ ...(await executor.executeApproved(task)), ...changed }),
    };
    assert.deepEqual(await run({ executor: changing }), ['failed', error, 0]);
  }
});

test('a mission whose end could not be stored is ended by the next run', async (t) => {
  const { submit, workforce, last, store } = await openMissions(t);
  await store([{ ...(await submit()), status: 'running' }]);
  await refuses(submit(), 409, 'This assignment already has an active mission');
  await workforce.runDue();
  assert.deepEqual(
    [(await last())?.status, (await last())?.error],
    ['interrupted', END_NOT_STORED],
  );
  await submit();
});

test('a mission that somebody else ended, and a damaged journal, are never written over', async (t) => {
  const { submit, workforce, make, model, last, twoSteps, file } = await openMissions(t);
  await submit(twoSteps);
  model.answer = () => make().recover();
  await refuses(workforce.runDue(), 403, 'Mission state changed during execution');
  assert.deepEqual([(await last())?.status, model.requests.length], ['interrupted', 1]);

  await writeFile(file, '{"jobs":[]}');
  await refuses(submit(), 500, 'Autonomous mission journal invalid');
  assert.equal(await readFile(file, 'utf8'), '{"jobs":[]}');
});
