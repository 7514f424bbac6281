// The member's own messages on their way: sealed, kept on this device, then handed to the relay.

import { messageOf } from '../../common/text.js';
import { mayReachNode, statusOf } from '../../ui/node-calls.js';
import {
  fitsRelay,
  MOST_ENVELOPES,
  REFUSED,
  type SignedMessengerMessage,
} from '../message-format.js';
import {
  openMessengerMessage,
  RECIPIENT_NOT_ENROLLED,
  SENDER_NOT_ENROLLED,
  type SealOptions,
  sealMessengerMessage,
} from '../messenger-crypto.js';
import type { MessageRecord } from '../messenger-storage.js';
import { enrol, loadRoster } from './enrolment.js';
import { dateForNew, rightDate } from './message-dates.js';
import { devicesOf, identitiesOf, reload, rosterDevice, type Session, store } from './session.js';

const TOO_LONG = 'This text is too long for one message; shorten it or send it in parts';
const TOO_MANY_DEVICES = `A message can go to ${MOST_ENVELOPES} devices, and the people in this chat have more`;
/** How often one delivery seals a message again while the roster keeps changing. */
const MOST_RESEALS = 3;

/** Refusals that no later attempt can overcome. */
const FINAL_STATUSES = new Set([400, 413, 507]);
const FINAL_TEXTS = new Set<string>([
  TOO_LONG,
  REFUSED.strangerAddressed,
  REFUSED.idTaken,
  REFUSED.badSignature,
]);

export const isFinal = (error: unknown): boolean =>
  FINAL_STATUSES.has(statusOf(error)) || FINAL_TEXTS.has(messageOf(error));

/**
 * Refusals that last until a participant registers or revokes a device. They don't hold up the
 * messages of other conversations.
 */
const AWAITING_DEVICES = new Set<string>([
  REFUSED.recipientWithoutDevice,
  RECIPIENT_NOT_ENROLLED,
  SENDER_NOT_ENROLLED,
  TOO_MANY_DEVICES,
]);

type NewMessage = Pick<SealOptions, 'conversationId' | 'recipientUserIds' | 'text' | 'at' | 'id'>;

async function seal(session: Session, next: NewMessage): Promise<SignedMessengerMessage> {
  const { orgId: organizationId, userId: senderUserId, identity, directory: devices } = session;
  if (devicesOf(session, [senderUserId, ...next.recipientUserIds]).length > MOST_ENVELOPES) {
    throw new Error(TOO_MANY_DEVICES);
  }
  const message = await sealMessengerMessage({
    at: dateForNew(session, next.recipientUserIds),
    ...next,
    organizationId,
    senderUserId,
    identity,
    devices,
  });
  if (!fitsRelay(message)) throw new Error(TOO_LONG);
  return message;
}

/**
 * Seals a new message. If a participant has no device in the roster, it loads the roster again,
 * since they may have registered one in the meantime.
 */
export async function sealNew(session: Session, next: NewMessage): Promise<SignedMessengerMessage> {
  try {
    return await seal(session, next);
  } catch (error) {
    if (!AWAITING_DEVICES.has(messageOf(error)) || !mayReachNode()) throw error;
    await loadRoster(session).catch(() => undefined);
    // A node that was restored from a backup may not know this device.
    if (!rosterDevice(session, session.identity.deviceId))
      await enrol(session).catch(() => undefined);
    return seal(session, next);
  }
}

const ownRecord = (session: Session, message: SignedMessengerMessage): MessageRecord => ({
  ...message,
  senderUserId: session.userId,
  senderDevice: rosterDevice(session, message.payload.senderDeviceId),
  serverReceivedAt: new Date().toISOString(),
});

/** Stores the message on this device, so that it is delivered even when the window is closed. */
export async function enqueue(
  session: Session,
  message: SignedMessengerMessage,
  text: string,
): Promise<void> {
  session.opened.set(message.payload.id, { text });
  await store(session, ['outbox', 'messages'], ({ outbox, messages }) => ({
    outbox: [...outbox, message],
    messages: [...messages, ownRecord(session, message)],
  }));
}

const replacing = <Entry extends SignedMessengerMessage>(
  entries: readonly Entry[],
  id: string,
  change: (entry: Entry) => Entry,
): Entry[] => entries.map((entry) => (entry.payload.id === id ? change(entry) : entry));

