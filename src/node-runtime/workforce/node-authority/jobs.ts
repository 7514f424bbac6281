// Every piece of AI work is a job: begun under a live grant, closed with a signed receipt.

import { randomUUID } from 'node:crypto';
import { canBeWritten, fieldsOf, textOrEmpty } from '../../../public/common/fields.js';
import { isUuidInAnyCase } from '../../../public/common/identifiers.js';
import { is } from '../../../public/common/shapes.js';
import type { WorkspacePrincipal } from '../../accounts/auth-service/principals.js';
import { sha256Hex } from '../../common/digests.js';
import { amend } from '../../common/journal-file.js';
import { refusal } from '../../common/refusal.js';
import { isoTime } from '../../common/time.js';
import { requireAdministrator } from '../administrator.js';
import type { Asking } from './grants.js';
import {
  type AuthorityState,
  grantsOf,
  isActiveGrant,
  isNodeJob,
  type NodeGrant,
  type NodeJob,
} from './journal.js';
import {
  isSignedBy,
  type JobEnd,
  RECEIPT_SCHEMA,
  resultDigest,
  type SignedNodeReceipt,
  signReceipt,
} from './receipt.js';
import { isJobMode, type JobMode, SCOPE_OF_MODE } from './scopes.js';

/** A running job of this age is over, whatever has its process id by now. */
const LEASE_MS = 15 * 60 * 1000;
/** Other work is signed even when its grant ended while it ran. */
const SIGNED_ONLY_UNDER_GRANT: ReadonlySet<JobMode> = new Set([
  'calendar-confirm',
  'sheet-peer-verify',
]);

const Signature = is.text({ max: 180 });
const ProcessId = is.integer({ min: 1 });

export interface JobOrder extends Asking {
  readonly employeeId: string;
  /** As `requireGrant` returned it. */
  readonly grant: NodeGrant;
  /** What identifies the work; only its digest is kept. */
  readonly task: string;
  readonly mode: JobMode;
}

/**
 * Finds the last sound job with an id. Jobs are only ever added at the end or amended in their places,
 * so the places are remembered, and a longer list is read only from where the last one ended.
 */
function createJobFinder(): (jobs: readonly unknown[], id: string) => NodeJob | undefined {
  const places = new Map<string, number>();
  let oldest: NodeJob | undefined;
  let end = 0;
  return (jobs, id) => {
    // It is another object when the file was read anew, and its jobs may then stand elsewhere.
    const first = jobs.find(isNodeJob);
    if (first !== oldest) {
      places.clear();
      end = 0;
    }
    oldest = first;
    for (; end < jobs.length; end += 1) {
      const job = jobs[end];
      if (isNodeJob(job)) places.set(job.id, end);
    }
    const job = jobs[places.get(id) ?? -1];
    return isNodeJob(job) ? job : undefined;
  };
}

