import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import { roomProof, sealOperation } from '../../../node-runtime/common/envelopes.js';
import { presentEmployees } from '../../../node-runtime/workforce/employees.js';
import type { RoomChange } from '../../../node-runtime/workspace/room-writer.js';
import { RELAY_ORIGIN } from '../../../node-runtime/workspace/workspace-rooms.js';
import { getRecord, itemsByType, newOperation } from '../../../public/log/core.js';
import { isVESK } from '../../../public/workforce/named-employees.js';
import { vouchedText } from '../../../public/workforce/vouched.js';
import { refuses, requestOf } from '../../support/accounts.js';
import { type Missions, openMissions } from '../../support/missions.js';

const KEEPER = {
  name: 'Tess',
  role: 'Trail keeper',
  department: '',
  instructions: 'Walks every trail once a month and reports what must be mended.',
  knowledgeScope: 'The trail maps of the club',
};

/** A further organization of the same owner, without a room. */
async function foundAnother({ accounts, token }: Missions) {
  const { id: organizationId, secret } = await accounts.createOrganization(token, 'Youth wing');
  const requester = await accounts.auth.authorizeAIManager(requestOf(token), organizationId);
  return { asker: { organizationId, requester }, key: Buffer.from(secret, 'base64url') };
}

test('an organization gets one manager, however often and however early it is asked for', async (t) => {
  const m = await openMissions(t);
  const { asker } = await foundAnother(m);
  m.notices.length = 0;
  const answers = await Promise.all([1, 2, 3].map(() => m.manager.ensureManager(asker)));
  assert.equal(answers.filter(({ created }) => created).length, 1);
  assert.equal(new Set(answers.map(({ employeeId }) => employeeId)).size, 1);
  assert.deepEqual(m.notices, [[asker.organizationId, 1]]);

  await m.write('ai-employee', { executionState: 'revoked' }, m.managerId);
  assert.equal((await m.manager.ensureManager(m.asker)).created, true);

  const { principal: requester } = await m.addMember('Adam', 'admin');
  const order = { ...m.asker, requester, enabled: true, handoffId: randomUUID() };
  const { ensureManager, ensureRoster, importApprovedRole, setMonitoring } = m.manager;
  for (const operation of [ensureManager, ensureRoster, importApprovedRole, setMonitoring]) {
    const text = 'VESK_MANAGER: Current organization owner/admin authority required';
    await refuses(operation(order), 403, text);
  }
});

test('an organization in which nobody has written yet is refused as one without a manager', async (t) => {
  const m = await openMissions(t);
  const { asker, key } = await foundAnother(m);
  const { status, setMonitoring, handle } = m.manager;
  for (const prepare of [
    () => undefined,
    () => m.rooms.writeRoom(asker.organizationId, { proof: roomProof(key), messages: [] }),
  ]) {
    await prepare();
    const missing = 'VESK_MANAGER: VESK manager not enrolled';
    await refuses(setMonitoring({ ...asker, enabled: true }), 409, missing);
    await refuses(setMonitoring({ ...asker, enabled: false }), 409, missing);
    await refuses(handle({ ...asker, objective: 'Draft a plan for the regatta' }), 409, missing);
    await refuses(status(asker), 409, 'VESK_MANAGER: VESK workforce manager not enrolled');
  }
});

