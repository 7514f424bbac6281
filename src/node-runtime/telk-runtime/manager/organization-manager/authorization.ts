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

async function enrollForReasoning(
  { authority, now }: ManagerServices,
  asker: Asker,
  organization: LoadedOrganization,
  employeeId: string,
): Promise<boolean> {
  const { node, grants } = await authority.list(asker);
  if (barredEmployees(organization, lastGrantsIn(grants)).has(employeeId)) return false;
  // An enrolment replaces the employee's grant, and would take away what the owner gave.
  const holdsGrant = grants.some(
    (grant) =>
      grant.employeeId === employeeId && grant.nodeId === node.id && isActiveGrant(grant, now()),
  );
  if (holdsGrant) return false;
  return succeeds(authority.enroll({ ...asker, employeeId, scopes: ['ai.reason'] }));
}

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
  const approval = standingApproval(organization);
  const isApproved = approval?.ownerId === asker.requester.userId && approval.allowsEnrollment;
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

    // An editor could turn any employee into one of the directory's.
    const templateId = vouchedText(organization.standing, employee, 'templateId');
    const isCovered = isApproved && specialistProfile(templateId) !== undefined;
    if (!(await holds('ai.reason'))) {
      if (!isCovered) continue;
      if (!(await enrollForReasoning(services, asker, organization, employeeId))) continue;
      enrollments += 1;
    }
    if (employee.values.executionState === AWAITING_ENROLLMENT) {
      // An employee who already had a grant is activated too: the node may have been killed between
      // its enrolment and its activation.
      if (!isCovered) continue;
      await activate(services, asker, employee);
    }
    authorized.push(assignment);
  }
  return { authorized, enrollments };
}
