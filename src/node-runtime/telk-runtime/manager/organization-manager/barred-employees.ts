// Whom the node may not permit to work in the owner's name. The standing approval spares an owner the first
// permission of each employee and the renewals. It doesn't overrule a revocation, and only the owner can
// fill the role anew.

import type { Author } from '../../../../public/log/authorship.js';
import { historyOf, itemsByType } from '../../../../public/log/core.js';
import { vouchedText } from '../../../../public/workforce/vouched.js';
import { memberByUserId } from '../../../accounts/auth-service/database.js';
import type { NodeGrantView } from '../../../workforce/node-authority.js';
import type { Asker } from '../../../workforce/unattended-work.js';
import type { LoadedOrganization } from '../../../workspace/organization-loader.js';
import { specialistProfile } from './employee-records.js';
import type { ManagerServices } from './services.js';

/** The ids of barred employees, each with the directory roles that stay taken because of them. */
export type Barred = ReadonlyMap<string, readonly string[]>;

/** The newest grant of each employee who was ever permitted to work, whichever key the node had then. */
export type LastGrants = ReadonlyMap<string, NodeGrantView>;

/** A grant that was replaced is revoked too, so only the newest one tells what the owner wants. */
export const lastGrantsIn = (grants: readonly NodeGrantView[]): LastGrants =>
  new Map(grants.map((grant) => [grant.employeeId, grant]));

/** Whether a newest grant keeps the employee from reasoning. What an owner leaves out is taken back too. */
export const isWithheld = ({ revokedAt, scopes }: NodeGrantView): boolean =>
  Boolean(revokedAt) || !scopes.includes('ai.reason');

export const readLastGrants = async ({ authority }: ManagerServices, asker: Asker) =>
  lastGrantsIn((await authority.list(asker)).grants);

export function barredEmployees(organization: LoadedOrganization, lastGrants: LastGrants): Barred {
  const { ops, org, standing } = organization;
  const isOwner = ({ userId }: Author): boolean =>
    memberByUserId(org.members, userId)?.role === 'owner';
  const history = historyOf(ops);
  /**
   * All roles that the employee ever had, whoever gave them. Nobody frees one by moving the employee, not
   * even the owner, who may only be confirming what an editor wrote. Only an owner's deletion does.
   */
  const rolesOf = (id: string): string[] => {
    if (standing('ai-employee', id).isDeletedBy(isOwner)) return [];
    const given = new Set(history('ai-employee', id).map(({ patch }) => patch?.templateId));
    return [...given].flatMap((role) => specialistProfile(role)?.id ?? []);
  };
  const barred = new Map<string, readonly string[]>(
    [...lastGrants].flatMap(([id, grant]) =>
      isWithheld(grant) ? [[id, rolesOf(id)] as const] : [],
    ),
  );
  const taken = new Set<unknown>([...barred.values()].flat());
  // Also those whose other fields an editor has written: they get no new work, but may have some to take up.
  for (const employee of itemsByType(ops, 'ai-employee')) {
    const { id, values } = employee;
    if (!taken.has(values.templateId) || barred.has(id)) continue;
    if (!vouchedText(standing, employee, 'templateId')) continue;
    const permittedAt = lastGrants.get(id)?.createdAt;
    const wasPermitted = ({ receivedAt = '' }: Author): boolean =>
      permittedAt !== undefined && receivedAt <= permittedAt;
    // Whoever got such a role from an admin waits for the owner's own permission. An earlier one was for
    // another role.
    const isFree = standing('ai-employee', id).isWritten(
      ['templateId'],
      (author) => isOwner(author) || wasPermitted(author),
    );
    if (!isFree) barred.set(id, []);
  }
  return barred;
}
