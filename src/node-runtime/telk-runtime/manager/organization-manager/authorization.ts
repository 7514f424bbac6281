// Which prepared assignments may run now. Under the owner's standing approval a directory employee is
// enrolled for reasoning, and for nothing else.

import { isUuidInAnyCase } from '../../../../public/common/identifiers.js';
import type { MaterializedRecord } from '../../../../public/log/core.js';
import { vouchedText } from '../../../../public/workforce/vouched.js';
import { succeeds } from '../../../common/refusal.js';
import { activeEmployee } from '../../../workforce/employees.js';
import { isActiveGrant, type Scope } from '../../../workforce/node-authority.js';
import type { Asker } from '../../../workforce/unattended-work.js';
import { employeeSourceReadiness } from '../../../workforce/vesk-org-worker/readiness.js';
import { type LoadedOrganization, liveRecord } from '../../../workspace/organization-loader.js';
import { standingApproval } from '../../work-basis/standing-approval.js';
import type { PreparedAssignment } from './assignments.js';
import { barredEmployees, lastGrantsIn } from './barred-employees.js';
import { AWAITING_ENROLLMENT, employeeChange, specialistProfile } from './employee-records.js';
import { type ManagerServices, managerRefusal, mutate } from './services.js';

/** Whether the asker's standing approval lets the node permit this employee to reason. */
function isCovered(
  organization: LoadedOrganization,
  { requester }: Asker,
  employeeId: string,
): boolean {
  const approval = standingApproval(organization);
  if (approval?.ownerId !== requester.userId || !approval.allowsEnrollment) return false;
  const employee = activeEmployee(organization, employeeId);
  // An editor could turn any employee into one of the directory's.
  const templateId = employee && vouchedText(organization.standing, employee, 'templateId');
  return specialistProfile(templateId) !== undefined;
}

/**
 * Looks at the employee and enrols them inside the organization's lock. An admin could otherwise move them
 * into a barred role in between, and the permission would count as one for that role.
 */
const enrollForReasoning = (services: ManagerServices, asker: Asker, employeeId: string) =>
  mutate(services, asker.organizationId, async (organization) => {
    const { authority, now } = services;
    const { node, grants } = await authority.list(asker);
    // An enrolment replaces the employee's grant, and would take away what the owner gave.
    const holdsGrant = grants.some(
      (grant) =>
        grant.employeeId === employeeId && grant.nodeId === node.id && isActiveGrant(grant, now()),
    );
    const mayEnroll =
      !holdsGrant &&
      isCovered(organization, asker, employeeId) &&
      !barredEmployees(organization, lastGrantsIn(grants)).has(employeeId);
    const answer =
      mayEnroll &&
      (await succeeds(authority.enroll({ ...asker, employeeId, scopes: ['ai.reason'] })));
    return { changes: [], answer };
  });

const activate = (services: ManagerServices, asker: Asker, employee: MaterializedRecord) =>
  mutate(services, asker.organizationId, (organization) => {
    const current = activeEmployee(organization, employee.id)?.values;
    if (!current || current.templateId !== employee.values.templateId) {
      throw managerRefusal(409, 'Staffing changed while authorizing internal employee');
    }
    const activation = employeeChange(employee.id, {
      executionState: 'manager-internal-active',
      managerActivationOwnerId: asker.requester.userId,
      managerInternalReasoningOnly: true,
      externalToolsEnabled: false,
      independentlyQualified: false,
    });
    const isWaiting = current.executionState === AWAITING_ENROLLMENT;
    return { changes: isWaiting ? [activation] : [], answer: undefined };
  });

export async function authorizeAssignments(
  services: ManagerServices,
  asker: Asker,
  assignments: readonly PreparedAssignment[],
): Promise<{ readonly authorized: readonly PreparedAssignment[]; readonly enrollments: number }> {
  const organization = await services.loadOrganization(asker.organizationId);
  const authorized: PreparedAssignment[] = [];
  let enrollments = 0;

  for (const assignment of assignments) {
    const { id, employeeId } = assignment;
    const holds = (scope: Scope) =>
      succeeds(services.authority.requireGrant({ ...asker, employeeId, scope }));
    const employee = isUuidInAnyCase(employeeId) && activeEmployee(organization, employeeId);
    if (!employee || !employeeSourceReadiness(organization, employee).ready) continue;
    const drafts = liveRecord(organization, 'ai-assignment', id)?.values.veskInternalDocumentDraft;
    if (drafts === true && !(await holds('document.draft'))) continue;

    if (!(await holds('ai.reason'))) {
      if (!(await enrollForReasoning(services, asker, employeeId))) continue;
      enrollments += 1;
    }
    if (employee.values.executionState === AWAITING_ENROLLMENT) {
      // An employee who already had a grant is activated too: the node may have been killed between
      // its enrolment and its activation.
      if (!isCovered(organization, asker, employeeId)) continue;
      await activate(services, asker, employee);
    }
    authorized.push(assignment);
  }
  return { authorized, enrollments };
}
