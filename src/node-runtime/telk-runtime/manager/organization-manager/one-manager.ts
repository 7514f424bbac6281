// An organization has one manager, and VESK's voice window serves no other. Two people may still have made
// one each, such as on devices that hadn't heard of each other.

import { itemsByType, type MaterializedRecord, recordsOf } from '../../../../public/log/core.js';
import {
  isVESK,
  MANAGER_ROLE,
  MANAGER_TEMPLATE,
} from '../../../../public/workforce/named-employees.js';
import { isApprovedSource, isRightful } from '../../../../public/workforce/vouched.js';
import { isManager, isRevoked, presentEmployees } from '../../../workforce/employees.js';
import type { Asker } from '../../../workforce/unattended-work.js';
import type { LoadedOrganization } from '../../../workspace/organization-loader.js';
import type { RoomChange } from '../../../workspace/room-writer.js';
import { approvedRecords } from '../../work-basis/standing-approval.js';
import { CUSTOM_TEMPLATE, employeeChange } from './employee-records.js';
import type { ManagerServices } from './services.js';

/** One write to a room is limited. The owner's next visit deals with any that are left. */
const MOST_AT_ONCE = 10;

/**
 * Whether somebody in charge has made an employee the manager, and only an editor has taken the role away.
 * Another manager in its place would know nothing of what it was taught.
 */
function hasLostRole({ standing }: LoadedOrganization, employee: MaterializedRecord): boolean {
  const { isGiven, isWritten } = standing('ai-employee', employee.id);
  return (
    !isManager(employee) &&
    isWritten(['managementRole']) === false &&
    isGiven('managementRole', MANAGER_ROLE) === true
  );
}

/**
 * Whether only an editor has revoked the manager. It stays revoked until somebody in charge saves it, as the
 * page tells them to. A new manager in its place would know nothing, and keep them from doing so.
 */
function isRevokedByEditor({ standing }: LoadedOrganization, each: MaterializedRecord): boolean {
  const { isUnvouched } = standing('ai-employee', each.id);
  return (
    isManager(each) &&
    isRevoked(each) &&
    isUnvouched('executionState') === true &&
    isUnvouched('managementRole') === false
  );
}

/**
 * The manager that only an editor has deleted, if there is one. A new one would know nothing of what it was
 * taught.
 */
function deletedByEditor({ ops, standing }: LoadedOrganization): MaterializedRecord | undefined {
  const find = recordsOf(ops);
  const deletions = ops.filter(
    ({ entityType, deleted }) => entityType === 'ai-employee' && deleted,
  );
  return [...new Set(deletions.map(({ entityId }) => entityId))]
    .flatMap((id) => find('ai-employee', id) ?? [])
    .findLast(
      ({ id, deleted }) =>
        deleted && standing('ai-employee', id).isLeftAs('managementRole', MANAGER_ROLE),
    );
}

/**
 * The manager to keep: the one by which an owner has switched monitoring on, or who has a permission, or
 * who was taught. Of equals it is the last changed. Where an editor has deleted the only one, it is that
 * deleted record.
 */
export async function managerToKeep(
  { authority }: ManagerServices,
  asker: Asker,
  organization: LoadedOrganization,
): Promise<MaterializedRecord | null> {
  const counts = (employee: MaterializedRecord): boolean =>
    isManager(employee) || hasLostRole(organization, employee);
  const managers = presentEmployees(organization, counts);
  if (!managers.some((each) => isRightful(organization.standing, each, counts))) {
    const employees = itemsByType(organization.ops, 'ai-employee');
    const revoked = employees.find((each) => isRevokedByEditor(organization, each));
    const lost = revoked ?? deletedByEditor(organization);
    if (lost) return lost;
  }
  if (managers.length < 2) return managers[0] ?? null;
  const { grants } = await authority.list(asker);
  const lessons = itemsByType(organization.ops, 'ai-training');
  const isMonitoring = ({ id }: MaterializedRecord): boolean =>
    approvedRecords(organization).some((each) => each.id === id);
  const isPermitted = ({ id }: MaterializedRecord): boolean =>
    grants.some(({ employeeId, revokedAt }) => employeeId === id && !revokedAt);
  const isTaught = ({ id }: MaterializedRecord): boolean =>
    lessons.some(
      (lesson) =>
        lesson.values.employeeId === id && isApprovedSource(organization.standing, lesson) === true,
    );
  return (
    managers.find(isMonitoring) ??
    managers.find(isPermitted) ??
    managers.find(isTaught) ??
    managers[0] ??
    null
  );
}

/**
 * Makes ordinary employees of all others who count as the manager. They keep what they were taught and
 * permitted, and get a name of their own.
 */
export function othersStepAside(
  { ops, standing }: LoadedOrganization,
  keptId: string,
): readonly RoomChange[] {
  const names = new Set(itemsByType(ops, 'ai-employee').map(({ values }) => values.name));
  function freeName(): string {
    let number = 2;
    while (names.has(`VESK ${number}`)) number += 1;
    names.add(`VESK ${number}`);
    return `VESK ${number}`;
  }
  return (
    presentEmployees({ ops, standing }, isVESK)
      // Whom an editor has made doesn't count, and the node's word would bring back a former employee's
      // permissions.
      .filter((each) => each.id !== keptId && isRightful(standing, each, isVESK))
      .slice(0, MOST_AT_ONCE)
      .map((each) =>
        employeeChange(each.id, {
          ...(each.values.name === 'VESK' && { name: freeName() }),
          ...(isManager(each) && { managementRole: null }),
          // With the manager's profile, the next edit on a page would make it a manager again.
          ...((isManager(each) || each.values.templateId === MANAGER_TEMPLATE) && {
            templateId: CUSTOM_TEMPLATE,
          }),
        }),
      )
  );
}
