// Whom the node may not permit to work in the owner's name. The standing approval spares an owner the first
// permission of each employee and the renewals. It doesn't overrule a revocation, and only the owner can
// fill the role anew.

import type { Author } from '../../../../public/log/authorship.js';
import { memberByUserId } from '../../../accounts/auth-service/database.js';
import { hiredEmployees } from '../../../workforce/employees.js';
import type { NodeGrantView } from '../../../workforce/node-authority.js';
import type { Asker } from '../../../workforce/unattended-work.js';
import type { LoadedOrganization } from '../../../workspace/organization-loader.js';
import { specialistProfile } from './employee-records.js';
import type { ManagerServices } from './services.js';

/**
 * For each employee who was ever permitted to work, whether an owner has revoked that and not permitted it
 * again.
 */
export type Revocations = ReadonlyMap<string, boolean>;

/** The ids of barred employees, each with the directory roles that stay taken because of them. */
export type Barred = ReadonlyMap<string, readonly string[]>;

/**
 * A grant that was replaced is revoked too, so only each employee's newest one counts, whichever key the node
 * had then.
 */
export const revocationsIn = (grants: readonly NodeGrantView[]): Revocations =>
  new Map(grants.map(({ employeeId, revokedAt }) => [employeeId, Boolean(revokedAt)]));

export const readRevocations = async ({ authority }: ManagerServices, asker: Asker) =>
  revocationsIn((await authority.list(asker)).grants);

export function barredEmployees(
  organization: LoadedOrganization,
  revocations: Revocations,
): Barred {
  const { org, standing } = organization;
  const isOwner = ({ userId }: Author): boolean =>
    memberByUserId(org.members, userId)?.role === 'owner';
  /** An admin who gives the employee another role, or deletes them, doesn't free the one that they had. */
  const rolesOf = (id: string): string[] => {
    const given = new Set(standing('ai-employee', id).valuesSince('templateId', isOwner));
    return [...given].flatMap((role) => specialistProfile(role)?.id ?? []);
  };
  const barred = new Map<string, readonly string[]>(
    [...revocations].flatMap(([id, isRevoked]) => (isRevoked ? [[id, rolesOf(id)] as const] : [])),
  );
  const taken = new Set<unknown>([...barred.values()].flat());
  for (const { id, values } of hiredEmployees(organization)) {
    const isNew = taken.has(values.templateId) && !revocations.has(id);
    // Whoever an admin hires in such a role waits for the owner's own permission.
    if (isNew && !standing('ai-employee', id).isWritten(['templateId'], isOwner))
      barred.set(id, []);
  }
  return barred;
}
