// Checks of what must hold at the moment of acting. They use an organization that is already loaded
// and take no lock, so they also work inside the organization's lock.

import { isUuidInAnyCase } from '../../../../public/common/identifiers.js';
import type { MaterializedRecord } from '../../../../public/log/core.js';
import type { Refuse } from '../../../common/refusal.js';
import { isAdministrator } from '../../../workforce/administrator.js';
import { activeEmployee, assignmentOf } from '../../../workforce/employees.js';
import type { LoadedOrganization } from '../../../workspace/organization-loader.js';
import {
  PIN_FIELDS,
  pinnedContextOf,
  type SourceType,
  type VerifiedWorkContext,
  type WorkSource,
  workContextOf,
} from '../../work-basis/organization-work-context.js';
import { standingApproval } from '../../work-basis/standing-approval.js';
import { NOT_BEGUN } from '../skill-result.js';
import type { SkillOrder, TaskRequest } from './skill.js';

/** An owner or admin may look at work. The ids go into paths, so they must be UUIDs. */
export const mayReview = ({ organizationId, graphTaskId, requester }: TaskRequest): boolean =>
  isUuidInAnyCase(organizationId) &&
  isUuidInAnyCase(graphTaskId) &&
  isAdministrator(requester, organizationId);

/** Only the owner may order work that writes something in the organization's name. */
export const mayOrder = (request: TaskRequest): boolean =>
  mayReview(request) && request.requester.organizationRole === 'owner';

export const hasRole = (employee: MaterializedRecord | null, roles: readonly string[]): boolean =>
  roles.some((role) => role === employee?.values.templateId);

/** A step whose assignment the manager has pinned to one state of a shared record. */
export interface PinnedOrder extends SkillOrder {
  readonly sourceContext: VerifiedWorkContext;
}

export const mayOrderPinned = (order: PinnedOrder, sourceType: SourceType): boolean =>
  mayOrder(order) &&
  [order.employeeId, order.assignmentId].every(isUuidInAnyCase) &&
  order.sourceContext.sourceType === sourceType;

/** Refuses unless the employee, the owner's standing approval, the pin and the source all hold. */
export function requirePinnedWork(
  organization: LoadedOrganization,
  { employeeId, assignmentId, requester, sourceContext }: PinnedOrder,
  work: {
    readonly roles: readonly string[];
    readonly refuse: Refuse;
    readonly notAllowed: string;
    readonly sourceChanged: string;
  },
): void {
  const assignment = assignmentOf(organization, employeeId, assignmentId);
  const pin = assignment?.values ?? {};
  if (
    !hasRole(activeEmployee(organization, employeeId), work.roles) ||
    standingApproval(organization)?.ownerId !== requester.userId ||
    !organization.standing('ai-assignment', assignmentId).isWritten(PIN_FIELDS) ||
    pin.scopeOrganizationId !== organization.orgId ||
    pin.managerSourceType !== sourceContext.sourceType ||
    pin.managerSourceId !== sourceContext.sourceId ||
    pin.veskPinnedWorkContextSha256 !== sourceContext.sourceSha256 ||
    pin.veskPinnedContextWriter !== sourceContext.writerUserId
  ) {
    throw work.refuse(403, work.notAllowed);
  }
  if (pinnedContextOf(organization, { values: pin })?.excerpt !== sourceContext.excerpt) {
    // A skill has stored nothing yet when this fails, or it takes that back, so its work counts as
    // not begun.
    throw work.refuse(409, work.sourceChanged, NOT_BEGUN);
  }
}

/** The context of finished work's source while that is still the same; else null. */
export function currentSource(
  organization: LoadedOrganization,
  source: WorkSource,
  sourceSha256: unknown,
): VerifiedWorkContext | null {
  const context = workContextOf(organization, source);
  return context?.sourceSha256 === sourceSha256 ? context : null;
}
