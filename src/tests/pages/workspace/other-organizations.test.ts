// What a member has written in one organization is sent while they work in another.

import assert from 'node:assert/strict';
import { randomBytes, randomUUID } from 'node:crypto';
import { writeFile } from 'node:fs/promises';
import { type TestContext, test } from 'node:test';
import { roomPath } from '../../../node-runtime/workspace/workspace-rooms.js';
import { heldEdits } from '../../../public/workspace/held-edits.js';
import { unsentEdits } from '../../../public/workspace/state.js';
import { ORGANIZATION, type RelayNode, withRelayNode } from '../../support/relay-node.js';
import { until } from '../../support/until.js';
import {
  ANNA,
  cutOffAfter,
  makeDevice,
  membershipOf,
  type Window,
} from '../support/page-device.js';

const key = randomBytes(32);
const secret = key.toString('base64url');
const [family, choir] = [randomUUID(), randomUUID()];

interface Work {
  readonly node: RelayNode;
  readonly window: Window;
  /** Writes a task in another organization while the node can't be reached, and comes back. */
  readonly writeIn: (organization: string, title: string) => Promise<void>;
  /** Makes the node's copy of an organization unreadable. */
  readonly damage: (organization: string) => Promise<void>;
}

/** A member of three organizations works in the club. */
const inThree = (t: TestContext, work: (given: Work) => Promise<void>): Promise<void> =>
  withRelayNode(
    () => key,
    async (node, root) => {
      const window = makeDevice().open(node.address, { secret });
      const club = membershipOf({ secret });
      window.store.useMemberships([club, { ...club, id: family }, { ...club, id: choir }], ANNA);
      await work({
        node,
        window,
        damage: (organization) => writeFile(roomPath(root, organization), 'damaged'),
        async writeIn(organization, title) {
          window.store.select(organization);
          window.edit(title, title);
          await cutOffAfter(t, 0, async () => assert.equal(await window.sync.catchUp(), false));
          window.store.select(ORGANIZATION);
        },
      });
    },
  );

const hasTwo = async ({ rooms }: RelayNode, organization: string): Promise<boolean> =>
  (await rooms.roomState(organization))?.total === 2;

test('what was written in another organization is sent without going back there', (t) =>
  inThree(t, async ({ node, window, writeIn }) => {
    await writeIn(family, 'Buy milk');
    assert.equal(await window.sync.catchUp(), true);
    await until(() => hasTwo(node, family));
    assert.equal(window.workspace().id, ORGANIZATION);
    window.store.select(family);
    assert.equal(await window.sync.catchUp(), true);
    assert.deepEqual(unsentEdits(window.workspace()), []);
    assert.equal(await node.rooms.roomState(choir), null, 'nobody has written there');
  }));

test('an organization whose copy on the node is damaged keeps no other waiting', async (t) => {
  for (const [name, damaged] of [
    ['the one that is open', ORGANIZATION],
    ['another one', family],
  ] as const) {
    await t.test(name, () =>
      inThree(t, async ({ node, window, writeIn, damage }) => {
        await writeIn(family, 'Buy milk');
        await writeIn(choir, 'Copy the notes');
        await damage(damaged);
        await until(async () => {
          await window.sync.catchUp();
          return hasTwo(node, choir);
        });
      }),
    );
  }
});

test('a member who never opened an organization has no change waiting there', (t) =>
  inThree(t, async ({ window: { store, workspace, sync } }) => {
    assert.equal(await sync.catchUp(), true);
    const club = membershipOf({ secret });
    const nextKey = randomBytes(32).toString('base64url');
    const afterRemoval = { ...club, id: family, secret: nextKey, keyEpoch: 2 };
    store.useMemberships([club, afterRemoval, { ...club, id: choir, role: 'viewer' }], ANNA);
    store.select(family);
    assert.deepEqual(heldEdits(workspace()), []);
    store.select(choir);
    assert.deepEqual(unsentEdits(workspace()), []);
  }));
