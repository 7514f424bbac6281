import assert from 'node:assert/strict';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import {
  createReportScheduler,
  SUBSCRIPTIONS_FILE,
} from '../../node-runtime/reports/report-scheduler.js';
import { createOrganizationLoader } from '../../node-runtime/workspace/organization-loader.js';
import { createWorkspaceRooms, roomPath } from '../../node-runtime/workspace/workspace-rooms.js';
import { fieldsOf } from '../../public/common/fields.js';
import { messageOf } from '../../public/common/text.js';
import { reportId } from '../../public/reports/report-record.js';
import { reportsForUser } from '../../public/reports/reporting-engine.js';
import { requestOf } from '../support/accounts.js';
import { refused } from '../support/node.js';
import { runProgram } from '../support/program.js';
import { until } from '../support/until.js';
import { openWorkforce, startWorkforceNode } from '../support/workforce.js';

const SLOTS = [
  { mode: 'morning', at: '06:00' },
  { mode: 'midday', at: '12:00' },
];
const SCHEDULE = { enabled: true, timeZone: 'UTC', slots: SLOTS };
const at = (time: string, day = '02') => new Date(`2026-03-${day}T${time}Z`);
const summary = (counts: object) => ({
  checked: 1,
  generated: 0,
  errors: 0,
  disabled: 0,
  ...counts,
});

async function openScheduler(t: TestContext) {
  const workforce = await openWorkforce(t);
  const { root, accounts, token, organizationId } = workforce;
  const loads = { count: 0 };
  /** The scheduler as a newly started node has it. */
  const start = () =>
    createReportScheduler({
      root,
      authorize: accounts.auth.authorizeAIManager,
      writeToRoom(order, decide) {
        loads.count += 1;
        return workforce.writeToRoom(order, decide);
      },
    });
  const scheduler = start();
  await scheduler.put(requestOf(token), organizationId, SCHEDULE);
  return { ...workforce, ...scheduler, start, loads };
}

test('the report id follows its rule', async () => {
  // SHA-256 of "a|b|c|d" begins with these bytes, but for version and variant.
  assert.equal(await reportId('a', 'b', 'c', 'd'), 'b54856b7-a870-5958-a132-38b3d67eac1c');
});

test('a report appears once at its time, and no room is loaded when nothing is due', async (t) => {
  const { tick, start, loads, records, notices, organizationId, requester } =
    await openScheduler(t);
  assert.deepEqual([await tick(at('05:59')), loads.count], [summary({}), 0]);
  assert.deepEqual(await Promise.all([tick(at('12:00')), tick(at('12:00'))]), [
    summary({ generated: 2 }),
    { busy: true },
  ]);
  assert.deepEqual([await tick(at('12:59')), loads.count, notices.length], [summary({}), 2, 2]);
  assert.deepEqual(await start().tick(at('12:01')), summary({}));
  const idOf = (mode: string) => reportId(organizationId, requester.userId, '2026-03-02', mode);
  assert.deepEqual(
    (await records('ai-report')).map(({ id, values }) => [id, values.scheduled]),
    [
      [await idOf('midday'), true],
      [await idOf('morning'), true],
    ],
  );
  assert.deepEqual(await tick(at('06:00', '03')), summary({ generated: 1 }));
});

test('schedules that are saved at the same moment are all kept', async (t) => {
  const { put, get, accounts, token, organizationId } = await openScheduler(t);
  const organizations = [organizationId];
  for (const name of ['Choir', 'Allotments', 'Repair café']) {
    organizations.push((await accounts.createOrganization(token, name)).id);
  }
  await Promise.all(organizations.map((id) => put(requestOf(token), id, SCHEDULE)));
  for (const id of organizations) assert.ok((await get(requestOf(token), id)).enabled);
});

test('a report that a page wrote, or that was deleted, is not written again', async (t) => {
  const { tick, write, organizationId, requester } = await openScheduler(t);
  const { userId } = requester;
  await write('ai-report', { requestedBy: userId, day: '2026-03-02', mode: 'morning' });
  await write('ai-report', null, await reportId(organizationId, userId, '2026-03-02', 'midday'));
  assert.deepEqual(await tick(at('13:00')), summary({}));
});

test('nobody keeps another member’s briefings away by deleting them, before or after they appear', async (t) => {
  const { tick, put, write, records, addMember, loadOrganization, organizationId } =
    await openScheduler(t);
  const eve = await addMember('Eve', 'editor');
  await put(requestOf(eve.token), organizationId, SCHEDULE);
  const { userId } = eve.principal;
  const id = await reportId(organizationId, userId, '2026-03-02', 'morning');
  await write('ai-report', null, id);
  assert.deepEqual(await tick(at('06:00')), summary({ checked: 2, generated: 2 }));
  assert.ok((await records('ai-report')).some((report) => report.id === id));
  const own = reportsForUser(await loadOrganization(organizationId), userId);
  assert.deepEqual(
    own.map((report) => report.id),
    [id],
  );
  await write('ai-report', null, id);
  assert.deepEqual(await tick(at('07:00')), summary({ checked: 2, generated: 1 }));
  assert.ok((await records('ai-report')).some((report) => report.id === id));
});

