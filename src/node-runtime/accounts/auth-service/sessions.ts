// Who calls, and what they may do in an organization.

import type { Role } from '../../../public/common/roles.js';
import { READERS } from '../../../public/common/roles.js';
import { sha256Hex } from '../../common/digests.js';
import { refusal } from '../../common/refusal.js';
import { DAY_MS } from '../../common/time.js';
import { memberByUserId, sessionByHash, userById } from './database.js';
import { addRow } from './lists.js';
import type { CallerRequest } from './principals.js';
import type { AccountDatabase, OrganizationRecord, UserRecord } from './records.js';
import { publicUser } from './views.js';

const BEARER = /^Bearer ([\w-]{43})$/;
const SESSION_MS = 7 * DAY_MS;
/**
 * An ended session still counts in the meeting that it ended in, and would be valid again where the
 * clock was wrong. After this time it only makes the file longer, which every sign-in writes.
 */
const ENDED_SESSION_MS = 30 * DAY_MS;

/** The clock and the source of random tokens, which tests replace. */
export interface Sources {
  readonly now: () => number;
  readonly randomToken: () => string;
}

/** The digest under which a request's bearer token would be stored; tokens themselves never are. */
export function presentedHash(request: CallerRequest): string | null {
  const token = BEARER.exec(request.headers.authorization ?? '')?.[1];
  return token === undefined ? null : sha256Hex(token);
}

/** The user of a request's live session. */
export function signedInUser(
  database: Readonly<AccountDatabase>,
  request: CallerRequest,
  now: number,
): UserRecord | undefined {
  const hash = presentedHash(request);
  const session = hash === null ? undefined : sessionByHash(database.sessions, hash);
  return session && session.expires > now ? userById(database.users, session.userId) : undefined;
}

/** The same, where nobody else may go on. */
export function authenticate(
  database: Readonly<AccountDatabase>,
  request: CallerRequest,
  now: number,
): UserRecord {
  const user = signedInUser(database, request, now);
  if (!user) throw refusal(401, 'Registration or sign-in required');
  return user;
}

export function issueSession(database: AccountDatabase, user: UserRecord, from: Sources) {
  const token = from.randomToken();
  const now = from.now();
  const session = { hash: sha256Hex(token), userId: user.id, expires: now + SESSION_MS };
  const kept = database.sessions.filter(({ expires }) => expires > now - ENDED_SESSION_MS);
  database.sessions = addRow(kept, session, ({ userId }) => userId === user.id);
  return { token, user: publicUser(user) };
}

export type Membership = ReturnType<typeof membership>;

/** A user's place in an organization, when their role is among those that may do this. */
export function membership(
  organization: OrganizationRecord | undefined,
  userId: string,
  roles: readonly Role[] = READERS,
) {
  const member = organization && memberByUserId(organization.members, userId);
  if (!member || !roles.includes(member.role)) throw refusal(403, 'Organization access denied');
  return { organization, member };
}

/** A user's role in an organization; nothing when either does not exist. */
export const roleIn = (
  organization: OrganizationRecord | undefined,
  userId: string,
): Role | undefined => organization && memberByUserId(organization.members, userId)?.role;

export const isOwner = (organization: OrganizationRecord | undefined, userId: string): boolean =>
  roleIn(organization, userId) === 'owner';
