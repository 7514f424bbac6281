// Registers this device with the relay, and loads the relay's roster: the list of all members'
// devices and their public keys.

import { messageOf } from '../../common/text.js';
import type { Member } from '../members.js';
import { REFUSED } from '../message-format.js';
import { newMessengerIdentity } from '../messenger-crypto.js';
import type { MessageRecord } from '../messenger-storage.js';
import { reload, rosterDevice, type Session, store } from './session.js';

const REFUSED_ENROLMENTS = new Map<string, Session['enrolment']>([
  [REFUSED.deviceBound, 'revoked'],
  [REFUSED.deviceLimit, 'too-many-devices'],
]);

export async function loadRoster(session: Session): Promise<void> {
  const directory = await session.relay.roster();
  if (JSON.stringify(directory) === JSON.stringify(session.directory)) return;
  await store(session, [], () => ({ directory }));

  // A message may have come before its device was known here.
  const foundFor = (record: MessageRecord) =>
    record.senderDevice ? null : rosterDevice(session, record.payload.senderDeviceId);
  const withDevice = (record: MessageRecord): MessageRecord => {
    const senderDevice = foundFor(record);
    return senderDevice ? { ...record, senderDevice } : record;
  };
  if (!session.messages.some(foundFor)) return;
  await store(session, ['messages'], ({ messages }) => ({ messages: messages.map(withDevice) }));
}

export async function loadPeople(session: Session): Promise<void> {
  const [members] = await Promise.all([session.relay.members(), loadRoster(session)]);
  if (JSON.stringify(members) !== JSON.stringify(session.members)) {
    const isGone = ({ id }: Member): boolean => members.every((member) => member.id !== id);
    await store(session, ['members', 'former'], (stored) => ({
      members,
      former: [...stored.former, ...stored.members].filter(isGone),
    }));
  }
  session.changed();
}

/** Registers this device, which the relay may know already, and loads roster and members. */
export async function enrol(session: Session): Promise<void> {
  await reload(session);
  try {
    await session.relay.register(session.identity);
    session.enrolment = 'enrolled';
  } catch (error) {
    const enrolment = REFUSED_ENROLMENTS.get(messageOf(error));
    if (!enrolment) throw error;
    session.enrolment = enrolment;
    // The member needs to see their devices in order to revoke one.
    await loadPeople(session);
    throw enrolment === 'revoked' ? new Error('This device was revoked') : error;
  }
  await loadPeople(session);
}

/** Replaces a revoked identity, unless another window has done so already. */
export async function renewIdentity(session: Session): Promise<void> {
  if (session.enrolment !== 'revoked') return;
  const revoked = session.identity;
  const renewed = await newMessengerIdentity();
  await store(session, ['identity', 'retired'], ({ identity, retired }) =>
    identity && identity.deviceId !== revoked.deviceId
      ? {}
      : { identity: renewed, retired: [...retired, revoked] },
  );
  session.enrolment = 'unknown';
}
