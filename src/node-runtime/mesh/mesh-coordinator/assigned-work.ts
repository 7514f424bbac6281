// A job's request as the workspace would make it now. Dispatch, claim and completion all ask this, and
// a job goes on only while the digest stays the one that was authorized.

import { textOf } from '../../../public/common/text.js';
import type { ManagerPrincipal } from '../../accounts/auth-service/principals.js';
import { importOnce } from '../../common/load-once.js';
import { activeEmployee, assignmentOf } from '../../workforce/employees.js';
import { hashCanonical } from '../mesh-crypto.js';
import type { Collaborators } from './collaborators.js';
import type { MeshJob } from './registry.js';

/**
 * This module also loads the large role catalogs, which the recovery at start-up and an idle worker don't
 * need.
 */
const requests = importOnce(() => import('../../workforce/vesk-org-worker/request.js'));

/** Null when the employee or the assignment is gone, or they no longer belong together. */
export async function findAssignedWork(
  { load, features }: Collaborators,
  {
    organizationId,
    employeeId,
    assignmentId,
  }: Pick<MeshJob, 'organizationId' | 'employeeId' | 'assignmentId'>,
) {
  const { fitRequest, prepareRequest } = await requests();
  const organization = await load(organizationId);
  const employee = activeEmployee(organization, employeeId);
  const assignment = assignmentOf(organization, employeeId, assignmentId);
  if (!employee || !assignment) return null;
  const text = textOf(assignment.values.description);
  return {
    text,
    state: textOf(assignment.values.state) || 'awaiting-executor',
    /** Fails with the refusals of `prepareRequest`. */
    prepare(requester: ManagerPrincipal) {
      const task = { text, assignmentId, requester };
      const request = fitRequest(prepareRequest(organization, employee, task, features));
      return { request, digest: hashCanonical(request) };
    },
  };
}
