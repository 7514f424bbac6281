// What the four skills of a mission step have in common: who orders them, their job and their result.

import {
  type JobMode,
  type NodeAuthority,
  type NodeGrant,
  type OpenJob,
  type Scope,
  type SignedNodeReceipt,
  withSignedJob,
} from '../../../workforce/node-authority.js';
import { type PortableTask, portableSha256 } from '../../../workforce/telk-portable-contract.js';
import type { Asker } from '../../../workforce/unattended-work.js';
import type { StepResult } from '../skill-result.js';

/** Somebody who asks about the work of one mission step, as the accounts have them now. */
export interface TaskRequest extends Asker {
  readonly graphTaskId: string;
  readonly authority: NodeAuthority;
}

/** A mission step as the graph runner has checked it. */
export interface SkillOrder extends TaskRequest {
  readonly employeeId: string;
  readonly assignmentId: string;
  readonly portableTask: PortableTask;
}

/** Demands each scope of an employee in turn; completes with the grant of the first. */
export async function requireGrants(
  { authority, organizationId, requester }: Omit<TaskRequest, 'graphTaskId'>,
  employeeId: string,
  first: Scope,
  ...others: readonly Scope[]
): Promise<NodeGrant> {
  const ask = (scope: Scope) =>
    authority.requireGrant({ organizationId, employeeId, scope, requester });
  const grant = await ask(first);
  for (const scope of others) await ask(scope);
  return grant;
}

/** The step's own job, which its portable task identifies. */
export function withSkillJob<Answer>(
  { authority, organizationId, employeeId, requester, portableTask }: SkillOrder,
  job: { readonly grant: NodeGrant; readonly mode: JobMode },
  work: (job: OpenJob) => Promise<Answer>,
): Promise<Answer> {
  const task = portableSha256(portableTask);
  return withSignedJob(authority, { organizationId, employeeId, requester, task, ...job }, work);
}

/** Signs work that changes nothing and so needs no more than the right to reason. */
export async function signReasoning(order: SkillOrder, result: object): Promise<SignedNodeReceipt> {
  const grant = await requireGrants(order, order.employeeId, 'ai.reason');
  return withSkillJob(order, { grant, mode: 'reason' }, (job) => job.sign(result));
}

/** What every skill answers. Each adds one receipt field of its own. */
export function skillResult(
  { organizationId, employeeId, assignmentId, portableTask }: SkillOrder,
  work: Pick<StepResult, 'employeeName' | 'response' | 'model' | 'nodeSignedReceipt'> & {
    readonly source: { readonly sourceId: string; readonly sourceSha256: string };
  },
) {
  const { employeeName, response, model, nodeSignedReceipt, source } = work;
  return {
    organizationId,
    employeeId,
    assignmentId,
    employeeName,
    jobId: nodeSignedReceipt.receipt.taskId,
    response,
    model,
    citationStatus: 'verified_trusted_source_bytes',
    sourceHashes: [{ id: source.sourceId, sha256: source.sourceSha256 }],
    externalActionsExecuted: false,
    professionalCompetenceCertified: false,
    telkPortableDispatchSha256: portableSha256(portableTask),
    nodeSignedReceipt,
  } as const;
}