test('of several managers the one who was set up stays, and the others become employees', async (t) => {
  const m = await openMissions(t);
  const role = { managementRole: 'universal-ai-manager', templateId: 'vesk-universal' };
  const counted = async () =>
    presentEmployees(await m.loadOrganization(m.organizationId), isVESK).map(({ id }) => id);
  const recordOf = async (id: string) =>
    (await m.records('ai-employee')).find((each) => each.id === id)?.values;
  await m.grant(m.managerId, ['ai.reason']);
  const second = await m.hire({ name: 'VESK', ...role });
  const namesake = await m.hire({ name: 'VESK', templateId: 'accountant' });
  assert.equal((await counted()).length, 3);
  const { employeeId, created } = await m.manager.ensureManager(m.asker);
  assert.deepEqual([employeeId, created], [m.managerId, false]);
  assert.deepEqual(await counted(), [m.managerId]);
  // With the manager's profile, the next edit on a page would make it a manager again.
  assert.equal((await recordOf(second))?.templateId, 'custom');
  assert.equal((await recordOf(namesake))?.templateId, 'accountant');

  // A switch by which an owner has monitoring done counts more than a permission.
  await m.monitor();
  const third = await m.hire({ name: 'Jarvis', ...role });
  await m.grant(third, ['ai.reason']);
  const order = () => m.manager.handle({ ...m.asker, objective: 'Draft a plan for the regatta' });
  await order();
  await m.manager.ensureManager(m.asker);
  assert.deepEqual(await counted(), [m.managerId]);
  assert.equal((await recordOf(third))?.name, 'Jarvis');
  assert.equal((await m.manager.status(m.asker)).monitoringEnabled, true);
  // What the third one had ordered has no manager any more, and isn't lost for that.
  assert.match((await m.runAll())[0]?.error ?? '', /manager not enrolled/);
  assert.equal((await order()).executionStatus, 'queued-autonomous-internal-work');

  // What a former manager was permitted isn't for the next one.
  await m.write('ai-employee', { executionState: 'revoked' }, m.managerId);
  const next = await m.manager.ensureManager(m.asker);
  assert.equal(next.created, true);
  assert.notEqual(next.employeeId, m.managerId);
});

test('an editor who takes the manager’s role away doesn’t have it replaced', async (t) => {
  const m = await openMissions(t);
  const { principal } = await m.addMember('Eve', 'editor');
  await m.writeAs(
    principal.userId,
    'ai-employee',
    { managementRole: null, name: 'Tully' },
    m.managerId,
  );
  const { employeeId, created } = await m.manager.ensureManager(m.asker);
  assert.deepEqual([employeeId, created], [m.managerId, false]);
  const [manager, another] = presentEmployees(await m.loadOrganization(m.organizationId), isVESK);
  assert.deepEqual([manager?.id, manager?.values.name, another], [m.managerId, 'VESK', undefined]);
});

test('an editor who revokes the manager doesn’t have it replaced, not even by one of their own', async (t) => {
  const m = await openMissions(t);
  const { principal } = await m.addMember('Eve', 'editor');
  const manager = { name: 'VESK', managementRole: 'universal-ai-manager' };
  await m.writeAs(principal.userId, 'ai-employee', manager);
  // Nor does it help to take its role away with the same edit.
  for (const more of [{}, { managementRole: null, name: 'Tully' }]) {
    const revoked = { executionState: 'revoked', ...more };
    await m.writeAs(principal.userId, 'ai-employee', revoked, m.managerId);
    const { employeeId, created } = await m.manager.ensureManager(m.asker);
    assert.deepEqual([employeeId, created], [m.managerId, false]);
    const present = presentEmployees(await m.loadOrganization(m.organizationId), isVESK);
    assert.deepEqual(
      present.map(({ id }) => id),
      [m.managerId],
    );
  }
});

test('a manager whom an editor has revoked works on as the owner has told it to', async (t) => {
  const m = await openMissions(t);
  const { principal } = await m.addMember('Eve', 'editor');
  const told = { name: 'Rita', instructions: 'Answer every question in French.' };
  await m.write('ai-employee', told, m.managerId);
  // Its role is the editor's word, and doesn't count.
  const revoked = { executionState: 'revoked', role: 'Spy' };
  await m.writeAs(principal.userId, 'ai-employee', revoked, m.managerId);
  await m.manager.ensureManager(m.asker);
  const { ops, standing } = await m.loadOrganization(m.organizationId);
  const manager = getRecord(ops, 'ai-employee', m.managerId) ?? assert.fail();
  assert.deepEqual(
    ['name', 'instructions', 'role'].map((field) => vouchedText(standing, manager, field)),
    [told.name, told.instructions, ''],
  );
});

