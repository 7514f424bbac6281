import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { test } from 'node:test';
import { STORE_KEY } from '../../../public/workspace/store.js';
import { withRelayNode } from '../../support/relay-node.js';
import {
  ANNA,
  type Device,
  makeDevice,
  membershipOf,
  type Window,
} from '../support/page-device.js';

const key = randomBytes(32);
const secret = key.toString('base64url');
const NOWHERE = 'http://127.0.0.1:9';
const BEN = { member: 'ben', userId: '0b0b0b0b-1111-4111-8111-111111111111' };

const keptOn = ({ stored, tables }: Device): string =>
  JSON.stringify([stored.get(STORE_KEY), ...(tables?.edits ?? []), ...(tables?.snapshots ?? [])]);

/** A device with this much room, on which somebody has written texts that must not stay there. */
async function openWithSecrets(address: string, room: number) {
  const device = makeDevice();
  device.room = room;
  const window = device.open(address, { secret });
  await window.store.ready;
  for (let index = 0; index < 20; index += 1) window.edit(`task-${index}`, 'A secret');
  return { device, window };
}

async function signOutAndRemove({ store }: Window) {
  store.useMemberships([], '');
  const { removed, kept } = await store.removeSettledCopies();
  return { removed: removed.length, kept };
}

test('a copy that the node has too leaves nothing behind, also of a large organization', () =>
  withRelayNode(
    () => key,
    async ({ address }) => {
      for (const room of [5_200_000, 2000]) {
        const { device, window } = await openWithSecrets(address, room);
        await window.sync.syncNow();
        assert.match(keptOn(device), /A secret/);
        assert.deepEqual(await signOutAndRemove(window), { removed: 1, kept: 0 });
        assert.doesNotMatch(keptOn(device), new RegExp(`A secret|${secret}`));
        // A save that was due before must not bring anything back.
        window.store.persist();
        assert.doesNotMatch(keptOn(device), /A secret/);
      }
    },
  ));

test('a copy goes though its organization has a new key and was not opened since', () =>
  withRelayNode(
    () => key,
    async ({ address }) => {
      for (const room of [5_200_000, 2000]) {
        const { device, window } = await openWithSecrets(address, room);
        assert.equal(await window.sync.catchUp(), true);
        const newSecret = randomBytes(32).toString('base64url');
        const later = membershipOf({ secret: newSecret, keyEpoch: 2, role: 'viewer' });
        window.store.useMemberships([later], ANNA);
        assert.deepEqual(await signOutAndRemove(window), { removed: 1, kept: 0 });
        assert.doesNotMatch(keptOn(device), /A secret/);
      }
    },
  ));

test('whoever signs in again on the same page gets back nothing that they had discarded', () =>
  withRelayNode(
    () => key,
    async ({ address }) => {
      const device = makeDevice();
      const offline = device.open(NOWHERE, { secret: randomBytes(32).toString('base64url') });
      await offline.store.ready;
      offline.edit('letter', 'Discarded');
      const window = device.open(address, { secret, keyEpoch: 2 });
      await window.store.ready;
      await window.sync.syncNow();
      await window.store.reviewHeldEdits(window.workspace(), 'discard');
      assert.deepEqual(await signOutAndRemove(window), { removed: 1, kept: 0 });
      window.store.useMemberships([membershipOf({ secret, keyEpoch: 2 })], ANNA);
      await window.sync.syncNow();
      assert.equal(window.workspace().keyEpochQuarantine, null);
      assert.deepEqual(window.titles(), []);
    },
  ));

test('a change that exists only on this device keeps its copy, whoever made it', async (t) => {
  const device = makeDevice();
  const early = device.open(NOWHERE, { secret });
  await early.store.ready;
  const remains = async (text: string): Promise<void> => {
    assert.deepEqual(await signOutAndRemove(early), { removed: 0, kept: 1 });
    assert.match(keptOn(device), new RegExp(text));
  };

  await t.test('in the database alone, since the browser crashed', async () => {
    const crashed = device.open(NOWHERE, { secret, ...BEN }, () => undefined);
    await crashed.store.ready;
    crashed.edit('boat', 'Only Ben has this');
    await remains('Only Ben has this');
  });

  await t.test('held since the organization’s key changed', async () => {
    const newSecret = randomBytes(32).toString('base64url');
    const later = device.open(NOWHERE, { secret: newSecret, keyEpoch: 2 });
    await later.store.ready;
    device.deliverNotices();
    await remains('Only Ben has this');
  });

  await t.test('in a database that can’t be read', async () => {
    device.tables = null;
    await assert.rejects(signOutAndRemove(early), /No database/);
  });
});
