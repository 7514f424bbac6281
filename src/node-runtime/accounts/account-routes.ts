// The account service finds the caller itself, in the same transaction as the change that they ask
// for, and does so before it looks at the path. So these rows have no guards of their own.

import { type Route, route } from '../http/route.js';
import type { AuthService } from './auth-service.js';

const MOST_BODY_BYTES = 65_536;

/**
 * These routes take every path below `/api/orgs`, so the routes of other services there have to
 * come first.
 */
export function createAccountRoutes({ handle }: Pick<AuthService, 'handle'>): readonly Route[] {
  const row = (path: string, methods: Route['methods']): Route =>
    route({
      path,
      methods,
      otherMethods: 'pass',
      guards: [],
      body: { limit: MOST_BODY_BYTES, methods: ['POST', 'PATCH'] },
      serve: ({ request, url, body }) => handle(request, url, body),
    });
  return [
    row('/api/auth/register', ['POST']),
    row('/api/auth/login', ['POST']),
    row('/api/auth/recover', ['POST']),
    row('/api/auth/{rest:rest}', 'any'),
    row('/api/orgs/{organizationId}/{rest:rest}', 'any'),
    row('/api/orgs{rest:rest}', 'any'),
    row('/api/invitations/{rest:rest}', 'any'),
  ];
}
