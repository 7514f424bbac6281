// Notices what has changed for the member elsewhere: a role, a key, a membership, or the end of their
// session. Nothing tells an open page of it.

import { statusOf } from '../../ui/node-calls.js';
import { hasUnfinished } from '../../ui/occupied.js';
import type { AccountApi, OrganizationView, Say } from '../../ui/page.js';
import { rememberAccount } from '../../ui/same-member.js';
import { hasLostOrganization } from '../lost-organization.js';
import { createLostMembership } from './lost-membership.js';
import type { Session } from './session.js';

/**
 * How often the memberships are checked after refusals, and how often when the member comes back to the
 * window. A lasting refusal would otherwise cause a check at every synchronization.
 */
const INTERVAL_MS = 60_000;

const SESSION_ENDED =
  'Your session has ended. Sign in again to go on; your changes are kept on this device.';

/** One text for what a field holds in each organization, in whatever order the page has learned of them. */
const textOfAll = (organizations: readonly OrganizationView[], field: 'role' | 'secret'): string =>
  organizations
    .map((organization) => `${organization.id} ${organization[field]}`)
    .sort()
    .join();

/** What the member has to be told about a new list of memberships. Other changes show by themselves. */
function newsOf(
  before: readonly OrganizationView[],
  after: readonly OrganizationView[],
): string | null {
  const differ = (field: 'role' | 'secret') => textOfAll(before, field) !== textOfAll(after, field);
  if (differ('role')) return 'Your access to an organization has changed.';
  return differ('secret') ? 'An organization has a new encryption key.' : null;
}

/** Makes the function that checks the memberships, and has them checked whenever the member comes back. */
export function createMembershipCheck({
  session,
  notify,
  askForNewSession,
}: {
  readonly session: Session;
  readonly notify: Say;
  readonly askForNewSession: (message: string) => void;
}): AccountApi['checkMemberships'] {
  const showLostMembership = createLostMembership();
  let lastRefusal = Number.NEGATIVE_INFINITY;
  let lastReturn = Number.NEGATIVE_INFINITY;

  async function takeNews(): Promise<void> {
    const account = await session.read();
    const before = session.organizations;
    const isSame = JSON.stringify(account.organizations) === JSON.stringify(before);
    if (isSame || account.user.id !== session.user?.id) return;
    const kept = new Set(account.organizations.map(({ id }) => id));
    const lost = before.filter(({ id }) => !kept.has(id));
    session.adopt(account);
    // The memberships are up to date now, so the next refusal has another cause and is checked at
    // once. For example, an owner may remove two members one after the other.
    lastRefusal = Number.NEGATIVE_INFINITY;
    if (lost.length > 0) {
      const isSameAccount = rememberAccount(() => session);
      const isGone = await Promise.all(
        lost.map(({ id }) => hasLostOrganization(session.request, id)),
      );
      // Nobody can invite them to an organization that the node has lost; the page says so itself.
      const left = lost.filter((_, index) => !isGone[index]);
      if (left.length > 0 && isSameAccount()) showLostMembership(left);
      return;
    }
    const news = newsOf(before, account.organizations);
    if (news) notify(news);
  }

  async function check(): Promise<void> {
    if (!session.user) return;
    try {
      await takeNews();
    } catch (error) {
      // Any other refusal is on the page already. Whoever is occupied is asked later, since the next
      // synchronization leads here again.
      if (statusOf(error) !== 401 || hasUnfinished()) return;
      // A spreadsheet's cell is written when it loses the focus, which must not come after the sign-out.
      if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
      askForNewSession(SESSION_ENDED);
    }
  }

  // Nothing is refused to a member who may do more than before, or has joined elsewhere. A new organization
  // takes them to the overview, and an open dialog may be the very one that is about the memberships.
  document.addEventListener('visibilitychange', () => {
    if (document.hidden || hasUnfinished()) return;
    // The time of day goes on while the device sleeps, which the other clock doesn't everywhere.
    if (Math.abs(Date.now() - lastReturn) < INTERVAL_MS) return;
    lastReturn = Date.now();
    void check();
  });

  return async ({ atOnce = false } = {}) => {
    if (!atOnce) {
      if (performance.now() < lastRefusal + INTERVAL_MS) return;
      lastRefusal = performance.now();
    }
    await check();
  };
}
