import assert from 'node:assert/strict';
import { randomBytes, randomUUID } from 'node:crypto';
import { rmSync } from 'node:fs';
import { test } from 'node:test';
import { roomProof, sealOperation } from '../../node-runtime/common/envelopes.js';
import {
  createOrganizationLoader,
  type LoadedOrganization,
  liveRecord,
} from '../../node-runtime/workspace/organization-loader.js';
import {
  COPY_ORIGIN,
  createWorkspaceRooms,
  RELAY_ORIGIN,
} from '../../node-runtime/workspace/workspace-rooms.js';
import { fieldsOf, listOf } from '../../public/common/fields.js';
import { historyOf, itemsByType } from '../../public/log/core.js';
import { noteReads } from '../support/disk-calls.js';
import { startTimer } from '../support/processor-time.js';
import { dataRoot } from '../support/sealed-organization.js';
import { openWorkforce } from '../support/workforce.js';

const note = (clock: number, entityId: string = randomUUID()) =>
  ({ opId: randomUUID(), actor: 'a', clock, entityType: 'note', entityId, patch: {} }) as const;

test('a snapshot stays as it is, and a room that grew is not opened again', async (t) => {
  const { loadOrganization, organizationId, employeeId, write } = await openWorkforce(t);
  const first = await loadOrganization(organizationId);
  assert.equal((await loadOrganization(organizationId)).ops, first.ops);
  assert.ok([first, first.org.members, first.ops, first.ops[0]?.patch].every(Object.isFrozen));
  first.key.fill(0);

  await write('ai-employee', null, employeeId);
  const second = await loadOrganization(organizationId);
  assert.equal(second.ops[0], first.ops[0]);
  assert.equal(liveRecord(second, 'ai-employee', employeeId), null);
  assert.equal(liveRecord(first, 'ai-employee', employeeId)?.values.name, 'Mara');
  const newest = second.ops.at(-1)?.opId ?? '';
  assert.ok(second.verifiedWritersByOpId.get(newest));
  assert.equal(first.verifiedWritersByOpId.get(newest), undefined);
});

test('a room that was replaced is opened anew, also at the same length', async (t) => {
  const { root, loadOrganization, organizationId, rooms } = await openWorkforce(t);
  const { key, ops } = await loadOrganization(organizationId);
  const data = dataRoot(root);
  const file = `${organizationId}.json`;
  const proof = String(data.read(file).proof);
  for (const byItself of [false, true]) {
    const notes = ops.map((_, place) => note(ops.length - place, 'one'));
    const room = { proof, messages: notes.map((each) => sealOperation(key, each)) };
    if (byItself) await rooms.writeRoom(organizationId, room);
    else data.write(file, room);
    const loaded = await loadOrganization(organizationId);
    assert.deepEqual(loaded.ops, notes);
    assert.deepEqual(historyOf(loaded.ops)('note', 'one'), notes.toReversed());
  }
});

test('owner, key, proof and every envelope are checked, also of a remembered room', async (t) => {
  const { root, loadOrganization, organizationId } = await openWorkforce(t);
  const { key } = await loadOrganization(organizationId);
  const data = dataRoot(root);
  const [accountFile, roomFile] = ['wovent-accounts.json', `${organizationId}.json`];
  const [accounts, room] = [data.read(accountFile), data.read(roomFile)];
  const withSecret = (bytes: number) => ({
    ...accounts,
    orgs: [
      { ...data.organization(organizationId), secret: randomBytes(bytes).toString('base64url') },
    ],
  });
  const withEnvelope = (last: object) => ({ ...room, messages: [...listOf(room.messages), last] });
  const sound = sealOperation(key, note(9));
  for (const [file, content, message] of [
    [accountFile, { ...accounts, users: [] }, /^Registered owner and organization required$/],
    [accountFile, withSecret(31), /^Invalid organization encryption key$/],
    [accountFile, withSecret(32), /^Workspace integrity proof denied$/],
    [roomFile, withEnvelope({ ...sound, iv: '' }), /^Invalid envelope$/],
    [roomFile, withEnvelope({ ...sound, id: 'other' }), /^Authenticated operation ID mismatch$/],
    [roomFile, withEnvelope(sealOperation(randomBytes(32), note(9))), /authenticate/],
  ] as const) {
    data.write(file, content);
    await assert.rejects(loadOrganization(organizationId), { message });
    data.write(file, file === roomFile ? room : accounts);
    assert.equal((await loadOrganization(organizationId)).ops.length, 3);
  }
  await assert.rejects(loadOrganization('../wovent-accounts'), /Invalid organization ID/);
  rmSync(`${root}/${roomFile}`);
  await assert.rejects(loadOrganization(organizationId), { code: 'ENOENT' });
});

