// Who would do one step of a mission, as the workspace and the grants stand at this moment.

import { isUuidInAnyCase } from '../../../public/common/identifiers.js';
import { isVESK } from '../../../public/workforce/named-employees.js';
import { refusal } from '../../common/refusal.js';
import { type LoadedOrganization, liveRecord } from '../../workspace/organization-loader.js';
import { requireAdministrator } from '../administrator.js';
import { activeEmployee, isWorkDescription, presentEmployees } from '../employees.js';
import { wordsDigest } from '../ordered-words.js';
import type { Asker, UnattendedServices } from '../unattended-work.js';

export interface StepOrder {
  readonly assignmentId?: unknown;
  readonly reviewerAssignmentId?: unknown;
  /** The digests of the two assignments' words, as whoever orders the step has read them. */
  readonly wordsSha256?: unknown;
  readonly reviewerWordsSha256?: unknown;
}

/** Null unless the assignment describes real work and names an employee who is still there. */
function assigneeOf(organization: LoadedOrganization, assignmentId: string) {
  const assignment = liveRecord(organization, 'ai-assignment', assignmentId);
  const employee = activeEmployee(organization, assignment?.values.employeeId);
  const description = assignment?.values.description;
  if (!assignment || !employee || !isWorkDescription(description)) return null;
  const wordsSha256 = wordsDigest(assignment);
  return { employeeId: employee.id, assignmentId, description, wordsSha256 };
}

/** An employee with the assignment that names it. */
export type Assignee = NonNullable<ReturnType<typeof assigneeOf>>;

export async function inspectStep(
  { loadOrganization, authority }: UnattendedServices,
  { organizationId, requester }: Asker,
  step: StepOrder,
) {
  requireAdministrator(requester, organizationId);
  const { assignmentId } = step;
  const reviewId = step.reviewerAssignmentId || null;
  if (
    !isUuidInAnyCase(organizationId) ||
    !isUuidInAnyCase(assignmentId) ||
    !(reviewId === null || isUuidInAnyCase(reviewId))
  ) {
    throw refusal(400, 'Invalid organization mission');
  }

  const organization = await loadOrganization(organizationId);
  const [manager] = presentEmployees(organization, isVESK);
  if (!manager) throw refusal(403, 'Organization VESK assistant and manager must be enrolled');

  const worker = assigneeOf(organization, assignmentId);
  if (!worker || worker.employeeId === manager.id) {
    throw refusal(403, 'A real specialist assignment is required');
  }
  const scopedTo = liveRecord(organization, 'ai-assignment', assignmentId)?.values
    .scopeOrganizationId;
  if (scopedTo && scopedTo !== organizationId) {
    throw refusal(403, 'Cross-organization assignment rejected');
  }

  const reviewer = reviewId === null ? null : assigneeOf(organization, reviewId);
  const isIndependent = reviewer && ![worker.employeeId, manager.id].includes(reviewer.employeeId);
  if (reviewId !== null && !isIndependent) {
    throw refusal(403, 'Independent specialist review requires a different assigned employee');
  }

  for (const { employeeId } of reviewer ? [worker, reviewer] : [worker]) {
    await authority.requireGrant({ organizationId, employeeId, scope: 'ai.reason', requester });
  }
  return { managerId: manager.id, worker, reviewer };
}
