// Proof that work was signed. Any editor can write a worklog, so one only says where to look: who
// asked, who worked and what came of it is taken from the verified receipt alone.

import { type Fields, fieldsOf } from '../../../../public/common/fields.js';
import { itemsByType } from '../../../../public/log/core.js';
import { isGenuineWork } from '../../../../public/workforce/vouched.js';
import {
  type NodeReceipt,
  resultDigest,
  verifyJobReceipt,
} from '../../../workforce/node-authority.js';
import type { LoadedOrganization } from '../../../workspace/organization-loader.js';
import type { TaskRequest } from './skill.js';

const listed = new WeakMap<LoadedOrganization, readonly Fields[]>();

/**
 * The values of an organization's worklogs, newest first. They are remembered, since a status asks
 * for them once for every review.
 */
export function worklogsOf(organization: LoadedOrganization): readonly Fields[] {
  const worklogs =
    listed.get(organization) ??
    itemsByType(organization.ops, 'ai-worklog')
      // A step's worklog counts only while it is the only one, so one that an editor has made up
      // would hide the genuine one.
      .filter((worklog) => isGenuineWork(organization.standing, worklog))
      .map(({ values }) => values)
      .filter(({ organizationId }) => organizationId === organization.orgId);
  listed.set(organization, worklogs);
  return worklogs;
}

/** The worklogs that claim to be the work of one mission step. */
export function worklogsOfStep(organization: LoadedOrganization, graphTaskId: string) {
  const phase = `graph-${graphTaskId}`;
  return worklogsOf(organization).filter(({ autonomousPhase }) => autonomousPhase === phase);
}

/** The only entry of a list, or nothing when there are several. */
export const sole = <Entry>(list: readonly Entry[]): Entry | undefined =>
  list.length === 1 ? list[0] : undefined;

/** The receipt that a worklog claims to have. Nothing in it counts until it has been verified. */
export const claimedReceipt = (worklog: Fields | undefined): Fields =>
  fieldsOf(worklog?.nodeReceipt);

export interface Proof {
  /** The result that must have been signed, built again from what is stored. */
  readonly result?: { readonly value: object; readonly differs: () => Error };
  readonly otherJob: () => Error;
}

export async function proveReceipt(
  { authority, organizationId, requester }: Omit<TaskRequest, 'graphTaskId'>,
  signed: unknown,
  { result, otherJob }: Proof,
  jobId: unknown,
): Promise<NodeReceipt> {
  if (result && fieldsOf(fieldsOf(signed).receipt).resultSha256 !== resultDigest(result.value)) {
    throw result.differs();
  }
  return verifyJobReceipt(authority, { organizationId, requester, signed, jobId }, otherJob);
}

export function proveWorklog(
  request: Omit<TaskRequest, 'graphTaskId'>,
  { nodeReceipt: receipt, nodeReceiptSignature: signature, nodeTaskId }: Fields,
  proof: Proof,
): Promise<NodeReceipt> {
  return proveReceipt(request, { receipt, signature }, proof, nodeTaskId);
}