test('a writer is verified while a member; whether they were in charge goes by the stamp', async (t) => {
  const { root, loadOrganization, organizationId, rooms, addMember } = await openWorkforce(t);
  const { userId } = (await addMember('Ben', 'admin')).principal;
  const { key } = await loadOrganization(organizationId);
  const receivedAt = '2030-01-01T00:00:00.000Z';
  const stamp = {
    verifiedWriterUserId: userId,
    writerIdentityOrigin: RELAY_ORIGIN,
    verifiedReceivedAt: receivedAt,
  };
  /** An envelope's stamp; whether its writer is verified, and was in charge; whether they still were. */
  const cases = [
    [stamp, true, true, false],
    [{ ...stamp, verifiedWriterRole: 'admin' }, true, true, true],
    [{ ...stamp, verifiedWriterRole: 'editor' }, true, false, false],
    [
      { ...stamp, verifiedWriterRole: 'admin', writerIdentityOrigin: COPY_ORIGIN },
      false,
      false,
      false,
    ],
    [{ ...stamp, verifiedReceivedAt: 'some day' }, false, true, false],
    [{}, false, true, true],
  ] as const;
  const notes = cases.map(() => ({ ...note(9), patch: { title: 'Tides' } }));
  const envelopes = notes.map((each, index) => ({
    ...sealOperation(key, each),
    ...cases[index]?.[0],
  }));
  await rooms.appendToRoom(organizationId, envelopes);
  const verified = ({ verifiedWritersByOpId }: LoadedOrganization) =>
    notes.map(({ opId }) => verifiedWritersByOpId.get(opId));
  const inCharge = ({ standing }: LoadedOrganization) =>
    notes.map(({ entityId }) => standing('note', entityId).isWritten(['title']));

  const before = await loadOrganization(organizationId);
  assert.deepEqual(
    verified(before),
    cases.map(([, isVerified]) => (isVerified ? { userId, receivedAt } : undefined)),
  );
  assert.deepEqual(
    inCharge(before),
    cases.map(([, , wasInCharge]) => wasInCharge),
  );

  const data = dataRoot(root);
  const org = data.organization(organizationId);
  const members = listOf(org.members).filter((member) => fieldsOf(member).userId !== userId);
  data.write('wovent-accounts.json', {
    ...data.read('wovent-accounts.json'),
    orgs: [{ ...org, members }],
  });
  const after = await loadOrganization(organizationId);
  assert.deepEqual(
    verified(after),
    cases.map(() => undefined),
  );
  assert.deepEqual(
    inCharge(after),
    cases.map(([, , , isStill]) => isStill),
  );
});

test('a first opening is shared, lets others in between, and is forgotten when memory is short', async (t) => {
  const { root, rooms, organizationId, loadOrganization, accounts, token } = await openWorkforce(t);
  const { key } = await loadOrganization(organizationId);
  const notes = Array.from({ length: 2000 }, (_, place) => sealOperation(key, note(place + 1)));
  await rooms.appendToRoom(organizationId, notes);
  const load = createOrganizationLoader({ root, rooms, memoryBytes: 1000 });
  let othersRan = false;
  setImmediate(() => {
    othersRan = true;
  });
  const [one, other] = await Promise.all([load(organizationId), load(organizationId)]);
  assert.ok(othersRan);
  assert.equal(one.ops, other.ops);
  assert.equal(itemsByType(one.ops, 'note').length, 2000);

  const family = await accounts.createOrganization(token, 'Family');
  const proof = roomProof(Buffer.from(family.secret, 'base64url'));
  await rooms.writeRoom(family.id, { proof, messages: [] });
  assert.deepEqual((await load(family.id)).ops, []);
  assert.notEqual((await load(organizationId)).ops[0], one.ops[0]);
});

