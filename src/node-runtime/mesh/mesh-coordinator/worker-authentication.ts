import type { IncomingMessage } from 'node:http';
import { amend } from '../../common/journal-file.js';
import { refusal } from '../../common/refusal.js';
import { CLOCK_TOLERANCE_MS, verifyWorkerRequest } from '../mesh-crypto.js';
import type { Collaborators } from './collaborators.js';
import type { MeshNode, RegistryDraft } from './registry.js';

/**
 * Nonces are kept for longer than a request's time stays acceptable, so a replayed request is
 * always recognized.
 */
const NONCE_KEPT_MS = 2 * CLOCK_TOLERANCE_MS;
const MOST_NONCES = 5000;

export interface WorkerCall {
  readonly req: Pick<IncomingMessage, 'headers' | 'method' | 'url'>;
  readonly nodeId: string;
  readonly input: unknown;
}

/** Finds the worker, checks its signature and spends the request's nonce. */
function authenticateWorker(
  nodes: MeshNode[],
  { req, nodeId, input }: WorkerCall,
  status: MeshNode['status'],
  now: number,
): MeshNode {
  const node = nodes.find(({ id }) => id === nodeId);
  if (node?.status !== status || node.expiresAt <= now) {
    throw refusal(403, 'Worker identity or enrollment revoked');
  }
  const { headers, method, url = '' } = req;
  let spent: MeshNode['nonces'][number];
  try {
    spent = verifyWorkerRequest({
      headers,
      method,
      path: url.split('?')[0] ?? '',
      body: input,
      node,
      now,
    });
  } catch {
    throw refusal(401, 'Signed worker request denied');
  }
  if (node.nonces.some(({ nonce }) => nonce === spent.nonce)) {
    throw refusal(409, 'Worker signature replay rejected');
  }
  const recent = node.nonces.filter(({ timestamp }) => timestamp > now - NONCE_KEPT_MS);
  if (recent.length >= MOST_NONCES) throw refusal(429, 'Worker nonce rate limit reached');
  return amend(nodes, node, { nonces: [...recent, spent] });
}

/**
 * Runs a worker's operation in one change of the registry. A failure of the operation is held back
 * until that change is on disk: its nonce, and a job that it interrupted, must outlast a refusal.
 */
export async function asWorker<Answer>(
  { registry, clock }: Collaborators,
  call: WorkerCall,
  status: MeshNode['status'],
  operation: (node: MeshNode, draft: RegistryDraft) => Answer | Promise<Answer>,
): Promise<Answer> {
  const outcome = await registry.change(async (draft) => {
    const node = authenticateWorker(draft.nodes, call, status, clock());
    try {
      return { answer: await operation(node, draft) };
    } catch (error) {
      return { error };
    }
  });
  if ('error' in outcome) throw outcome.error;
  return outcome.answer;
}