export function createJobs(
  { journal, identity, now }: AuthorityState,
  isProcessAlive: (processId: number) => boolean,
) {
  const isoNow = (): string => isoTime(now());
  const jobWithId = createJobFinder();

  async function begin(order: JobOrder): Promise<NodeJob> {
    const { organizationId, employeeId, requester, grant, task, mode } = order;
    requireAdministrator(requester, organizationId);
    if (!isJobMode(mode)) throw refusal(403, 'Invalid worker action');
    if (
      grant?.organizationId !== organizationId ||
      grant.employeeId !== employeeId ||
      !grant.scopes.includes(SCOPE_OF_MODE[mode])
    ) {
      throw refusal(403, 'Invalid node enrollment');
    }
    return journal.change(({ grants, jobs }) => {
      const stored = grantsOf(organizationId, grants).findLast(
        ({ id, nodeId }) => id === grant.id && nodeId === grant.nodeId,
      );
      if (!stored || !isActiveGrant(stored, now())) {
        throw refusal(403, 'Enrollment expired or revoked');
      }
      const job: NodeJob = {
        id: randomUUID(),
        organizationId,
        employeeId,
        grantId: grant.id,
        requestedBy: requester.userId,
        createdAt: isoNow(),
        mode,
        taskSha256: sha256Hex(task),
        status: 'running',
        finishedAt: null,
        resultSha256: null,
        workerPid: process.pid,
        workerStartedAt: isoTime(now() - process.uptime() * 1000),
      };
      jobs.push(job);
      return job;
    });
  }

  async function finish(
    order: { readonly job: Pick<NodeJob, 'id'>; readonly requester: WorkspacePrincipal } & JobEnd,
  ): Promise<SignedNodeReceipt> {
    const { job: given, requester } = order;
    if (!isUuidInAnyCase(given?.id)) throw refusal(400, 'Invalid work audit');
    const node = await identity();
    return journal.change(({ grants, jobs }) => {
      const job = jobWithId(jobs, given.id);
      if (job?.status === 'interrupted') {
        throw refusal(
          409,
          'KELVO or AI work was interrupted by a local node restart; retry this task. No receipt was signed.',
        );
      }
      if (
        job?.status !== 'running' ||
        job.requestedBy !== requester.userId ||
        job.organizationId !== requester.organizationId
      ) {
        throw refusal(403, 'Work receipt does not match a pending authorized task');
      }
      const isItsLiveGrant = (grant: NodeGrant): boolean =>
        grant.id === job.grantId &&
        grant.employeeId === job.employeeId &&
        isActiveGrant(grant, now());
      if (
        SIGNED_ONLY_UNDER_GRANT.has(job.mode) &&
        !grantsOf(job.organizationId, grants).some(isItsLiveGrant)
      ) {
        throw refusal(403, 'Calendar confirmation grant revoked before signature');
      }
      const signed = signReceipt(node, job, order, isoNow());
      const { outcome, finishedAt, resultSha256 } = signed.receipt;
      const signedReceiptSha256 = resultDigest(signed.receipt);
      amend(jobs, job, { status: outcome, finishedAt, resultSha256, signedReceiptSha256 });
      return signed;
    });
  }

  /** `payload` holds `receipt` and `signature`, as anybody may have sent or stored them. */
  async function verifySigned(order: Asking & { readonly payload: unknown }) {
    const { organizationId, requester } = order;
    requireAdministrator(requester, organizationId);
    const payload = fieldsOf(order.payload);
    const receipt = fieldsOf(payload.receipt);
    const { signature } = payload;
    if (
      receipt.schema !== RECEIPT_SCHEMA ||
      receipt.organizationId !== organizationId ||
      !Signature(signature) ||
      !canBeWritten(receipt)
    ) {
      throw refusal(400, 'Invalid signed VESK receipt');
    }
    const node = await identity();
    if (
      receipt.nodeId !== node.nodeId ||
      receipt.nodeFingerprint !== node.fingerprint ||
      receipt.hardwareAttested !== false
    ) {
      throw refusal(403, 'Foreign or unsupported node receipt');
    }
    const text = JSON.stringify(receipt);
    if (!isSignedBy(node, text, signature)) throw refusal(403, 'Node signature does not verify');
    const job = jobWithId((await journal.read()).jobs, textOrEmpty(receipt.taskId));
    if (
      job?.organizationId !== organizationId ||
      job.employeeId !== receipt.employeeId ||
      job.grantId !== receipt.grantId ||
      job.requestedBy !== receipt.requestedBy ||
      job.signedReceiptSha256 !== sha256Hex(text) ||
      job.status !== receipt.outcome
    ) {
      throw refusal(403, 'Signed receipt lacks a matching durable audit record');
    }
    return {
      valid: true,
      softwareSigned: true,
      hardwareAttested: false,
      taskId: job.id,
      nodeFingerprint: node.fingerprint,
      outcome: job.status,
    } as const;
  }

  function hasLiveWorker({ workerPid, createdAt }: NodeJob): boolean {
    const age = now() - Date.parse(textOrEmpty(createdAt));
    // This process has only just started. In a container it has the id of the one that was killed.
    const isAnother = ProcessId(workerPid) && workerPid !== process.pid;
    return isAnother && age >= 0 && age < LEASE_MS && isProcessAlive(workerPid);
  }

  /** For start-up alone. Counts all interrupted jobs, also those of earlier starts. */
  const recoverInterrupted = (): Promise<{ readonly interruptedJobs: number }> =>
    journal.change(({ jobs }) => {
      const known = jobs.filter(isNodeJob);
      const dead = known.filter((job) => job.status === 'running' && !hasLiveWorker(job));
      for (const job of dead) {
        amend(jobs, job, {
          status: 'interrupted',
          finishedAt: isoNow(),
          interruptedReason: 'worker-not-live-or-lease-expired',
        });
      }
      const earlier = known.filter(({ status }) => status === 'interrupted');
      return { interruptedJobs: earlier.length + dead.length };
    });

  return { begin, finish, verifySigned, recoverInterrupted };
}
