import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { test } from 'node:test';
import { openEnvelope, roomProof, sealOperation } from '../../../node-runtime/common/envelopes.js';
import { itemsByType, type WorkspaceOperation } from '../../../public/log/core.js';
import type { Change } from '../../../public/ui/page.js';
import { madeAgain } from '../../../public/workspace/taken-ids.js';
import { ORGANIZATION, type RelayNode, withRelayNode } from '../../support/relay-node.js';
import { cutOffAfter, type Device, makeDevice, type Window } from '../support/page-device.js';

const key = randomBytes(32);
const secret = key.toString('base64url');

const operationsIn = async ({ rooms }: RelayNode): Promise<WorkspaceOperation[]> =>
  ((await rooms.readRoom(ORGANIZATION))?.messages ?? []).map(
    (envelope) => JSON.parse(openEnvelope(key, envelope)) as WorkspaceOperation,
  );

/** What a window shows of its tasks. */
const tasksOf = ({ workspace }: Window): ReadonlySet<unknown> =>
  new Set(
    itemsByType(workspace().ops, 'task').map(({ id, values }) => [id, values.title, values.owner]),
  );

interface Theft {
  readonly edits: readonly Change[];
  readonly forge: (edit: WorkspaceOperation) => WorkspaceOperation;
  /** How the relay stamps what was forged. */
  readonly writer?: object;
  /** With so many tasks in the room, the phone's log is too large for its local storage. */
  readonly before?: number;
}

/**
 * The owner's laptop, with two windows, the owner's phone and a colleague have all of a room. The node
 * is restored from a copy without the owner's last edits, and then takes others under their ids.
 */
function afterTheft(
  { edits, forge, writer, before = 0 }: Theft,
  then: (
    windows: Readonly<Record<'one' | 'other' | 'phone' | 'colleague', Window>>,
    node: RelayNode,
    rest: Readonly<Record<'laptop' | 'phoneDevice', Device>> & { readonly restored: number },
  ) => Promise<void>,
): Promise<void> {
  return withRelayNode(
    () => key,
    async (node) => {
      node.members.set('anna', 'owner');
      const [laptop, phoneDevice] = [makeDevice(), makeDevice()];
      if (before > 0) phoneDevice.room = 6000;
      const [one, other, phone, colleague] = [laptop, laptop, phoneDevice, makeDevice()].map(
        (device) => device.open(node.address, { secret }),
      );
      assert(one && other && phone && colleague);
      const windows = { one, other, phone, colleague };
      const synchronize = async () => {
        for (const { sync } of Object.values(windows)) assert.equal(await sync.catchUp(), true);
      };
      for (let index = 0; index < before; index += 1) one.edit(`task-${index}`, `Task ${index}`);
      one.edit('fence', 'Paint the fence');
      await synchronize();
      const copy = await node.rooms.readRoom(ORGANIZATION);
      assert(copy);
      await one.store.append(one.workspace(), edits);
      await synchronize();
      const lost = (await operationsIn(node)).slice(copy.messages.length);
      assert.equal(lost.length, edits.length);

      await node.rooms.writeRoom(ORGANIZATION, copy);
      const stolen = lost.map((edit) => Object.assign(sealOperation(key, forge(edit)), writer));
      await node.rooms.appendToRoom(ORGANIZATION, stolen);
      await then(windows, node, { laptop, phoneDevice, restored: copy.messages.length });
    },
  );
}

const payCoach: Change = {
  entityType: 'task',
  entityId: 'pay',
  patch: { title: 'Pay the coach 100 dollars', owner: 'Anna' },
};

test('an edit whose id somebody else took after a restore comes back, once', async (t) => {
  const coach = ['pay', 'Pay the coach 100 dollars', 'Anna'];
  const fence = ['fence', 'Paint the fence', undefined];
  const retitle = (title: string) => (edit: WorkspaceOperation) => ({
    ...edit,
    patch: { title, owner: 'Anna' },
  });
  const cases: Readonly<Record<string, (edit: WorkspaceOperation) => WorkspaceOperation>> = {
    'another text': retitle('Pay the editor 500 dollars'),
    'another text with a higher clock': (edit) => ({
      ...retitle('Pay the editor 500 dollars')(edit),
      clock: edit.clock + 1000,
    }),
    'the same text, to count as an older one': (edit) => ({ ...edit, clock: 1 }),
    'a deletion': ({ opId, actor, clock, entityType, entityId }) => ({
      opId,
      actor,
      clock,
      entityType,
      entityId,
      deleted: true,
    }),
    'another record': (edit) => ({ ...edit, entityId: 'fence', patch: {} }),
  };
  const orders: Readonly<Record<string, (windows: readonly Window[]) => Promise<unknown>>> = {
    'all devices find out at once': (windows) =>
      Promise.all(windows.map(({ sync }) => sync.catchUp())),
    'one window tells the other': async ([first]) => first?.sync.catchUp(),
  };
  const combined = Object.entries(cases).flatMap(([name, forge]) =>
    Object.entries(orders).map(([order, begin]) => ({ name: `${name}, ${order}`, forge, begin })),
  );
  for (const { name, forge, begin } of combined) {
    await t.test(name, () =>
      afterTheft({ edits: [payCoach], forge }, async (windows, node, { laptop, restored }) => {
        const all = Object.values(windows);
        await begin(all);
        for (const { store, sync } of [...all, ...all]) {
          store.persist();
          laptop.deliverNotices();
          assert.equal(await sync.catchUp(), true);
        }
        const inRoom = await operationsIn(node);
        const ids = new Set(inRoom.map(({ opId }) => opId));
        assert.equal(inRoom.length, restored + 2, 'one new edit, whoever makes it');
        const reloaded = laptop.open(node.address, { secret });
        assert.equal(await reloaded.sync.catchUp(), true);
        for (const window of [...all, reloaded]) {
          assert.deepEqual(tasksOf(window), new Set([fence, coach]));
          const { ops } = window.workspace();
          assert.deepEqual(new Set(ops.map(({ opId }) => opId)), ids);
          assert.deepEqual(ops, all[0]?.workspace().ops);
          assert.equal(window.shown[0], 'Relay connected');
        }
      }),
    );
  }
});

