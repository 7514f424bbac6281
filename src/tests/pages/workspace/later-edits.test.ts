import assert from 'node:assert/strict';
import { randomBytes, randomUUID } from 'node:crypto';
import { test } from 'node:test';
import { roomProof, sealOperation } from '../../../node-runtime/common/envelopes.js';
import { getRecord } from '../../../public/log/core.js';
import type { Change } from '../../../public/ui/page.js';
import { ORGANIZATION, withRelayNode } from '../../support/relay-node.js';
import { cutOffAfter, type Device, makeDevice, type Window } from '../support/page-device.js';

const key = randomBytes(32);
const secret = key.toString('base64url');
const NOWHERE = 'http://127.0.0.1:9';
const MINUTE = 60_000;
const YEAR = 365 * 24 * 60 * MINUTE;

const inMinutes = (minutes: number, wrongBy = 0) => {
  const time = Date.now() + minutes * MINUTE + wrongBy;
  return () => time;
};

/** Synchronizes windows until each has what the others had, and tells what they all show. */
async function titleOnAll(windows: readonly Window[], entityId: string): Promise<unknown> {
  for (const { sync } of [...windows, ...windows]) assert.equal(await sync.catchUp(), true);
  const titles = windows.map((window) => {
    const record = getRecord(window.workspace().ops, 'task', entityId);
    return record?.deleted ? 'deleted' : record?.values.title;
  });
  assert.equal(new Set(titles).size, 1, titles.join());
  return titles[0];
}

test('of two edits made apart the later one counts, whichever device was busier', async (t) => {
  const retitle = (title: string): Change => ({
    entityType: 'task',
    entityId: 'fence',
    patch: { title },
  });
  const remove: Change = { entityType: 'task', entityId: 'fence', deleted: true };
  const cases = [
    ['two texts', retitle('Text of ten'), retitle('Text of eleven'), 'Text of eleven'],
    ['a text after a deletion', remove, retitle('Text of eleven'), 'Text of eleven'],
    ['a deletion after a text', retitle('Text of ten'), remove, 'deleted'],
  ] as const;
  for (const [name, atTen, atEleven, expected] of cases) {
    await t.test(name, () =>
      withRelayNode(
        () => key,
        async ({ address }) => {
          const [desk, phone] = [makeDevice(), makeDevice()];
          const devices = [desk, phone];
          const open = (device: Device, origin: string) => device.open(origin, { secret });
          const first = devices.map((device) => open(device, address));
          first[0]?.edit('fence', 'Paint the fence');
          await titleOnAll(first, 'fence');

          desk.time = inMinutes(60);
          const busy = open(desk, NOWHERE);
          for (let index = 0; index < 12; index += 1) busy.edit(`task-${index}`, 'Another');
          await busy.store.append(busy.workspace(), [atTen]);
          phone.time = inMinutes(120);
          const travelling = open(phone, NOWHERE);
          await travelling.store.append(travelling.workspace(), [atEleven]);
          const returned = devices.map((device) => open(device, address));
          assert.equal(await titleOnAll(returned, 'fence'), expected);
        },
      ),
    );
  }
});

test('a device whose clock is wrong by years neither wins nor loses by that', async (t) => {
  for (const wrongBy of [-60 * YEAR, -2 * YEAR, 2 * YEAR, 60 * YEAR]) {
    await t.test(`${wrongBy / YEAR} years`, () =>
      withRelayNode(
        () => key,
        async ({ address }) => {
          const [wrong, right] = [makeDevice(), makeDevice()];
          wrong.time = inMinutes(0, wrongBy);
          const windows = [wrong, right].map((device) => device.open(address, { secret }));
          const [ofWrong, ofRight] = windows;
          assert(ofWrong && ofRight);
          await titleOnAll(windows, 'fence');

          wrong.time = inMinutes(10, wrongBy);
          ofWrong.edit('fence', 'First on the wrong one');
          ofWrong.edit('gate', 'First on the wrong one');
          right.time = inMinutes(20);
          ofRight.edit('fence', 'Then on the right one');
          ofRight.edit('gate', 'Then on the right one');
          wrong.time = inMinutes(30, wrongBy);
          ofWrong.edit('gate', 'Last on the wrong one');
          assert.equal(await titleOnAll(windows, 'fence'), 'Then on the right one');
          assert.equal(await titleOnAll(windows, 'gate'), 'Last on the wrong one');
        },
      ),
    );
  }
});

