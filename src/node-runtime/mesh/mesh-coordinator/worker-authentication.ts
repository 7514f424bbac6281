import type { IncomingMessage } from 'node:http';
import { amend } from '../../common/journal-file.js';
import { refusal } from '../../common/refusal.js';
import { BODY_HEADER, CLOCK_TOLERANCE_MS, verifyWorkerRequest } from '../mesh-crypto.js';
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

const pathOf = ({ url = '' }: WorkerCall['req']): string => url.split('?')[0] ?? '';

/**
 * Who has enrolled the worker that sends a request, before its body is read; null when the signature doesn't prove
 * it. The request takes its turn among theirs, and not among those of strangers, who may send hundreds.
 */
export async function ownerOfWorker(
  { registry, clock }: Pick<Collaborators, 'registry' | 'clock'>,
  { req, nodeId }: Omit<WorkerCall, 'input'>,
): Promise<{ readonly userId: string } | null> {
  const { headers, method } = req;
  const { [BODY_HEADER]: bodyHash } = headers;
  const now = clock();
  const node = (await registry.read()).nodes.find(({ id }) => id === nodeId);
  if (!node || node.status === 'revoked' || node.expiresAt <= now) return null;
  if (typeof bodyHash !== 'string') return null;
  try {
    const path = pathOf(req);
    const { nonce } = verifyWorkerRequest({ headers, method, path, bodyHash, node, now });
    const isRepeated = node.nonces.some((spent) => spent.nonce === nonce);
    return isRepeated ? null : { userId: node.invitedBy };
  } catch {
    return null;
  }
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
  const { headers, method } = req;
  let spent: MeshNode['nonces'][number];
  try {
    spent = verifyWorkerRequest({
      headers,
      method,
      path: pathOf(req),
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
  const isRecent = ({ timestamp }: typeof spent) => timestamp > now - NONCE_KEPT_MS;
  // All workers share one file, which each of their requests writes.
  for (const other of nodes) {
    const isIdle = other !== node && other.nonces.length > 0 && !other.nonces.some(isRecent);
    if (isIdle) amend(nodes, other, { nonces: [] });
  }
  const recent = node.nonces.filter(isRecent);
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
