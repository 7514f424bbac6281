// Holds the messenger session of the present member and organization, and synchronizes it with the
// relay.

import { isUuid } from '../../common/identifiers.js';
import { messageOf } from '../../common/text.js';
import { mayReachNode } from '../../ui/node-calls.js';
import { createNodeClock } from '../../ui/node-clock.js';
import { rememberMember } from '../../ui/same-member.js';
import { messengerCache } from '../messenger-storage.js';
import { currentOwner, type Surroundings } from '../surroundings.js';
import { enrol } from './enrolment.js';
import { fetchInbox, openMessages } from './inbox.js';
import { handInLost } from './lost-messages.js';
import { deliver } from './outbox.js';
import { openSession, type Session } from './session.js';

const QUIET_MS = 7000;

/** Everything that ends when the organization or the account changes. */
const newVisit = (surroundings: Surroundings) => ({
  owner: currentOwner(surroundings),
  isCurrent: rememberMember(surroundings),
  starting: null as Promise<Session> | null,
  session: null as Session | null,
  isConnected: false,
  lastError: '',
  refreshedAt: -Infinity,
  running: null as Promise<void> | null,
  /** The exchange that is requested and has not begun: everything, or only the inbox. */
  due: null as 'all' | 'inbox' | null,
});

type Visit = ReturnType<typeof newVisit>;

export function createConnection(
  surroundings: Surroundings & {
    /** Called with each new session before the page shows it. */
    readonly onOpened: (session: Session) => Promise<void>;
  },
) {
  const { account, onUpdated, onOpened } = surroundings;
  const clock = createNodeClock();
  let held: Visit | null = null;

  function visit(): Visit {
    if (!held?.isCurrent()) held = newVisit(surroundings);
    return held;
  }

  const isSignedIn = ({ owner }: Visit): boolean => isUuid(owner.orgId) && isUuid(owner.userId);

  async function start(of: Visit): Promise<Session> {
    const token = (): string => account().token;
    if (!isSignedIn(of) || token() === '')
      throw new Error('Select a registered organization and sign in');
    const session = await openSession(of.owner, {
      token,
      isCurrent: () => visit() === of,
      changed: onUpdated,
      clock,
    });
    await onOpened(session);
    of.session = session;
    onUpdated();
    // Shows the messages that are stored on this device without waiting for the network.
    void openMessages(session);
    return session;
  }

  function sessionOf(of: Visit): Promise<Session> {
    of.starting ??= start(of).catch((error: unknown) => {
      of.starting = null;
      throw error;
    });
    return of.starting;
  }

  async function exchange(of: Visit, what: Visit['due']): Promise<void> {
    try {
      const session = await sessionOf(of);
      if (!mayReachNode()) {
        of.isConnected = false;
        return;
      }
      // After a failure, only a complete exchange shows that everything works again.
      if (what === 'all' || !of.isConnected) {
        await enrol(session).catch(async (error: unknown) => {
          // By what each of their devices has sent, the member knows which one to revoke.
          if (session.enrolment === 'too-many-devices') await fetchInbox(session);
          throw error;
        });
        await deliver(session);
      }
      // A node that was restored may have forgotten this device. Nobody could write to its owner, or get
      // what waits here, until they opened the messenger again.
      if (await fetchInbox(session)) {
        await enrol(session);
        await deliver(session);
      }
      of.isConnected = true;
      of.lastError = '';
      handInLost(session).catch((error: unknown) => {
        of.lastError = messageOf(error);
        onUpdated();
      });
    } catch (error) {
      of.isConnected = false;
      of.lastError = messageOf(error);
    }
  }

  /**
   * Only one exchange runs at a time. A request during it starts another one afterwards, because
   * the running one may have missed what is new.
   */
  function ask(of: Visit, what: 'all' | 'inbox'): Promise<void> {
    if (of.due !== 'all') of.due = what;
    async function run(): Promise<void> {
      try {
        while (of.due && visit() === of) {
          const { due } = of;
          of.due = null;
          await exchange(of, due);
          if (of.session) await openMessages(of.session);
          onUpdated();
        }
      } finally {
        of.running = null;
      }
    }
    of.running ??= run();
    return of.running;
  }

  async function refresh(forced = false): Promise<void> {
    const of = visit();
    const isTooSoon = of.running !== null || performance.now() - of.refreshedAt < QUIET_MS;
    if (!isSignedIn(of) || (isTooSoon && !forced)) return;
    of.refreshedAt = performance.now();
    await ask(of, 'all');
  }

  return {
    refresh,
    /** The session and how its last exchange went. */
    state: (): Pick<Readonly<Visit>, 'session' | 'isConnected' | 'lastError'> => visit(),
    /** The session; the first call starts it. */
    session: (): Promise<Session> => sessionOf(visit()),
    /** Fetches what has arrived, provided that the member has opened the messenger. */
    receive(): void {
      const of = visit();
      if (of.session) void ask(of, 'inbox');
    },
    /** Delivers what an earlier visit left waiting or unconfirmed, without the messenger being opened. */
    async resume(): Promise<void> {
      const of = visit();
      if (!isSignedIn(of)) return;
      const scope = messengerCache.scope(of.owner.orgId, of.owner.userId);
      // A failure of the cache is reported when the member opens the messenger.
      const kinds = ['outbox', 'lost', 'accepted'] as const;
      const stored = await messengerCache.read(scope, kinds).catch(() => null);
      const isWaiting = stored !== null && kinds.some((kind) => stored[kind].length > 0);
      if (isWaiting && visit() === of) await refresh();
    },
    close(): void {
      held = null;
    },
  };
}
