import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ListedMission } from '../../../node-runtime/telk-runtime/missions/durable-graph.js';
import { runOfflineTool } from '../../../tools/wovent-offline-revoke-member.js';
import { SOUND_CELLS } from '../../support/checked-work.js';
import { startCheckedWork } from '../../support/checked-work-node.js';
import { runProgram } from '../../support/program.js';

const PAST_THE_LEASE_MS = 121_000;

test('a node killed within a step lets a member be removed, and repeats nothing', async (t) => {
  // Only a start dispatches, so each step is the dying node's.
  t.mock.timers.enable({ apis: ['setInterval'] });
  const node = await startCheckedWork(t);
  const { root, organizationId, get, submit } = node;

  async function killBefore(path: string, removedToken: string): Promise<void> {
    const member = await node.idOf(removedToken);
    await node.restart(async () => {
      const settings = { COLLAB_DATA_DIR: root, PORT: '0' };
      assert.match(
        (await runProgram('tests/support/dying-node', settings, [path])).output,
        /Dying/,
      );
      const removal = [
        `--root=${root}`,
        '--action=revoke',
        `--org=${organizationId}`,
        `--member=${member}`,
        `--confirm=REVOKE:${organizationId}:${member}`,
      ];
      // Otherwise the tool would refuse while any program on this machine listens on a node's usual port.
      await runOfflineTool(removal, async () => false);
    });
  }

  const corra = await node.hire('document-controller', 'document.draft', 'document.verify');
  await node.draftDocument(corra);
  await node.draftDocument(corra, submit);
  // The document is on disk then, and the index does not list it yet.
  await killBefore(String.raw`index\.[0-9a-f-]+\.tmp$`, node.viewer);

  const analyst = await node.hire('data-analyst', 'sheet.audit');
  const reviewerEmployeeId = await node.hire('financial-analyst', 'sheet.verify');
  const sheetId = crypto.randomUUID();
  for (const [address, value] of Object.entries(SOUND_CELLS)) {
    await node.write('cell', { sheetId, address, value });
  }
  await node.write('sheet', { title: 'Boat costs' }, sheetId);
  const audited = await node.review(analyst, 'sheet', sheetId, submit);
  await killBefore(String.raw`peer-reviews.*\.enc\.json$`, node.editor);

  await node.restart(async () => {
    const now = Date.now;
    t.mock.method(Date, 'now', () => now() + PAST_THE_LEASE_MS);
  });
  const missions = (await get('missions')).missions as ListedMission[];
  assert.deepEqual(
    missions.map(({ state, steps }) => [state, steps[0]?.attempt]),
    [
      ['interrupted', 1],
      ['interrupted', 1],
      ['done', 1],
    ],
  );
  assert.equal((await node.records('ai-worklog')).length, 3);

  // The audit was signed before the kill, so its missing review can still be made.
  const peer = `sheets/audits/${audited.graphTaskId}/peer`;
  const review = await node.post(peer, { action: 'verify', reviewerEmployeeId });
  assert.equal(review.idempotentReplay, false);
  await node.assess('sheet', audited);
});
