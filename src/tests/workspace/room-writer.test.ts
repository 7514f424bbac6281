import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { test } from 'node:test';
import { sealOperation } from '../../node-runtime/common/envelopes.js';
import { createWorkspaceRooms } from '../../node-runtime/workspace/workspace-rooms.js';
import { historyOf } from '../../public/log/core.js';
import { idMadeFrom } from '../../public/log/versions/edit-ids.js';
import { mergesDueIn } from '../../public/log/versions/merges.js';
import { refuses } from '../support/accounts.js';
import { openWorkforce } from '../support/workforce.js';

const ORDER = { actor: 'service', conflict: 'The room changed' };
const change = (patch: Record<string, unknown> = {}) =>
  ({ entityType: 'note', entityId: randomUUID(), patch }) as const;
const envelope = (key: Buffer) =>
  sealOperation(key, { opId: randomUUID(), actor: 'other', clock: 1, ...change() });
const leftovers = (root: string) => readdirSync(root).filter((name) => /\.tmp$|\.lock-/.test(name));

test('changes follow the log with clocks of their own, and members hear of them', async (t) => {
  const { writeToRoom, loadOrganization, organizationId, requester, notices } =
    await openWorkforce(t);
  const order = { ...ORDER, organizationId };
  const writer = {
    userId: requester.userId,
    role: requester.organizationRole,
    receivedAt: '2030-01-01T00:00:00.000Z',
  };
  const seen = await Promise.all([
    writeToRoom(order, ({ ops }) => ({ changes: [change(), change()], answer: ops.length })),
    writeToRoom(order, ({ ops }) => ({ changes: [], answer: ops.length })),
    writeToRoom(order, ({ ops }) => ({ changes: [change()], answer: ops.length, writer })),
  ]);
  assert.deepEqual(seen, [3, 5, 5]);
  assert.deepEqual(notices, [
    [organizationId, 5],
    [organizationId, 6],
  ]);
  const { ops, verifiedWritersByOpId } = await loadOrganization(organizationId);
  assert.deepEqual(
    ops.slice(3).map(({ opId, actor, clock }) => [actor, clock, verifiedWritersByOpId.get(opId)]),
    [
      ['service', 4, undefined],
      ['service', 5, undefined],
      ['service', 6, { userId: writer.userId, receivedAt: writer.receivedAt }],
    ],
  );
});

test('an edit of the node names the one that stood there, so what a member wrote meanwhile stays', async (t) => {
  const { writeToRoom, pushAs, requester, loadOrganization, organizationId } =
    await openWorkforce(t);
  const entityId = randomUUID();
  const write = (...bodies: readonly string[]) =>
    writeToRoom({ ...ORDER, organizationId }, () => ({
      changes: bodies.flatMap((body) => [
        { entityType: 'note', entityId, patch: { body } },
        // Another record under the same id
        { entityType: 'task', entityId, patch: { title: 'Oars' } },
      ]),
      answer: null,
    }));
  const history = async () =>
    historyOf((await loadOrganization(organizationId)).ops)('note', entityId);
  await write('Rinse', 'Rinse\nDry');
  const [, seen] = await history();
  assert.ok(seen);
  await write('Rinse\nDry\nOil');
  const opId = idMadeFrom([seen]);
  const clock = seen.clock + 1;
  await pushAs(requester, {
    ...seen,
    opId,
    actor: 'page',
    clock,
    patch: { body: 'Sweep\nRinse\nDry' },
  });
  const edits = await history();
  const UUID_4 = /^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/;
  for (const edit of edits) assert.match(edit.opId, UUID_4);
  const [merge] = await mergesDueIn(edits);
  assert.equal(merge?.patch?.body, 'Sweep\nRinse\nDry\nOil');
});

test('nothing is written over the change of another process, nor what no device could store', async (t) => {
  const { root, writeToRoom, loadOrganization, organizationId, notices } = await openWorkforce(t);
  const order = { ...ORDER, organizationId, backupSuffix: '.backup' };
  const overtaken = writeToRoom(order, async ({ key }) => {
    await createWorkspaceRooms(root).appendToRoom(organizationId, [envelope(key)]);
    return { changes: [change()], answer: null };
  });
  await refuses(overtaken, 409, 'The room changed');
  const deep: unknown = JSON.parse(`${'['.repeat(600)}${']'.repeat(600)}`);
  await assert.rejects(
    writeToRoom(order, () => ({ changes: [change({ deep })], answer: null })),
    /Invalid workspace operation/,
  );
  const { ops, file } = await loadOrganization(organizationId);
  assert.deepEqual([ops.length, ops.at(-1)?.actor, notices, leftovers(root)], [4, 'other', [], []]);

  const before = readFileSync(file);
  await writeToRoom(order, () => ({ changes: [change()], answer: null }));
  assert.deepEqual(readFileSync(`${file}.backup`), before);
});

test('writers that share no memory lose nothing of each other', async (t) => {
  const { root, loadOrganization, organizationId } = await openWorkforce(t);
  const { key } = await loadOrganization(organizationId);
  const written = await Promise.all(
    [1, 2, 3, 4].map(async () => {
      const rooms = createWorkspaceRooms(root);
      const own = Array.from({ length: 15 }, () => envelope(key));
      for (const each of own) await rooms.appendToRoom(organizationId, [each]);
      return own.map(({ id }) => id);
    }),
  );
  const { ops } = await loadOrganization(organizationId);
  assert.deepEqual(
    ops
      .map(({ opId }) => opId)
      .slice(3)
      .sort(),
    written.flat().sort(),
  );
  assert.deepEqual(leftovers(root), []);
});

test('a dead holder loses the lock file', { timeout: 20_000 }, async (t) => {
  const { root, rooms, loadOrganization, organizationId } = await openWorkforce(t);
  const { key, file } = await loadOrganization(organizationId);
  const ended = spawnSync(process.execPath, ['-e', '']).pid;
  for (const holder of [
    `${ended}-${Date.now()}`,
    `${process.pid}-${Date.now()}`,
    `${process.ppid}-1`,
  ]) {
    writeFileSync(`${file}.lock-${holder}-${randomUUID()}`, '');
  }
  assert.equal(await rooms.appendToRoom(organizationId, [envelope(key)]), 4);
  assert.deepEqual(leftovers(root), []);
});
