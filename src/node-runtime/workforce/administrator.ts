// Who may have AI employees work: an owner or admin of that very organization.

import { isUuidInAnyCase } from '../../public/common/identifiers.js';
import { OWNERS_AND_ADMINS } from '../../public/common/roles.js';
import { is } from '../../public/common/shapes.js';
import type { WorkspacePrincipal } from '../accounts/auth-service/principals.js';
import { refusal } from '../common/refusal.js';

export const administratorOf = (organizationId: string) =>
  is.object({
    organizationId: is.oneOf(organizationId),
    userId: isUuidInAnyCase,
    organizationRole: is.oneOf(...OWNERS_AND_ADMINS),
  });

export const isAdministrator = (
  requester: WorkspacePrincipal | null | undefined,
  organizationId: string,
): boolean => administratorOf(organizationId)(requester);

/** Refuses with 403 and the calling service's text unless the requester is an administrator. */
export function requireAdministrator<Requester extends WorkspacePrincipal>(
  requester: Requester | null | undefined,
  organizationId: string,
  message = 'Verified organization administrator required',
): asserts requester is Requester {
  if (!isAdministrator(requester, organizationId))
    throw refusal(403, message, 'AI_EXECUTION_DENIED');
}
