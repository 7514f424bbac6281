// Makes a machine of the organization a private worker (see docs/mesh.md). It is started by hand, and
// loads nothing that opens accounts or rooms.

import { isUuidInAnyCase } from '../../public/common/identifiers.js';
import { messageOf } from '../../public/common/text.js';
import { WORKER_COMMAND } from '../../public/mesh/mesh-listing.js';
import { sha256Hex } from '../common/digests.js';
import { logFailure, printable } from '../common/log.js';
import { isMainModule } from '../common/main-module.js';
import { availableMemory } from '../workforce/local-adapter/installed-model.js';
import { runPinnedVESK, whatLocalModelLacks } from '../workforce/local-model.js';
import type { ReasoningReceipt, ReasoningRequest } from '../workforce/reasoning.js';
import { createRemoteWorkerClient, type WorkerClient } from './mesh-worker/client.js';
import { initializeWorker, loadWorkerIdentity } from './mesh-worker/identity.js';
import { workerLoop } from './mesh-worker/loop.js';

export { normalizeVerifiedSourceHashes } from './mesh-worker/citations.js';
export { createRemoteWorkerClient, initializeWorker, loadWorkerIdentity, workerLoop };

const LEAST_RAM_MB = 512;
const TARGET = '<identity-dir> <node-id> <https://gateway>';

const usage = (forms: string): Error => new Error(`Usage: ${WORKER_COMMAND} ${forms}`);
const freeRam = (): number => Math.round(availableMemory() / 2 ** 20);

async function serve(client: WorkerClient): Promise<void> {
  const said = new Set<string>();
  async function modelReady(): Promise<boolean> {
    const lack =
      (await whatLocalModelLacks()) ??
      (freeRam() < LEAST_RAM_MB ? `${LEAST_RAM_MB} MB of free memory` : null);
    if (lack && !said.has(lack)) {
      said.add(lack);
      console.error(`This worker takes no job until it has ${lack}`);
    }
    return lack === null;
  }
  const stop = new AbortController();
  for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => stop.abort());
  await workerLoop({ client, freeRam, modelReady, signal: stop.signal });
}

/**
 * A birthday card needs no lesson, and some questions find none. The node takes no answer without a source, and
 * its worker would get no other job. So such an answer rests on all that came with its task.
 */
async function reason(request: ReasoningRequest): Promise<ReasoningReceipt> {
  const receipt = await runPinnedVESK(request);
  if (!Array.isArray(receipt.sourceHashes) || receipt.sourceHashes.length > 0) return receipt;
  const { evidence, roleStandards } = request;
  const lessons = evidence.map(({ id, content }) => ({ id, sha256: sha256Hex(content) }));
  const standards = roleStandards.map(({ id, sha256 }) => ({ id, sha256 }));
  return { ...receipt, sourceHashes: [...lessons, ...standards] };
}

/**
 * Arguments are taken by position, because one challenge in 64 begins with a hyphen and would look
 * like an option.
 */
async function main([action, folder, nodeId, url, challenge]: readonly string[]): Promise<void> {
  if (action === 'init') {
    console.log(JSON.stringify(await initializeWorker(folder ?? '.'), null, 2));
    return;
  }
  if (action !== 'activate' && action !== 'serve') {
    throw usage(`init <identity-dir> | activate ${TARGET} <challenge> | serve ${TARGET}`);
  }
  if (!folder || !url || !isUuidInAnyCase(nodeId)) throw usage(`activate|serve ${TARGET}`);
  const client = createRemoteWorkerClient({
    url,
    nodeId,
    identity: await loadWorkerIdentity(folder),
    reason,
  });
  if (action === 'serve') await serve(client);
  else console.log(printable(JSON.stringify(await client.activate(challenge))));
}

if (isMainModule(import.meta.url)) {
  try {
    await main(process.argv.slice(2));
  } catch (error) {
    logFailure(messageOf(error));
    process.exitCode = 1;
  }
}
