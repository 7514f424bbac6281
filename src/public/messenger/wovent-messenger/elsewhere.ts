// Messages that wait for the relay in the member's other organizations. Whoever writes without a
// connection and then goes on in another organization would otherwise leave them there unsent.

import { mayReachNode } from '../../ui/node-calls.js';
import { rememberAccount } from '../../ui/same-member.js';
import { messengerCache } from '../messenger-storage.js';
import { currentOwner, type Owner, type Surroundings } from '../surroundings.js';
import { enrol } from './enrolment.js';
import { deliver } from './outbox.js';
import { openSession } from './session.js';

/** Delivers what waits in one organization, unless the member opens that meanwhile. */
async function deliverIn(owner: Owner, surroundings: Surroundings): Promise<void> {
  const { account } = surroundings;
  const isSameAccount = rememberAccount(account);
  const { outbox } = await messengerCache.read(messengerCache.scope(owner.orgId, owner.userId), [
    'outbox',
  ]);
  if (outbox.length === 0) return;
  const session = await openSession(owner, {
    token: () => account().token,
    isCurrent: () => isSameAccount() && currentOwner(surroundings).orgId !== owner.orgId,
    changed: () => undefined,
  });
  await enrol(session);
  await deliver(session);
}

/** Tries each of the other organizations once. A failure shows when the member opens that messenger. */
export async function deliverElsewhere(surroundings: Surroundings): Promise<void> {
  const { orgId, userId } = currentOwner(surroundings);
  if (userId === '' || !mayReachNode()) return;
  const others = surroundings.account().organizations.filter(({ id }) => id !== orgId);
  await Promise.allSettled(others.map(({ id }) => deliverIn({ orgId: id, userId }, surroundings)));
}
