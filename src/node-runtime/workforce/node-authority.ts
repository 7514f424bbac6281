// The node's software identity, its register of what each AI employee may do, and its journal of the
// work that they did. Each process has one, which every service that runs or checks AI work shares.

import { fieldsOf } from '../../public/common/fields.js';
import { isProcessAlive as probeProcess } from '../common/child-process.js';
import { type Asking, createGrants } from './node-authority/grants.js';
import { openIdentity } from './node-authority/identity.js';
import { createJobs, type JobOrder } from './node-authority/jobs.js';
import { type NodeJob, openAuthorityJournal } from './node-authority/journal.js';
import type { NodeReceipt, SignedNodeReceipt } from './node-authority/receipt.js';

export type { NodeGrantView } from './node-authority/grants.js';
export { isActiveGrant, type NodeGrant, type NodeJob } from './node-authority/journal.js';
export {
  type NodeReceipt,
  resultDigest,
  type SignedNodeReceipt,
} from './node-authority/receipt.js';
export { type JobMode, SCOPES, type Scope } from './node-authority/scopes.js';

export function createNodeAuthority(
  root: string,
  options: {
    readonly isProcessAlive?: (processId: number) => boolean;
    readonly now?: () => number;
  } = {},
) {
  const { isProcessAlive = probeProcess, now = Date.now } = options;
  const state = { journal: openAuthorityJournal(root), identity: openIdentity(root), now };
  return { identity: state.identity, ...createGrants(state), ...createJobs(state, isProcessAlive) };
}

export type NodeAuthority = ReturnType<typeof createNodeAuthority>;

/**
 * Verifies a receipt and demands that it is this job's. Completes with the receipt, which is then
 * the only trustworthy word on who asked, who worked and what came of it.
 */
export async function verifyJobReceipt(
  authority: Pick<NodeAuthority, 'verifySigned'>,
  order: Asking & {
    /** Holds `receipt` and `signature`. */
    readonly signed: unknown;
    readonly jobId: unknown;
  },
  otherJob: () => Error,
): Promise<NodeReceipt> {
  const { organizationId, requester, signed: payload, jobId } = order;
  const { taskId } = await authority.verifySigned({ organizationId, requester, payload });
  if (taskId !== jobId) throw otherJob();
  return fieldsOf(payload).receipt as NodeReceipt;
}

export interface OpenJob extends Pick<NodeJob, 'id'> {
  /** Closes the job with this result and verifies the receipt. */
  sign(result: object): Promise<SignedNodeReceipt>;
  /** Also true when `sign` has failed after the signature. */
  isSigned(): boolean;
}

/**
 * Begins a job and hands it to the work, which calls `sign` when it has its result. When the work
 * fails while nothing is signed, the job is closed as failed and the work's own error stands.
 */
export async function withSignedJob<Answer>(
  authority: Pick<NodeAuthority, 'begin' | 'finish' | 'verifySigned'>,
  order: JobOrder & {
    /** When the work fails, leaves its job open. The next start marks it as interrupted. */
    readonly leaveOpen?: boolean;
  },
  work: (job: OpenJob) => Promise<Answer>,
): Promise<Answer> {
  const { organizationId, requester, leaveOpen = false } = order;
  const job = await authority.begin(order);
  let isSigned = false;
  async function sign(result: object): Promise<SignedNodeReceipt> {
    const signed = await authority.finish({ job, requester, result });
    isSigned = true;
    await authority.verifySigned({ organizationId, requester, payload: signed });
    return signed;
  }
  try {
    return await work({ id: job.id, sign, isSigned: () => isSigned });
  } catch (error) {
    if (!isSigned && !leaveOpen) {
      await authority.finish({ job, requester, error }).catch(() => undefined);
    }
    throw error;
  }
}
