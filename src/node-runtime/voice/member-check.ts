// Who may use a voice service. All of them ask the same three things, each in its own words.

import { isUuidInAnyCase } from '../../public/common/identifiers.js';
import type { CallerRequest, ManagerPrincipal } from '../accounts/auth-service/principals.js';
import type { AuthService } from '../accounts/auth-service.js';
import { isOwnOrigin } from '../common/http.js';
import { refusal } from '../common/refusal.js';

export type Authorize = AuthService['authorizeAIManager'];

export interface MemberRule {
  readonly roles: readonly string[];
  readonly invalidId: string;
  readonly denied: string;
  readonly foreignOrigin: string;
}

export const memberCheck =
  (authorize: Authorize, rule: MemberRule) =>
  async (request: CallerRequest, organizationId: string): Promise<ManagerPrincipal> => {
    if (!isUuidInAnyCase(organizationId)) throw refusal(400, rule.invalidId);
    const member = await authorize(request, organizationId);
    if (
      member?.organizationId !== organizationId ||
      !isUuidInAnyCase(member.userId) ||
      !rule.roles.includes(member.organizationRole)
    ) {
      throw refusal(403, rule.denied);
    }
    if (!isOwnOrigin(request)) throw refusal(403, rule.foreignOrigin);
    return member;
  };
