// The account API: which request is served by what.

import type { IncomingMessage } from 'node:http';
import { fieldsOf } from '../../../public/common/fields.js';
import { createQueueLock } from '../../common/queue-lock.js';
import { refusal } from '../../common/refusal.js';
import { createOrganizationHierarchy } from '../organization-hierarchy.js';
import { applyOwnedOrganizationBlueprint } from '../owned-organization-blueprint.js';
import { createCredentials } from './credentials.js';
import type { AccountStore } from './database.js';
import {
  type Call,
  changeMember,
  changeProfile,
  createOrganization,
  invite,
  inviteByEmail,
  listMembers,
  redeemInvitation,
  removeMember,
  showMe,
  signOut,
} from './organizations.js';
import type { CallerRequest } from './principals.js';
import type { AccountDatabase } from './records.js';
import { authenticate, presentedHash, type Sources } from './sessions.js';

export type AccountRequest = CallerRequest & Pick<IncomingMessage, 'method'>;

/** Answers a signed-in user; the ids are those in the path, in their order. */
type Serve = (call: Call, organizationId: string, userId: string) => unknown;

const ROUTES: ReadonlyMap<string, Serve> = new Map<string, Serve>([
  ['PATCH /api/auth/profile', changeProfile],
  ['GET /api/auth/me', showMe],
  ['POST /api/auth/logout', signOut],
  [
    'POST /api/orgs/hierarchy/bulk',
    ({ database, caller, body, now, randomToken }) =>
      applyOwnedOrganizationBlueprint(database, caller.id, body, randomToken, now),
  ],
  ['POST /api/orgs', createOrganization],
  ['POST /api/orgs/<id>/invitations/email', inviteByEmail],
  ['POST /api/orgs/<id>/invitations', invite],
  ['POST /api/invitations/redeem', redeemInvitation],
  ['GET /api/orgs/<id>/members', listMembers],
  ['PATCH /api/orgs/<id>/members/<id>', changeMember],
  ['DELETE /api/orgs/<id>/members/<id>', removeMember],
]);
const PATH_ID = /(?<=\/)[0-9a-f-]{36}(?=\/|$)/g;

/** What a user with a temporary password can still reach, besides changing it. */
const ALWAYS_ALLOWED = new Set(['/api/auth/me', '/api/auth/logout']);

export function createAccountRoutes(root: string, accounts: AccountStore, from: Sources) {
  const credentials = createCredentials(root, accounts, from);
  const withLock = createQueueLock();

  /** Answers any request that needs a session, from a database that it may change. */
  function serve(
    database: AccountDatabase,
    request: AccountRequest,
    path: string,
    body: unknown,
  ): unknown {
    const caller = authenticate(database, request, from.now());
    if (caller.mustChangePassword && !ALWAYS_ALLOWED.has(path)) {
      throw refusal(403, 'Change temporary password before continuing');
    }
    const method = request.method ?? '';
    const route = ROUTES.get(`${method} ${path.replace(PATH_ID, '<id>')}`);
    if (route) {
      const [organizationId = '', userId = ''] = path.match(PATH_ID) ?? [];
      const call = { ...from, database, request, caller, body: fieldsOf(body) };
      return route(call, organizationId, userId);
    }
    const hierarchy = createOrganizationHierarchy(database, caller.id, from.now);
    const answer = hierarchy.handle(path, method, body);
    if (!answer) throw refusal(404, 'Unknown account endpoint');
    return answer;
  }

  return async (request: AccountRequest, url: URL, body?: unknown): Promise<unknown> => {
    const path = url.pathname;
    // Of each person one change waits for its turn. Otherwise whoever sends hundreds of them would keep
    // everybody else from signing in. And of each session only one waits behind that, or whoever has
    // stolen a phone could keep its owner from a new password.
    const inTurn = async <Answer>(change: () => Promise<Answer>): Promise<Answer> => {
      const { id } = authenticate(await accounts.read(), request, from.now());
      return withLock(presentedHash(request) ?? '', () => withLock(id, change));
    };
    switch (`${request.method} ${path}`) {
      case 'POST /api/auth/register':
        return credentials.register(request, fieldsOf(body));
      case 'POST /api/auth/login':
        return credentials.signIn(request, fieldsOf(body));
      case 'POST /api/auth/recover':
        return credentials.recover(fieldsOf(body));
      case 'POST /api/auth/password':
        return inTurn(() => credentials.changePassword(request, fieldsOf(body)));
      default:
    }
    if (request.method === 'GET') return serve({ ...(await accounts.read()) }, request, path, body);
    return inTurn(() =>
      accounts.guard((database) => ({
        save: true,
        answer: serve(database, request, path, body),
      })),
    );
  };
}