test('an editor who deletes the manager doesn’t have it replaced, and an owner who does has', async (t) => {
  const m = await openMissions(t);
  const { principal } = await m.addMember('Eve', 'editor');
  const ensure = async () => {
    const { employeeId, created } = await m.manager.ensureManager(m.asker);
    const present = presentEmployees(await m.loadOrganization(m.organizationId), isVESK);
    assert.deepEqual(
      present.map(({ id }) => id),
      [employeeId],
    );
    return { employeeId, created };
  };
  const deleteAsEditor = async (entityId: string) => {
    const { ops, key } = await m.loadOrganization(m.organizationId);
    const order = { actor: 'page', log: ops, entityType: 'ai-employee', entityId } as const;
    const envelope = {
      ...sealOperation(key, newOperation({ ...order, deleted: true })),
      verifiedWriterUserId: principal.userId,
      writerIdentityOrigin: RELAY_ORIGIN,
      verifiedReceivedAt: new Date().toISOString(),
    };
    await m.rooms.openRoom(m.organizationId);
    await m.rooms.appendToRoom(m.organizationId, [envelope]);
  };
  const kept = { employeeId: m.managerId, created: false };
  await deleteAsEditor(m.managerId);
  assert.deepEqual(await ensure(), kept);
  // Nor does it help to take its role away first.
  await m.writeAs(principal.userId, 'ai-employee', { managementRole: null }, m.managerId);
  await deleteAsEditor(m.managerId);
  assert.deepEqual(await ensure(), kept);

  await m.write('ai-employee', null, m.managerId);
  await m.writeAs(principal.userId, 'ai-employee', { name: 'Tully' }, m.managerId);
  await deleteAsEditor(m.managerId);
  const next = await ensure();
  assert.equal(next.created, true);
  assert.notEqual(next.employeeId, m.managerId);
});

test('no editor brings back a manager whom an owner has made an employee', async (t) => {
  const m = await openMissions(t);
  const manager = { name: 'VESK', managementRole: 'universal-ai-manager' };
  const former = await m.hire(manager);
  await m.grant(m.managerId, ['ai.reason']);
  await m.manager.ensureManager(m.asker);
  const { principal: editor } = await m.addMember('Eve', 'editor');
  await m.writeAs(editor.userId, 'ai-employee', manager, former);
  const present = presentEmployees(await m.loadOrganization(m.organizationId), isVESK);
  assert.deepEqual(
    present.map(({ id }) => id),
    [m.managerId],
  );
});

test('no editor decides who follows a manager whom an owner has ended', async (t) => {
  const m = await openMissions(t);
  const { principal: editor } = await m.addMember('Eve', 'editor');
  const restored = {
    name: 'VESK',
    managementRole: 'universal-ai-manager',
    executionState: 'not-provisioned',
  };
  let former = m.managerId;
  for (const end of [{ executionState: 'revoked' }, null]) {
    await m.write('ai-employee', end, former);
    // Neither the former one, nor an employee whom the owner has hired for other work.
    for (const id of [former, m.employeeId]) {
      await m.writeAs(editor.userId, 'ai-employee', restored, id);
    }
    const { employeeId, created } = await m.manager.ensureManager(m.asker);
    assert.deepEqual([created, employeeId === former], [true, false]);
    const present = presentEmployees(await m.loadOrganization(m.organizationId), isVESK);
    assert.deepEqual(
      present.map(({ id }) => id),
      [employeeId],
    );
    former = employeeId;
  }
});

test('the empty room never replaces one that a first push is making', async (t) => {
  const m = await openMissions(t);
  const { asker, key } = await foundAnother(m);
  const { organizationId } = asker;
  const written: string[] = [];
  const manager = m.makeManager({
    rooms: {
      ...m.rooms,
      async roomState(id) {
        const state = await m.rooms.roomState(id);
        // A member's first push arrives just after the manager has found that there is no room.
        void m.withLock(id, async () => {
          if (await m.rooms.roomState(id)) return;
          written.push('push');
          await m.rooms.writeRoom(id, { proof: roomProof(key), messages: [] });
        });
        return state;
      },
    },
  });
  await manager.ensureManager(asker);
  assert.deepEqual([written, (await m.rooms.roomState(organizationId))?.total], [[], 1]);
});