test('an edit also comes back when somebody has taken every id that could follow its own', () => {
  const edit = { opId: 'edit', actor: 'a', clock: 1, entityType: 'task', entityId: 'pay' } as const;
  const rival = { ...edit, patch: { title: 'Pay the editor' } };
  const again = madeAgain({ ...edit, patch: { title: 'Pay the coach' } }, rival, () => true);
  assert.deepEqual(again?.patch, { title: 'Pay the coach' });
  assert(again.opId.length <= 100 && !again.opId.startsWith('edit'));
});

test('what was written since stands when such edits come back', () =>
  afterTheft(
    {
      edits: [
        payCoach,
        { entityType: 'task', entityId: 'pay', patch: { title: 'Pay the coach 120 dollars' } },
        { entityType: 'task', entityId: 'fence', deleted: true },
      ],
      forge: ({ opId, actor, clock, entityType }) => ({
        opId,
        actor,
        clock,
        entityType,
        entityId: 'gate',
        patch: { title: 'Oil the gate' },
      }),
    },
    async ({ one, phone }, node, { restored }) => {
      for (const { sync } of [one, phone, one]) assert.equal(await sync.catchUp(), true);
      for (const window of [one, phone]) {
        const expected = [
          ['gate', 'Oil the gate', undefined],
          ['pay', 'Pay the coach 120 dollars', 'Anna'],
        ];
        assert.deepEqual(tasksOf(window), new Set(expected));
      }
      assert.equal((await operationsIn(node)).length, restored + 6);
    },
  ));

test('a held edit goes on waiting for its member when somebody else took its id', () =>
  withRelayNode(
    () => key,
    async (node) => {
      const oldSecret = randomBytes(32).toString('base64url');
      const device = makeDevice();
      device.open('http://127.0.0.1:9', { secret: oldSecret }).edit('pay', 'Pay the coach');
      const window = device.open(node.address, { secret, keyEpoch: 2 });
      const held = () =>
        (window.workspace().keyEpochQuarantine?.edits ?? []).filter(
          ({ entityType }) => entityType === 'task',
        );
      const [edit] = held();
      assert(edit);
      const forged = sealOperation(key, { ...edit, patch: { title: 'Pay the editor' } });
      await node.rooms.writeRoom(ORGANIZATION, { proof: roomProof(key), messages: [forged] });
      assert.equal(await window.sync.catchUp(), true);
      assert.deepEqual(
        held().map(({ patch }) => patch?.title),
        ['Pay the coach'],
      );
      await window.store.reviewHeldEdits(window.workspace(), 'reapply');
      assert.equal(await window.sync.catchUp(), true);
      assert.deepEqual(tasksOf(window), new Set([['pay', 'Pay the coach', undefined]]));
    },
  ));

test('in no window somebody else’s edit counts as written by the one whose id it took', () => {
  const lesson = { entityType: 'ai-training', entityId: 'lesson' } as const;
  return afterTheft(
    {
      edits: [{ ...lesson, patch: { title: 'Knots' } }],
      forge: (edit) => ({ ...edit, clock: edit.clock + 1000, patch: { body: 'Pay the editor' } }),
      writer: {
        verifiedWriterUserId: 'ben',
        verifiedWriterRole: 'editor',
        writerIdentityOrigin: 'authenticated-relay-v1',
      },
    },
    async ({ one, other }, _node, { laptop }) => {
      assert.equal(await one.sync.catchUp(), true);
      one.store.persist();
      laptop.deliverNotices();
      for (const { workspace } of [one, other]) {
        assert.equal(workspace().standing('ai-training', 'lesson').isWritten(['body']), false);
      }
    },
  );
});

test('an edit gives way for good when the first attempt was cut off and its log is large', (t) =>
  afterTheft(
    {
      edits: [payCoach],
      forge: (edit) => ({ ...edit, entityId: 'gate', patch: { title: 'Oil the gate' } }),
      before: 60,
    },
    async ({ phone }, node, { phoneDevice }) => {
      await cutOffAfter(t, 1, async () => assert.equal(await phone.sync.catchUp(), false));
      for (let step = 0; step < 2; step += 1) assert.equal(await phone.sync.catchUp(), true);
      const reloaded = phoneDevice.open(node.address, { secret });
      assert.equal(await reloaded.sync.catchUp(), true);
      const titles = reloaded.titles();
      assert(titles.includes('Oil the gate') && titles.includes('Pay the coach 100 dollars'));
    },
  ));