test('a relay takes the edits of a device that had the wrong year before it was ever connected', () =>
  withRelayNode(
    () => key,
    async ({ address, rooms }) => {
      const device = makeDevice();
      device.time = inMinutes(0, 60 * YEAR);
      const offline = device.open(NOWHERE, { secret });
      for (let index = 0; index < 50; index += 1) offline.edit('fence', `Draft ${index}`);
      const windows = [device, makeDevice()].map((each) => each.open(address, { secret }));
      assert.equal(await titleOnAll(windows, 'fence'), 'Draft 49');
      windows[1]?.edit('fence', 'Seen and changed');
      assert.equal(await titleOnAll(windows, 'fence'), 'Seen and changed');
      assert.equal((await rooms.openRoom(ORGANIZATION))?.total, 53);
    },
  ));

test('an import of a full sheet doesn’t win over what is written into a cell after it', () =>
  withRelayNode(
    () => key,
    async ({ address }) => {
      const [desk, phone] = [makeDevice(), makeDevice()];
      const windows = [desk, phone].map((device) => device.open(address, { secret }));
      const [importing, writing] = windows;
      assert(importing && writing);
      await titleOnAll(windows, 'fence');
      const cell = (index: number, value: string) =>
        ({ entityType: 'cell', entityId: `cell-${index}`, patch: { value } }) as const;
      desk.time = inMinutes(10);
      const cells = Array.from({ length: 2600 }, (_, index) => cell(index, 'Imported'));
      // A cell that an import writes twice keeps the last value.
      await importing.store.append(importing.workspace(), [...cells, cell(2599, 'Once more')]);
      phone.time = inMinutes(10.1);
      await writing.store.append(writing.workspace(), [cell(2598, 'Written after it')]);
      await titleOnAll(windows, 'fence');
      for (const window of windows) {
        const values = [2597, 2598, 2599].map(
          (index) => getRecord(window.workspace().ops, 'cell', `cell-${index}`)?.values.value,
        );
        assert.deepEqual(values, ['Imported', 'Written after it', 'Once more']);
      }
    },
  ));

test('the record of the organization that a device makes doesn’t undo a change of it', (t) =>
  withRelayNode(
    () => key,
    async ({ address, rooms }) => {
      const operation = { actor: 'device', entityType: 'task', patch: { title: 'Task' } } as const;
      const tasks = Array.from({ length: 160 }, (_, index) => ({
        ...operation,
        opId: randomUUID(),
        clock: index + 3,
        entityId: `task-${index}`,
      }));
      const renamed = {
        ...operation,
        opId: randomUUID(),
        clock: 2,
        entityType: 'workspace',
        entityId: ORGANIZATION,
        patch: { name: 'Rowing and sailing club' },
      } as const;
      const messages = [...tasks, renamed].map((each) => sealOperation(key, each));
      await rooms.writeRoom(ORGANIZATION, { proof: roomProof(key), messages });
      // It makes the record when a viewer becomes an editor who has only a part of the log.
      const device = makeDevice();
      await cutOffAfter(t, 1, async () => {
        const viewer = device.open(address, { secret, role: 'viewer' });
        assert.equal(await viewer.sync.catchUp(), false);
      });
      const window = device.open(address, { secret });
      assert.equal(window.workspace().ops.length, 151);
      await titleOnAll([window], 'task-0');
      const record = getRecord(window.workspace().ops, 'workspace', ORGANIZATION);
      assert.equal(record?.values.name, 'Rowing and sailing club');
    },
  ));