test('a damaged room, an outsider’s subscription and a nonsensical one stop nobody else’s report', async (t) => {
  const { tick, put, root, accounts, token, organizationId } = await openScheduler(t);
  const broken = await accounts.createOrganization(token, 'Choir');
  await writeFile(roomPath(root, broken.id), '{"messages":');
  await put(requestOf(token), broken.id, SCHEDULE);
  await put(requestOf(token), organizationId, SCHEDULE);
  const path = join(root, SUBSCRIPTIONS_FILE);
  const rows = JSON.parse(await readFile(path, 'utf8')) as { organizationId: string }[];
  assert.deepEqual(
    rows.map((row) => row.organizationId),
    [broken.id, organizationId],
  );
  const faulty = [null, { ...rows[1], userId: 'left' }, { ...rows[1], timeZone: 'Mars' }];
  await writeFile(path, JSON.stringify([...faulty, ...rows]));
  assert.deepEqual(await tick(at('06:00')), summary({ generated: 1, errors: 2, disabled: 2 }));
  assert.deepEqual(await tick(at('06:01')), summary({ errors: 2, disabled: 2 }));

  await writeFile(path, '[{');
  await assert.rejects(tick(at('06:02')));
  await assert.rejects(put(requestOf(token), organizationId, SCHEDULE));
  assert.equal(await readFile(path, 'utf8'), '[{');
});

test('a briefing that can’t be written leaves one line in the log, and is made once it can', async (t) => {
  const { root, accounts, writeToRoom } = await openScheduler(t);
  const noted: string[] = [];
  const disk = { isFull: true };
  const { tick } = createReportScheduler({
    root,
    authorize: accounts.auth.authorizeAIManager,
    note: (subject, error) => noted.push(`${subject} ${messageOf(error)}`),
    async writeToRoom(order, decide) {
      if (disk.isFull) throw new Error('No space left');
      return writeToRoom(order, decide);
    },
  });
  assert.deepEqual(await tick(at('06:00')), summary({ checked: 0, errors: 1 }));
  assert.match(noted.join(), /^Wovent report scheduler: organization .* No space left$/);
  disk.isFull = false;
  assert.deepEqual(await tick(at('06:01')), summary({ generated: 1 }));
});

test('briefings leave the last 3,000 changes of an organization to its people', async (t) => {
  const { tick, records, writeToRoom, loadOrganization, organizationId } = await openScheduler(t);
  const { ops } = await loadOrganization(organizationId);
  const order = { organizationId, actor: 'page', conflict: 'The room changed' };
  const fill = (length: number) => {
    const patch = { title: 'Note' };
    const change = { entityType: 'note', entityId: organizationId, patch } as const;
    return writeToRoom(order, () => ({
      changes: Array.from({ length }, () => change),
      answer: null,
    }));
  };
  await fill(27_000 - ops.length);
  assert.deepEqual(await tick(at('06:00')), summary({ generated: 1 }));
  assert.deepEqual(await tick(at('12:00')), summary({ checked: 0, errors: 1 }));
  assert.equal((await records('ai-report')).length, 1);
});

test('the node keeps a member’s own schedule, and publishes what fell due while it was off', async (t) => {
  t.mock.method(console, 'error', () => {});
  const { ai, ask, call, viewer, owner, restart, records } = await startWorkforceNode(t);
  const path = `${ai}/reports/schedule`;
  const body = JSON.stringify(SCHEDULE);
  for (const [method, sent, headers, refusal] of [
    ['POST', body, { 'x-forwarded-for': '10.0.0.1' }, [403, 'Owner-local report scheduler only']],
    ['POST', body, { origin: 'http://example.org' }, [403, 'Cross-origin scheduler change denied']],
    ['PUT', body, {}, [405, 'Unsupported report scheduling method']],
    ['POST', '{"userId":"x"}', {}, [400, 'Invalid reporting subscription']],
    ['POST', '{"timeZone":"Mars"}', {}, [400, 'Invalid reporting timezone']],
    ['POST', body.padEnd(4097), {}, [413, 'Request too large']],
  ] as const) {
    assert.deepEqual(await refused(await ask(method, path, viewer, sent, headers)), refusal);
  }
  const slots = [{ mode: 'morning', at: '00:00' }];
  await call('POST', path, viewer, { ...SCHEDULE, slots });
  assert.deepEqual((await call('GET', path, viewer)).slots, slots);
  assert.equal((await call('GET', path, owner)).enabled, false);
  await restart(async () => {});
  await until(async () => (await records('ai-report')).length > 0);
  assert.equal((await records('ai-report'))[0]?.values.accessRole, 'viewer');
});

test('a node killed within a report’s write, or between two, publishes each once', async (t) => {
  const { restart, records, call, root, organizationId, owner } = await startWorkforceNode(t);
  const row = {
    enabled: true,
    // Somewhere where the day doesn't end during the test.
    timeZone: new Date().getUTCHours() === 23 ? 'Asia/Tokyo' : 'UTC',
    slots: SLOTS.map(({ mode }) => ({ mode, at: '00:00' })),
    organizationId,
    userId: fieldsOf((await call('GET', '/api/auth/me', owner)).user).id,
  };
  const loadOrganization = createOrganizationLoader({ root, rooms: createWorkspaceRooms(root) });
  const written = async () =>
    (await loadOrganization(organizationId)).ops
      .filter(({ entityType }) => entityType === 'ai-report')
      .map(({ patch }) => patch?.mode);

  await restart(async () => {
    await writeFile(join(root, SUBSCRIPTIONS_FILE), JSON.stringify([row]));
    // A write names the room's temporary file twice: to fill it, and to rename it. The second
    // start also removes the one that the first has left.
    for (const [survived, expected] of [
      ['1', []],
      ['3', ['morning']],
    ] as const) {
      const settings = { COLLAB_DATA_DIR: root, PORT: '0' };
      const fatal = `${organizationId}[^/]*tmp$`;
      const { output } = await runProgram('tests/support/dying-node', settings, [fatal, survived]);
      assert.match(output, /Dying/);
      assert.deepEqual(await written(), expected);
    }
  });
  await until(async () => (await records('ai-report')).length === 2);
  assert.deepEqual(await written(), ['morning', 'midday']);
});
