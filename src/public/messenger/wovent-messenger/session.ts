// One member's messenger in one organization, as this window holds it.
//
// What a session has of the cache is a copy. It changes only through `store` and `reload`, which
// take over whatever other windows have stored meanwhile. A session reaches only its own entries
// and calls the relay only as its own member, so work that outlasts it can do no harm.

import { createNodeClock, type NodeClock } from '../../ui/node-clock.js';
import { type MessengerIdentity, newMessengerIdentity } from '../messenger-crypto.js';
import { type CachedSession, messengerCache } from '../messenger-storage.js';
import type { Owner } from '../surroundings.js';
import { createRelayClient, type RelayClient } from './relay-client.js';

/** The result of decrypting a message: its text, or why that failed. */
export type Opened = { readonly text: string } | { readonly failure: string };

export interface Session extends Owner, CachedSession {
  readonly identity: MessengerIdentity;
  readonly scope: string;
  readonly relay: RelayClient;
  readonly clock: NodeClock;
  /**
   * The decrypted messages by id; null while one is being decrypted. The texts are kept nowhere
   * else.
   */
  readonly opened: Map<string, Opened | null>;
  /** By message id, why the last attempt to deliver it failed. */
  readonly delays: Map<string, string>;
  /** The relay's last answer to this device's registration. */
  enrolment: 'unknown' | 'enrolled' | 'revoked' | 'too-many-devices';
  isCurrent(): boolean;
  /** Asks for a redraw. */
  changed(): void;
}

interface SessionOptions extends Pick<Session, 'isCurrent' | 'changed'> {
  readonly token: () => string;
  readonly clock?: NodeClock;
}

/** Two windows may each make an identity at once; the first one stored is the device's. */
async function firstIdentity(scope: string): Promise<MessengerIdentity> {
  const made = await newMessengerIdentity();
  const stored = await messengerCache.update(scope, ['identity'], ({ identity }) =>
    identity ? {} : { identity: made },
  );
  return stored.identity ?? made;
}

export async function openSession(owner: Owner, options: SessionOptions): Promise<Session> {
  const { isCurrent, changed, clock = createNodeClock(), token } = options;
  const requireCurrent = (): void => {
    if (!isCurrent()) throw new Error('Organization changed while loading inbox');
  };
  const scope = messengerCache.scope(owner.orgId, owner.userId);
  const cached = await messengerCache.loadSession(owner.orgId, owner.userId);
  requireCurrent();
  const identity = cached.identity ?? (await firstIdentity(scope));
  requireCurrent();
  return {
    ...owner,
    ...cached,
    identity,
    scope,
    relay: createRelayClient(owner, () => (isCurrent() ? token() : ''), clock),
    clock,
    opened: new Map(),
    delays: new Map(),
    enrolment: 'unknown',
    isCurrent,
    changed,
  };
}

function takeOver(session: Session, { identity, ...entries }: Partial<CachedSession>): void {
  Object.assign(session, entries, identity && { identity });
}

/** Changes entries in one transaction, and takes them over once they are on disk. */
export async function store<Read extends keyof CachedSession>(
  session: Session,
  kinds: readonly Read[],
  change: (stored: Pick<CachedSession, Read>) => Partial<CachedSession>,
): Promise<void> {
  takeOver(session, await messengerCache.update(session.scope, kinds, change));
}

/** Takes over what other windows have queued, delivered or enrolled. */
export async function reload(session: Session): Promise<void> {
  const stored = await messengerCache.read(session.scope, [
    'identity',
    'retired',
    'outbox',
    'lost',
    'accepted',
  ]);
  const signatures = ({ outbox }: Pick<Session, 'outbox'>) =>
    outbox.map(({ signature }) => signature).join();
  const hasNews = signatures(stored) !== signatures(session);
  takeOver(session, stored);
  // The records may be megabytes, so they are read only when there is a reason.
  if (hasNews) takeOver(session, await messengerCache.read(session.scope, ['messages']));
}

/** This profile's identities, the present one first. */
export const identitiesOf = ({ identity, retired }: Session): readonly MessengerIdentity[] => [
  identity,
  ...retired,
];

export const rosterDevice = ({ directory }: Session, id: string) =>
  directory.find(({ deviceId }) => deviceId === id) ?? null;

/** All devices of these members that the relay's roster lists. */
export const devicesOf = ({ directory }: Session, userIds: readonly string[]) =>
  directory.filter(({ userId }) => userIds.includes(userId));