test('while a long log is opened, no one waits for more than a small part of the work', async (t) => {
  const { root, rooms, organizationId, loadOrganization } = await openWorkforce(t);
  const { key } = await loadOrganization(organizationId);
  // Half of them are quickly opened, and take long to replay.
  const patch = Object.fromEntries(Array.from({ length: 60 }, (_, field) => [field, field]));
  const notes = Array.from({ length: 10_000 }, (_, place) =>
    sealOperation(key, { ...note(place + 1), ...(place % 2 === 0 && { patch }) }),
  );
  await rooms.appendToRoom(organizationId, notes);
  const parts: number[] = [];
  // Whatever else the computer does makes a turn longer, and never shorter.
  for (let time = 0; time < 6; time += 1) {
    const timeOfAll = startTimer();
    let timeOfTurn = startTimer();
    let longest = 0;
    let next = setImmediate(function beginTurn() {
      longest = Math.max(longest, timeOfTurn());
      timeOfTurn = startTimer();
      next = setImmediate(beginTurn);
    });
    await createOrganizationLoader({ root, rooms })(organizationId);
    clearImmediate(next);
    parts.push(Math.max(longest, timeOfTurn()) / timeOfAll());
  }
  assert.ok(Math.min(...parts) < 0.09, parts.join());
});

test('a loader of few types keeps what whole logs would push out, and takes in what is new', async (t) => {
  const { root, rooms, organizationId, loadOrganization, employeeId, write, accounts, token } =
    await openWorkforce(t);
  const { key } = await loadOrganization(organizationId);
  const notes = (secret: Buffer) =>
    Array.from({ length: 300 }, (_, place) => sealOperation(secret, note(place + 1)));
  await rooms.appendToRoom(organizationId, notes(key));
  const family = await accounts.createOrganization(token, 'Family');
  const secret = Buffer.from(family.secret, 'base64url');
  await rooms.writeRoom(family.id, { proof: roomProof(secret), messages: notes(secret) });

  const load = createOrganizationLoader({
    root,
    rooms: createWorkspaceRooms(root, { memoryBytes: 1000 }),
    memoryBytes: 10_000,
    types: new Set(['ai-employee']),
  });
  const names = async () => {
    const { ops, standing } = await load(organizationId);
    assert.deepEqual(itemsByType(ops, 'note'), []);
    return itemsByType(ops, 'ai-employee').map(({ id, values }) => [
      values.name,
      standing('ai-employee', id).isWritten(['name']),
    ]);
  };
  assert.deepEqual([await names(), (await load(family.id)).ops], [[['Mara', true]], []]);
  const reads = noteReads(t);
  assert.deepEqual([await names(), (await load(family.id)).ops], [[['Mara', true]], []]);
  assert.deepEqual(reads, []);

  await write('ai-employee', { name: 'Tom' }, employeeId);
  assert.deepEqual(await names(), [['Tom', true]]);
  const employee = { ...note(1), entityType: 'ai-employee', patch: { name: 'Eve' } } as const;
  // Another room of the same length, such as a restored one.
  const { messages = [] } = (await rooms.readRoom(organizationId)) ?? {};
  const restored = [
    ...messages.slice(3, -1),
    ...notes(key).slice(0, 3),
    sealOperation(key, employee),
  ];
  assert.equal(restored.length, messages.length);
  await rooms.writeRoom(organizationId, { proof: roomProof(key), messages: restored });
  assert.deepEqual(await names(), [['Eve', true]]);
});