const without = (outbox: Session['outbox'], id: string) =>
  outbox.filter(({ payload }) => payload.id !== id);

/**
 * Encrypts the same message again, under the same id, for the devices that exist now and with its
 * right date.
 */
async function sealAgain(
  session: Session,
  record: SignedMessengerMessage,
): Promise<SignedMessengerMessage> {
  const { id, conversationId, recipientUserIds, senderDeviceId } = record.payload;
  const at = rightDate(session, record);
  const identity =
    identitiesOf(session).find(({ deviceId }) => deviceId === senderDeviceId) ?? session.identity;
  const text = await openMessengerMessage({
    record,
    organizationId: session.orgId,
    identity,
    senderDevice: identity,
  });
  await loadRoster(session);
  const message = await seal(session, { id, conversationId, recipientUserIds, at, text });
  // Stored before it is sent. If the relay's answer gets lost, the relay accepts a repetition only
  // when it is identical.
  await store(session, ['outbox', 'messages'], ({ outbox, messages }) => ({
    outbox: replacing(outbox, id, () => message),
    messages: replacing(messages, id, () => ownRecord(session, message)),
  }));
  return message;
}

async function post(
  session: Session,
  message: SignedMessengerMessage,
  reseals = MOST_RESEALS,
): Promise<void> {
  const isMisdated = (): boolean => rightDate(session, message) !== message.payload.createdAt;
  if (reseals > 0 && isMisdated()) {
    return post(session, await sealAgain(session, message), reseals - 1);
  }
  try {
    return await session.relay.post(message);
  } catch (error) {
    const isFromEarlierIdentity = message.payload.senderDeviceId !== session.identity.deviceId;
    const isStale =
      messageOf(error) === REFUSED.staleEnvelopes ||
      (messageOf(error) === REFUSED.senderNotEnrolled && isFromEarlierIdentity) ||
      // The refusal itself may have been the first to tell the relay's time.
      isMisdated();
    if (!isStale || reseals === 0) throw error;
    return post(session, await sealAgain(session, message), reseals - 1);
  }
}

/** Removes a message from the outbox. It stays in its conversation, together with the reason. */
const giveUp = (session: Session, id: string, refusal: string): Promise<void> =>
  store(session, ['outbox', 'messages'], ({ outbox, messages }) =>
    outbox.some(({ payload }) => payload.id === id)
      ? {
          outbox: without(outbox, id),
          messages: replacing(messages, id, (record) => ({ ...record, refusal })),
        }
      : {},
  );

/** Removes a message from the outbox, unless the inbox has brought it back and done so already. */
const noteAccepted = (session: Session, id: string): Promise<void> =>
  store(session, ['outbox', 'accepted'], ({ outbox, accepted }) =>
    outbox.some(({ payload }) => payload.id === id)
      ? { outbox: without(outbox, id), accepted: [...accepted, id] }
      : {},
  );

async function deliverInOrder(session: Session): Promise<void> {
  await reload(session);
  const heldBack = new Set<string>();
  for (const message of session.outbox) {
    const { id, conversationId } = message.payload;
    if (!session.isCurrent()) return;
    if (heldBack.has(conversationId)) continue;
    try {
      await post(session, message);
      await noteAccepted(session, id);
    } catch (error) {
      const reason = messageOf(error);
      if (isFinal(error)) {
        await giveUp(session, id, reason);
      } else {
        session.delays.set(id, reason);
        if (!AWAITING_DEVICES.has(reason)) return;
        heldBack.add(conversationId);
      }
    } finally {
      session.changed();
    }
  }
}

/**
 * Delivers what waits, oldest first. One window at a time does so: two would each seal a stale
 * message again, and the relay would refuse the second version as another message under a used id.
 */
export async function deliver(session: Session): Promise<void> {
  if (!mayReachNode() || session.outbox.length === 0) return;
  await navigator.locks.request(`wovent-messenger-outbox:${session.scope}`, () =>
    deliverInOrder(session),
  );
}

/** Why the oldest message that has been tried still waits; empty when none does. */
export function deliveryFailure({ outbox, delays }: Session): string {
  const reason = outbox.map(({ payload }) => delays.get(payload.id)).find(Boolean);
  return reason ? `Encrypted outbox delivery failed: ${reason}` : '';
}
