// Whether an idle worker stays cheap for the node when the registry is full of finished jobs.
import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { sha256Hex } from '../../node-runtime/common/digests.js';
import { replaceFile } from '../../node-runtime/common/files.js';
import { openRegistry, registryPath } from '../../node-runtime/mesh/mesh-coordinator/registry.js';
import { createWoventMesh } from '../../node-runtime/mesh/mesh-coordinator.js';
import { signWorkerRequest, workerIdentity } from '../../node-runtime/mesh/mesh-crypto.js';
import { compareTimes, type Row } from './row.js';

const JOBS = 5000;

const unused = (): never => {
  throw new Error('A heartbeat needs neither accounts nor rooms');
};

export async function* meshRows(root: string): AsyncGenerator<Row> {
  const { signingPrivateKey: privateKey, signingPublicKey, encryptionPublicKey } = workerIdentity();
  const nodeId = randomUUID();
  const at = new Date().toISOString();
  const whose = {
    organizationId: randomUUID(),
    employeeId: randomUUID(),
    createdAt: at,
    expiresAt: Date.now() + 3_600_000,
  };
  await openRegistry(root).change(({ nodes, jobs }) => {
    nodes.push({
      ...whose,
      id: nodeId,
      label: 'Worker',
      capabilities: ['ai.reason'],
      fingerprint: sha256Hex(''),
      signingPublicKey,
      encryptionPublicKey,
      invitedBy: randomUUID(),
      status: 'active',
      challenge: null,
      inviteExpiresAt: 0,
      nonces: [],
    });
    for (let count = 0; count < JOBS; count += 1) {
      const id = randomUUID();
      jobs.push({
        ...whose,
        id,
        assignmentId: randomUUID(),
        nodeId,
        requestedBy: randomUUID(),
        dueAt: at,
        status: 'review-required',
        sealed: null,
        sourceSnapshotSha256: sha256Hex(id),
        receiptId: id,
        completedAt: at,
      });
    }
  });
  const mesh = createWoventMesh({
    root,
    load: unused,
    authorize: unused,
    resolvePrincipal: unused,
    appendReceipt: unused,
    features: {},
    guardAnswer: unused,
  });
  const input = { availableRamMb: 4096, modelReady: true };
  const url = `/api/ai/mesh/workers/${nodeId}/heartbeat`;
  yield {
    title: 'a heartbeat among 5,000 finished jobs / parsing once and writing twice',
    ratio: await compareTimes(
      {
        prepare: () => signWorkerRequest({ privateKey, nodeId, path: url, body: input }),
        run: (headers) => mesh.heartbeat({ req: { headers, method: 'POST', url }, nodeId, input }),
      },
      {
        async run() {
          const registry: unknown = JSON.parse(await readFile(registryPath(root), 'utf8'));
          await replaceFile(join(root, 'copy.json'), JSON.stringify(registry));
          await replaceFile(join(root, 'copy.json'), JSON.stringify(registry));
        },
      },
    ),
    limit: 0.5,
  };
}
