// An owner's standing approval lets the manager enrol employees and start work in that owner's name.
// It is kept in fields of the manager's record, which any editor can push, so it counts only as the
// node or that owner wrote it.

import { historyOf, type MaterializedRecord } from '../../../public/log/core.js';
import { memberByUserId } from '../../accounts/auth-service/database.js';
import { findManager, isManager, isRevoked } from '../../workforce/employees.js';
import type { LoadedOrganization } from '../../workspace/organization-loader.js';

const FIELDS = [
  'workflowAutonomyEnabled',
  'workflowAutonomyAllowReasonEnrollment',
  'workflowAutonomyOwnerId',
  'workflowAutonomyUpdatedAt',
];

export interface StandingApproval {
  readonly ownerId: string;
  readonly allowsEnrollment: boolean;
  /** When it was given. */
  readonly since: string | undefined;
}

function isWrittenFor(organization: LoadedOrganization, managerId: string, ownerId: string) {
  const history = historyOf(organization.ops)('ai-employee', managerId);
  const deletion = history.findLastIndex(({ deleted }) => deleted);
  return FIELDS.every((field) => {
    const place = history.findLastIndex(({ patch }) => patch && Object.hasOwn(patch, field));
    const operation = history[place];
    if (!operation) return true;
    // The envelope's own stamp: among the verified writers, a former member looks like the node.
    const stamp = organization.writerStampsByOpId.get(operation.opId);
    // A patch brings a deleted record back with all its values, and must not bring this back too.
    return place > deletion && (!stamp || stamp.userId === ownerId);
  });
}

/** The approval that holds for a manager, by default the organization's own; null when none does. */
export function standingApproval(
  organization: LoadedOrganization,
  manager: MaterializedRecord | null = findManager(organization),
): StandingApproval | null {
  if (!manager || !isManager(manager) || isRevoked(manager)) return null;
  const { values } = manager;
  const { workflowAutonomyOwnerId: ownerId, workflowAutonomyUpdatedAt: since } = values;
  if (values.workflowAutonomyEnabled !== true || typeof ownerId !== 'string') return null;
  if (memberByUserId(organization.org.members, ownerId)?.role !== 'owner') return null;
  if (!isWrittenFor(organization, manager.id, ownerId)) return null;
  return {
    ownerId,
    allowsEnrollment: values.workflowAutonomyAllowReasonEnrollment === true,
    since: typeof since === 'string' ? since : undefined,
  };
}
