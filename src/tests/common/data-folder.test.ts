import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { cpSync } from 'node:fs';
import { type TestContext, test } from 'node:test';
import { holdDataFolder } from '../../node-runtime/common/data-folder.js';
import { startNode } from '../../server.js';
import { runOfflineTool } from '../../tools/wovent-offline-revoke-member.js';
import { runProgram, spawnNode } from '../support/program.js';
import {
  BEN,
  CLUB,
  FAMILY,
  openDataRoot,
  writeAccounts,
  writeStores,
} from '../support/sealed-organization.js';

const startAndStop = async (root: string): Promise<void> =>
  (await startNode({ PORT: '0', COLLAB_DATA_DIR: root })).close();

const removeBen = (root: string) =>
  runOfflineTool(
    [
      `--root=${root}`,
      `--org=${CLUB}`,
      `--member=${BEN}`,
      '--action=revoke',
      `--confirm=REVOKE:${CLUB}:${BEN}`,
    ],
    async () => false,
  );

async function startProcess(t: TestContext, root: string) {
  const env = { PORT: '0', COLLAB_DATA_DIR: root };
  const node = spawnNode(t, env);
  await once(node.stdout, 'data');
  return node;
}

test('a running node keeps everybody else out of its data folder, and a killed one does not', async (t) => {
  const data = openDataRoot(t);
  writeAccounts(data);
  const first = await startProcess(t, data.root);
  data.write(`wovent-accounts.${randomUUID()}.tmp`, 'what the first node is writing');
  const before = data.snapshot();

  const message = `Wovent is already running on the data folder ${data.root} (process ${first.pid}); stop it first.`;
  assert.deepEqual(await runProgram('server', { PORT: '0', COLLAB_DATA_DIR: data.root }), {
    status: 1,
    output: '',
    errors: `${message}\n`,
  });
  await assert.rejects(removeBen(data.root), { message });
  assert.deepEqual(data.snapshot(), before);

  // A backup has the first node's claim in it, and is another folder all the same.
  const backup = openDataRoot(t);
  cpSync(data.root, backup.root, { recursive: true });
  await startAndStop(backup.root);

  first.kill('SIGKILL');
  await once(first, 'exit');
  await startAndStop(data.root);
  assert.deepEqual([...data.snapshot().keys()], ['wovent-accounts.json']);
});

test('of several that start at the same moment, never two get the folder', async (t) => {
  const { root } = openDataRoot(t);
  const tries = await Promise.allSettled([1, 2, 3].map(() => holdDataFolder(root)));
  const releases = tries.flatMap((one) => (one.status === 'fulfilled' ? [one.value] : []));
  for (const release of releases) await release();
  assert.ok(releases.length <= 1);
  await startAndStop(root);
});

test('node and removal tool clear what kills left behind, and nothing else', async (t) => {
  for (const start of [startAndStop, removeBen]) {
    const data = openDataRoot(t);
    writeAccounts(data);
    await writeStores(data);
    data.write('notes.tmp', 'the operator’s own');
    const kept = [...data.snapshot().keys()];
    for (const path of [
      `wovent-accounts.${randomUUID()}.tmp`,
      // A workspace as it was before its last change.
      `${randomUUID()}.tmp`,
      `wovent-accounts.json.${randomUUID()}.rekey-tmp`,
      `documents/${FAMILY}/index.${randomUUID()}.tmp`,
      `wovent-owner-node/org-key-rotations/stage-${CLUB}-${randomUUID()}/old-0000.bin`,
    ]) {
      data.write(path, 'a key');
    }
    await start(data.root);
    assert.deepEqual([...data.snapshot().keys()], kept, start.name);
  }
});
