// Members of a made-up organization, for measuring one service without accounts around it.
import { randomUUID } from 'node:crypto';
import type { VaultPrincipal } from '../../node-runtime/accounts/auth-service/principals.js';

/** The first of so many members of a new organization. */
export function sampleMember(members = 1): VaultPrincipal {
  const userId = randomUUID();
  const others = Array.from({ length: members - 1 }, () => randomUUID());
  return {
    userId,
    organizationId: randomUUID(),
    organizationRole: 'editor',
    activeMemberIds: [userId, ...others],
  };
}
