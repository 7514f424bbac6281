// An editor's edits that wait for one that never comes.

import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { test } from 'node:test';
import type { WorkspaceOperation } from '../../../public/log/core.js';
import { idMadeFrom } from '../../../public/log/versions/edit-ids.js';
import { mergeTrusted, noteMakers } from '../../../public/workspace/state.js';
import { startTimer, timeOfYardstick } from '../../support/processor-time.js';
import { withRelayNode } from '../../support/relay-node.js';
import { makeDevice } from '../support/page-device.js';

const key = randomBytes(32);
const secret = key.toString('base64url');
const EVE = '0e0e0e0e-1111-4111-8111-111111111111';
const RECORDS = 15;
const LINES = 1500;

/** A long note with another version beside it, and an edit that says it was made from one that nobody has. */
function forgeNote(entityId: string, start: number): readonly WorkspaceOperation[] {
  const edits: WorkspaceOperation[] = [];
  const add = (opId: string, patch: WorkspaceOperation['patch'] = {}): void => {
    const clock = start + edits.length;
    edits.push({ opId, actor: 'eve', clock, entityType: 'note', entityId, patch });
  };
  for (let round = 0; round < 11; round += 1) {
    const lines = Array.from(
      { length: LINES },
      (_, line) => `${randomBytes(2).toString('hex')} ${(line * 7 + round * 13) % LINES}`,
    );
    const parents = round < 3 ? edits.slice(0, 1) : edits.slice(-1);
    add(idMadeFrom(parents), round === 1 ? { title: 'Minutes' } : { body: lines.join('\n') });
  }
  const lost = { opId: idMadeFrom([]) } as WorkspaceOperation;
  add(idMadeFrom([lost]));
  return edits;
}

test('edits that wait for one that never comes hold up nobody', () =>
  withRelayNode(
    () => key,
    async ({ address, members }) => {
      members.set('eve', 'editor');
      const anna = makeDevice().open(address, { secret });
      const eve = makeDevice().open(address, { secret, member: 'eve', userId: EVE });
      await anna.store.ready;
      const now = Math.floor((Date.now() - Date.UTC(2026, 0)) / 100);
      for (let note = 0; note < RECORDS; note += 1) {
        const edits = forgeNote(`n${note}`, now + note * 20);
        mergeTrusted(eve.workspace(), edits);
        noteMakers(eve.workspace(), edits, () => EVE);
      }
      assert.ok(await eve.sync.catchUp());
      assert.ok(await anna.sync.catchUp());
      anna.edit('task', 'Buy milk');
      const stop = startTimer();
      assert.ok(await anna.sync.catchUp());
      const time = stop();
      assert.ok(time / timeOfYardstick() < 3, `${time}`);
    },
  ));
