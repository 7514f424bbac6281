// An owner's standing approval lets the manager enrol employees and start work in that owner's name.
// It is kept in fields of the manager's record, which any editor can push, so it counts only as the
// node or that owner wrote it.

import { textOf } from '../../../public/common/text.js';
import { NODE } from '../../../public/log/authorship.js';
import { itemsByType, type MaterializedRecord } from '../../../public/log/core.js';
import { memberByUserId, readAccounts } from '../../accounts/auth-service/database.js';
import { isManager, isRevoked } from '../../workforce/employees.js';
import type { LoadedOrganization, LoadOrganization } from '../../workspace/organization-loader.js';

const FIELDS = [
  'workflowAutonomyEnabled',
  'workflowAutonomyAllowReasonEnrollment',
  'workflowAutonomyOwnerId',
  'workflowAutonomyUpdatedAt',
];

/** The records on which an owner has switched monitoring on, whatever has become of them since. */
export const approvedRecords = ({ org, ops, standing }: LoadedOrganization): MaterializedRecord[] =>
  itemsByType(ops, 'ai-employee').filter(
    ({ id, values: { workflowAutonomyEnabled, workflowAutonomyOwnerId: ownerId } }) =>
      workflowAutonomyEnabled === true &&
      typeof ownerId === 'string' &&
      memberByUserId(org.members, ownerId)?.role === 'owner' &&
      standing('ai-employee', id).isWritten(
        FIELDS,
        ({ userId }) => userId === NODE || userId === ownerId,
      ),
  );

/** Null when none holds. A second manager, hired from the directory, does not hide the first one's. */
export function standingApproval(organization: LoadedOrganization) {
  const manager = approvedRecords(organization).find((each) => isManager(each) && !isRevoked(each));
  if (!manager) return null;
  const { values } = manager;
  const since = values.workflowAutonomyUpdatedAt;
  return {
    ownerId: textOf(values.workflowAutonomyOwnerId),
    allowsEnrollment: values.workflowAutonomyAllowReasonEnrollment === true,
    /** When it was given. */
    since: typeof since === 'string' ? since : undefined,
  };
}

/** The organizations that the manager's tick has to look at. An unreadable one is not among them. */
export async function monitoredOrganizations(node: {
  readonly root: string;
  readonly loadWorkforce: LoadOrganization;
}): Promise<ReadonlySet<string>> {
  const monitored = new Set<string>();
  for (const { id } of (await readAccounts(node.root)).orgs) {
    if (await node.loadWorkforce(id).then(standingApproval, () => null)) monitored.add(id);
  }
  return monitored;
}
