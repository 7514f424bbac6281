// The account service. It keeps every user, session, organization and membership of the node, and
// tells other services who a caller is and what they may do.

import { randomToken as makeRandomToken } from '../common/digests.js';
import type { Environment } from '../common/settings.js';
import { createAuthorization } from './auth-service/authorization.js';
import { openAccountStore } from './auth-service/database.js';
import { createAccountRoutes } from './auth-service/routes.js';

export interface AuthServiceOptions {
  readonly now?: () => number;
  /** Makes session tokens, invitation codes and organization keys. */
  readonly randomToken?: () => string;
  readonly environment?: Environment;
}

export function createAuthService(
  root: string,
  {
    now = Date.now,
    randomToken = makeRandomToken,
    environment = process.env,
  }: AuthServiceOptions = {},
) {
  const accounts = openAccountStore(root);
  const sources = { now, randomToken };
  return {
    ...createAuthorization(accounts, sources, environment),
    /** Serves one account route: completes with the answer's body, or refuses. */
    handle: createAccountRoutes(root, accounts, sources),
  };
}

export type AuthService = ReturnType<typeof createAuthService>;
