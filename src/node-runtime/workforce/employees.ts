// What the services of the workforce ask about employees and their assignments.

import { itemsByType, type MaterializedRecord } from '../../public/log/core.js';
import { type LoadedOrganization, liveRecord } from '../workspace/organization-loader.js';

export const MANAGER_ROLE = 'universal-ai-manager';

type Log = Pick<LoadedOrganization, 'ops'>;

export const isRevoked = ({ values }: MaterializedRecord): boolean =>
  values.executionState === 'revoked';

export const isManager = ({ values }: MaterializedRecord): boolean =>
  values.managementRole === MANAGER_ROLE;

/** An employee who is neither deleted nor revoked, or null. */
export function activeEmployee(organization: Log, id: unknown): MaterializedRecord | null {
  const employee = liveRecord(organization, 'ai-employee', id);
  return employee && !isRevoked(employee) ? employee : null;
}

/** A live assignment that names this employee, or null. */
export function assignmentOf(
  organization: Log,
  employeeId: string,
  assignmentId: unknown,
): MaterializedRecord | null {
  const assignment = liveRecord(organization, 'ai-assignment', assignmentId);
  return assignment?.values.employeeId === employeeId ? assignment : null;
}

/** The organization's manager; of several that are not revoked, the last changed. */
export const findManager = ({ ops }: Log): MaterializedRecord | null =>
  itemsByType(ops, 'ai-employee').find((each) => isManager(each) && !isRevoked(each)) ?? null;
