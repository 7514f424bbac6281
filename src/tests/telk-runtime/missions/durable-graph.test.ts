import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { copyFileSync, existsSync, mkdirSync, mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { createInterface } from 'node:readline';
import { type TestContext, test } from 'node:test';
import { openDatabase } from '../../../node-runtime/telk-runtime/missions/durable-graph/sqlite.js';
import {
  createTELKDurableGraph,
  type StepOrder,
} from '../../../node-runtime/telk-runtime/missions/durable-graph.js';
import {
  createLazyGraph,
  graphPath,
} from '../../../node-runtime/telk-runtime/missions/lazy-graph.js';
import { programFile } from '../../support/program.js';

const evidenceSha256 = 'a'.repeat(64);
const work = { employeeId: randomUUID(), assignmentId: randomUUID() };
const step = (...after: { id: string }[]) => ({
  id: randomUUID() as string,
  ...work,
  dependsOn: after.map(({ id }) => id),
});

function askerOf(organizationId: string = randomUUID()) {
  const requester = { organizationId, userId: randomUUID(), organizationRole: 'owner' } as const;
  return { organizationId, requester, managerId: randomUUID() };
}

function temporaryRoot(t: TestContext): string {
  const root = mkdtempSync(join(tmpdir(), 'wovent-graph-'));
  t.after(() => rmSync(root, { recursive: true, force: true }));
  return root;
}

function openGraph(t: TestContext) {
  const path = graphPath(temporaryRoot(t));
  const clock = { now: 1_000_000 };
  const graph = createTELKDurableGraph({ path, clock: () => clock.now });
  t.after(() => graph.close());
  const asker = askerOf();
  const submit = (steps: unknown, by = asker, orders?: ReadonlyMap<unknown, StepOrder>) => {
    clock.now += 1;
    return graph.submit({ ...by, steps, ...(orders && { orders }) });
  };
  /** Two steps in a row, as the manager orders them. */
  const submitPair = (isMonitored: boolean): void => {
    const lead = step();
    const steps = [lead, step(lead)];
    const order = { wordsSha256: evidenceSha256, isMonitored };
    submit(steps, asker, new Map(steps.map(({ id }) => [id, order])));
  };
  const claim = () => graph.claim() ?? assert.fail('No step is ready');
  const states = () =>
    graph.list(asker).map(({ state, steps }) => [state, steps.map((each) => each.state)].flat());
  return { path, clock, graph, asker, submit, submitPair, claim, states };
}

const refuses = (attempt: () => unknown, status: number, text: string) =>
  assert.throws(attempt, { status, message: `TELK_GRAPH: ${text}` });

test('a mission that is no sound graph is refused, and nothing of it is stored', (t) => {
  const { graph, asker, submit, states } = openGraph(t);
  const [a, b] = [step(), step()];
  const many = (count: number) => Array.from({ length: count }, () => step());
  const wide = many(33);
  for (const [steps, text] of [
    [[], 'mission requires 1 to 256 specialist tasks'],
    [many(257), 'mission requires 1 to 256 specialist tasks'],
    [[{ ...a, prompt: 'x' }], 'invalid specialist task shape'],
    [[{ ...a, employeeId: 'x' }], 'invalid employeeId'],
    [[a, a], 'duplicate specialist task'],
    [[{ id: a.id, ...work }], 'invalid task dependency list'],
    [[a, step(a, a)], 'invalid task dependency list'],
    [[...wide, step(...wide)], 'invalid task dependency list'],
    [[{ ...a, dependsOn: [a.id] }], 'cyclic mission dependencies'],
    [
      [
        { ...a, dependsOn: [b.id] },
        { ...b, dependsOn: [a.id] },
      ],
      'cyclic mission dependencies',
    ],
    [[step(a)], 'mission has missing dependency'],
  ] as const) {
    refuses(() => submit(steps), 400, text);
  }
  const editor = { ...asker.requester, organizationRole: 'editor' } as const;
  for (const requester of [editor, askerOf().requester]) {
    const text = 'verified organization administrator required';
    refuses(() => graph.submit({ ...asker, requester, steps: [a] }), 403, text);
    refuses(() => graph.list({ ...asker, requester }), 403, text);
  }
  assert.deepEqual(states(), []);

  submit([a]);
  assert.throws(() => submit([b, a]), /UNIQUE/);
  assert.deepEqual(states(), [['queued', 'queued']]);
  assert.equal(submit(many(256)).steps, 256);
});

test('steps are claimed as they become ready, the longest waiting of any organization first', (t) => {
  const { graph, asker, clock, submit, claim, states } = openGraph(t);
  const [a, b] = [step(), step()].sort((x, y) => (x.id < y.id ? -1 : 1));
  assert.ok(a && b);
  const both = step(a, b);
  const { missionId } = submit([both, b, a]);
  const [other, foreign] = [askerOf(), step()];
  submit([foreign], other);
  assert.equal(graph.claim({ organizationId: randomUUID() }), null);

  const finish = (expected: { id: string }) => {
    const claimed = claim();
    assert.equal(claimed.taskId, expected.id);
    clock.now += 1;
    return graph.complete({ ...claimed, evidenceSha256, outputRef: 'log' }).missionDone;
  };
  assert.equal(finish(a), false);
  assert.deepEqual(states(), [['running', 'blocked', 'queued', 'done']]);
  assert.deepEqual([finish(b), finish(foreign), finish(both)], [false, true, true]);
  assert.equal(graph.claim(), null);
  assert.deepEqual(graph.list(asker)[0]?.steps[0], {
    ...both,
    state: 'done',
    attempt: 1,
    evidenceSha256,
    outputRef: 'log',
  });
  const assignmentIds = [randomUUID(), work.assignmentId];
  assert.deepEqual(graph.findMission({ ...asker, assignmentIds }), { missionId, state: 'done' });
  assert.equal(graph.findMission({ ...askerOf(), assignmentIds }), null);
});

test('only a live lease ends a step, and what failed or ran out is never taken up again', (t) => {
  const { graph, asker, clock, submit, claim, states } = openGraph(t);
  submit([step(), step()]);
  const first = claim();
  const stranger = { ...first, leaseToken: randomUUID(), evidenceSha256 };
  refuses(() => graph.complete(stranger), 409, 'invalid execution lease');
  refuses(
    () => graph.complete({ ...first, evidenceSha256: 'A'.repeat(64) }),
    400,
    'signed output evidence required',
  );
  refuses(() => graph.failTask({ ...first, errorCode: 'no-good' }), 400, 'invalid failure code');
  graph.failTask({ ...first, errorCode: 'NO_GOOD' });
  refuses(() => graph.complete({ ...first, evidenceSha256 }), 409, 'invalid execution lease');
  assert.ok(graph.list(asker)[0]?.steps.some(({ outputRef }) => outputRef === 'NO_GOOD'));

  const lead = step();
  submit([lead, step(lead)]);
  const second = claim();
  clock.now = second.leaseDeadline - 1;
  refuses(
    () => graph.renew({ ...second, leaseToken: randomUUID() }),
    409,
    'invalid execution lease',
  );
  graph.renew(second);
  clock.now += 120_000 - 1;
  assert.deepEqual(graph.recover(), { interrupted: 0, replayedExternalEffects: false });
  clock.now += 1;
  refuses(() => graph.complete({ ...second, evidenceSha256 }), 409, 'execution lease expired');
  refuses(() => graph.failTask(second), 409, 'execution lease expired');
  refuses(() => graph.renew(second), 409, 'execution lease expired');
  assert.equal(graph.recover().interrupted, 1);
  assert.deepEqual(states()[0], ['interrupted', 'interrupted', 'blocked']);
  assert.equal(graph.claim(), null);
});

test('a lease from a time when the clock was ahead ends as soon as that is put right', (t) => {
  const { graph, clock, submit, claim, states } = openGraph(t);
  submit([step()]);
  clock.now += 365 * 86_400_000;
  claim();
  clock.now -= 365 * 86_400_000;
  assert.equal(graph.recover().interrupted, 1);
  assert.deepEqual(states()[0], ['interrupted', 'interrupted']);
});

test('a review that monitoring has given up counts for nothing, and what has failed does', (t) => {
  const { graph, clock, asker, submitPair, claim } = openGraph(t);
  const counts = () =>
    Object.fromEntries(
      graph.summarize(asker).counts.map(({ state, missions }) => [state, missions]),
    );
  // One stops before it has begun, and one between its two reviews.
  submitPair(true);
  graph.complete({ ...claim(), evidenceSha256 });
  submitPair(true);
  submitPair(false);
  graph.endMonitored(asker);
  assert.deepEqual(counts(), { queued: 1 });
  claim();
  clock.now += 120_000;
  graph.recover();
  assert.deepEqual(counts(), { interrupted: 1 });

  // A kill interrupted this one before it left anything, so it is taken up again.
  submitPair(true);
  claim();
  clock.now += 120_000;
  graph.recover();
  assert.deepEqual(counts(), { interrupted: 1 });
  submitPair(true);
  graph.failTask(claim());
  assert.deepEqual(counts(), { interrupted: 1, failed: 1 });
});

test('reviews of monitoring wait until they are begun, or their mission has stopped', (t) => {
  const { graph, submitPair, claim } = openGraph(t);
  submitPair(false);
  assert.equal(graph.hasWaitingReviews(), false);
  graph.failTask(claim());
  submitPair(true);
  const lead = claim();
  assert.equal(graph.hasWaitingReviews(), true);
  graph.complete({ ...lead, evidenceSha256 });
  const review = claim();
  assert.equal(graph.hasWaitingReviews(), false);
  graph.complete({ ...review, evidenceSha256 });
  submitPair(true);
  graph.failTask(claim());
  assert.equal(graph.hasWaitingReviews(), false);
});

test('the files are the owner’s alone, and after closing the main one holds everything', (t) => {
  const { path, graph, asker, submit } = openGraph(t);
  submit([step()]);
  for (const ending of process.platform === 'win32' ? [] : ['', '-wal', '-shm']) {
    assert.equal(statSync(path + ending).mode & 0o777, 0o600);
  }
  graph.close();
  refuses(() => graph.claim(), 503, 'graph closed');
  copyFileSync(path, `${path}.copy`);
  const copy = createTELKDurableGraph({ path: `${path}.copy` });
  t.after(() => copy.close());
  assert.equal(copy.list(asker).length, 1);
});

test('a file from a backup can take the place of the one that a killed node has left', (t) => {
  const { path, asker, submit } = openGraph(t);
  const submitMany = () => Array.from({ length: 30 }, () => submit([step(), step()]).missionId);
  const backedUp = submitMany();
  copyFileSync(path, `${path}.backup`);
  submitMany();
  // A kill leaves the files as they are now.
  const left = graphPath(temporaryRoot(t));
  mkdirSync(dirname(left));
  for (const ending of ['', '-wal', '-shm']) copyFileSync(path + ending, left + ending);
  copyFileSync(`${path}.backup`, left);
  const restored = createTELKDurableGraph({ path: left });
  t.after(() => restored.close());
  const restoredIds = restored.list(asker).map(({ missionId }) => missionId);
  assert.deepEqual(restoredIds, backedUp.toReversed());
});

test('a node has no database until its first mission', (t) => {
  const root = temporaryRoot(t);
  const [graph, asker] = [createLazyGraph(root), askerOf()];
  assert.deepEqual([graph.recover().interrupted, graph.claim(), graph.list(asker)], [0, null, []]);
  assert.equal(existsSync(graphPath(root)), false);
  graph.submit({ ...asker, steps: [step()] });
  graph.close();
  const next = createLazyGraph(root);
  t.after(() => next.close());
  assert.ok(next.claim());
});

// No test can cut the power, so this one asks SQLite how it was set.
test('SQLite flushes each commit, and waits for another program that is writing', (t) => {
  const { query, close } = openDatabase(join(temporaryRoot(t), 'settings.sqlite'), '');
  t.after(close);
  assert.deepEqual({ ...query<object>('PRAGMA stored.synchronous')[0] }, { synchronous: 2 });
  assert.deepEqual({ ...query<object>('PRAGMA busy_timeout')[0] }, { timeout: 5000 });
});

test('a table that is made later never lands in memory, where it would be lost', (t) => {
  const { query, close } = openDatabase(join(temporaryRoot(t), 'later.sqlite'), '');
  t.after(close);
  assert.throws(() => query('CREATE TABLE later (id)'));
  query('CREATE TABLE stored.later (id)');
  query('INSERT INTO later VALUES (1)');
  assert.equal(query('SELECT * FROM stored.later').length, 1);
});

test('a process that is killed at any moment loses no accepted mission and repeats no step', async (t) => {
  const [path, asker] = [graphPath(temporaryRoot(t)), askerOf()];
  const lines: string[] = [];
  for (const linesToLive of [1, 5, 12, 20]) {
    const program = [programFile('tests/support/graph-writer'), path, asker.organizationId];
    const child = spawn(process.execPath, program, { stdio: ['ignore', 'pipe', 'inherit'] });
    const killAt = lines.length + linesToLive;
    for await (const line of createInterface(child.stdout)) {
      if (lines.push(line) === killAt) child.kill('SIGKILL');
    }
    assert.ok(lines.length >= killAt);
  }
  const graph = createTELKDurableGraph({ path });
  t.after(() => graph.close());
  const missions = graph.list(asker);
  const stored = new Set(missions.map(({ missionId }) => `accepted ${missionId}`));
  assert.ok(lines.every((line) => line.startsWith('claimed') || stored.has(line)));
  assert.ok(missions.every(({ steps }) => steps.length === 2));
  assert.equal(new Set(lines).size, lines.length);
});