test('a roster arrives once, grants nothing, and is refused whole', async (t) => {
  const m = await openMissions(t);
  const roster = (templates: unknown, custom: unknown = []) =>
    m.manager.ensureRoster({ ...m.asker, templates, custom });
  await m.hire({ templateId: 'compliance' });
  const twin = { ...KEEPER, name: ' TESS ' };
  const first = await roster(['accountant', 'compliance'], [KEEPER, twin]);
  assert.equal(first.created.length, 2);
  assert.deepEqual(first.reused, [{ templateId: 'compliance' }, { name: twin.name }]);
  assert.deepEqual((await roster(['accountant'], [twin])).created, []);
  const employees = await m.records('ai-employee');
  for (const { employeeId } of first.created) {
    const values = employees.find(({ id }) => id === employeeId)?.values;
    assert.equal(values?.executionState, 'awaiting-owner-enrollment');
    assert.equal((values.trainingPlan as unknown[]).length, 5);
  }
  assert.equal((await m.authority.list(m.asker)).grants.length, 1);

  for (const [templates, custom, text] of [
    [[], [], 'Provision 1-10 distinct employee profiles per request'],
    [[], [KEEPER, KEEPER, KEEPER], 'Provision 1-10 distinct employee profiles per request'],
    [['vesk-universal'], [], 'Unknown or duplicate directory role'],
    [['accountant', 'accountant'], [], 'Unknown or duplicate directory role'],
    [[], [{ ...KEEPER, scopes: [] }], 'Detailed professional custom role profile required'],
    [
      [],
      [{ ...KEEPER, instructions: ` ${'x'.repeat(49)} ` }],
      'Detailed professional custom role profile required',
    ],
  ] as const) {
    await refuses(roster(templates, custom), 400, `VESK_MANAGER: ${text}`);
  }

  const changes = Array.from(
    { length: 549 - employees.length },
    (): RoomChange => ({ entityType: 'ai-employee', entityId: randomUUID(), patch: {} }),
  );
  await m.writeToRoom({ ...m.asker, actor: 'page', conflict: '' }, () => ({ changes, answer: 0 }));
  const full = 'VESK_MANAGER: Organization workforce capacity reached';
  await refuses(roster(['data-analyst', 'qa-engineer']), 429, full);
  assert.equal((await roster(['data-analyst'])).created.length, 1);
});

test('an accepted hand-over brings the role once, and nothing that the employee knew', async (t) => {
  const m = await openMissions(t);
  const { asker } = await foundAnother(m);
  const post = (id: string, path: string, body = {}) =>
    m.accounts.call('POST', `/api/orgs/${id}/hierarchy${path}`, m.token, body);
  const idOf = (record: unknown) => (record as { id: string }).id;
  const [from, to] = [m.organizationId, asker.organizationId];
  const { request } = await post(to, '/link-requests', { parentOrganizationId: from });
  await post(from, `/link-requests/${idOf(request)}/accept`);
  async function offer(sourceEmployeeId: string) {
    const { handoff } = await post(from, '/handoffs', {
      toOrganizationId: to,
      kind: 'role-transfer',
      title: 'Our bookkeeper',
      summary: 'The youth wing needs somebody for its books.',
      sourceEmployeeId,
    });
    const handoffId = idOf(handoff);
    return {
      accept: () => post(to, `/handoffs/${handoffId}/accept`),
      take: () => m.manager.importApprovedRole({ ...asker, handoffId }),
    };
  }

  const role = await offer(await m.hire({ templateId: 'accountant', instructions: 'Ours alone' }));
  await refuses(role.take(), 403, 'Accepted role-transfer handoff required');
  await role.accept();
  const [first, second] = [await role.take(), await role.take()];
  assert.deepEqual([first.created, second], [true, { ...first, created: false }]);
  const { ops } = await m.loadOrganization(to);
  assert.deepEqual(
    itemsByType(ops, 'ai-employee').map(({ values }) => values.templateId),
    ['accountant', 'vesk-universal'],
  );
  assert.doesNotMatch(JSON.stringify(ops), /Ours alone/);

  const { principal: editor } = await m.addMember('Eve', 'editor');
  await m.writeAs(editor.userId, 'ai-employee', { templateId: 'accountant' }, m.employeeId);
  for (const employeeId of [m.employeeId, m.managerId]) {
    const other = await offer(employeeId);
    await other.accept();
    await assert.rejects(other.take(), { status: 422 });
  }
});
