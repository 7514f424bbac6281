// Fetches what the relay holds for this member, and opens it.

import { messageOf } from '../../common/text.js';
import type { ReceivedMessage, StoredMessage } from '../message-format.js';
import { openMessengerMessage, UNVERIFIABLE } from '../messenger-crypto.js';
import type { MessageRecord } from '../messenger-storage.js';
import { conversationsOf } from './conversations.js';
import { loadPeople } from './enrolment.js';
import { findLost } from './lost-messages.js';
import { identitiesOf, type Opened, rosterDevice, type Session, store } from './session.js';
import { shownMessages } from './thread.js';

/** Enough pages to fetch everything that a full relay holds. */
const MOST_PAGES = 60;
const OPENED_AT_ONCE = 150;
const KEY_UNAVAILABLE: Opened = { failure: 'Sender device key unavailable on this device' };

async function fetchPages(session: Session) {
  const fetched = new Map<string, ReceivedMessage>();
  let { cursor, mark } = session;
  // Without its mark, a cursor can't show whether the node was restored from a backup since.
  // Messages may have been missed then, so everything is fetched again.
  if (mark === '') cursor = 0;
  let isFromStart = cursor === 0;
  for (let pages = 0; pages < MOST_PAGES; pages += 1) {
    const page = await session.relay.inbox(cursor, mark);
    // Whoever has read something else than the relay holds now is sent back to the start.
    if (page.cursor < cursor) isFromStart = true;
    ({ cursor, mark } = page);
    for (const message of page.messages) fetched.set(message.payload.id, message);
    if (cursor >= page.total) break;
  }
  return { fetched, position: { cursor, mark }, isFromStart };
}

/** Completes with whether the relay has lost something since this device last asked. */
export async function fetchInbox(session: Session): Promise<boolean> {
  const expected = session.accepted;
  const { fetched, position, isFromStart } = await fetchPages(session);
  const isReadAgain = isFromStart && session.cursor > 0;
  // A backup can end just where this device has read. Only what it has sent since is missing then.
  const missing = expected.filter((id) => !fetched.has(id));
  const isRestored = isReadAgain || missing.length > 0;
  if (fetched.size === 0 && position.mark === session.mark && !isRestored) return false;
  const lost = isReadAgain ? findLost(session, fetched) : [...session.lost, ...missing];
  const read = isRestored ? { ...position, lost } : position;
  const deviceOf = ({ payload }: StoredMessage) => rosterDevice(session, payload.senderDeviceId);
  // Somebody may have joined, or enrolled a device, since these lists were loaded.
  if (![...fetched.values()].every(deviceOf)) await loadPeople(session);

  const recordOf = (message: ReceivedMessage): MessageRecord => {
    const { payload, signature, senderUserId, serverReceivedAt } = message;
    // The roster lacks devices that were revoked since, and those of people who have left.
    const senderDevice = deviceOf(message) ?? message.senderDevice;
    return { payload, signature, senderUserId, senderDevice, serverReceivedAt };
  };
  const newTo = (records: readonly MessageRecord[]): ReceivedMessage[] => {
    const known = new Set(records.map(({ payload }) => payload.id));
    return [...fetched.values()].filter(({ payload }) => !known.has(payload.id));
  };
  // A message of the member's own that the relay holds was delivered, even if the relay's answer
  // was lost.
  const isWronglyRefused = ({ payload, refusal }: MessageRecord): boolean =>
    refusal !== undefined && fetched.has(payload.id);
  const stillWaiting = ({ outbox, accepted }: Pick<Session, 'outbox' | 'accepted'>) => ({
    outbox: outbox.filter(({ payload }) => !fetched.has(payload.id)),
    accepted: accepted.filter((id) => !fetched.has(id) && !expected.includes(id)),
  });

  if (newTo(session.messages).length === 0 && !session.messages.some(isWronglyRefused)) {
    await store(session, ['outbox', 'accepted'], (stored) => ({
      ...stillWaiting(stored),
      ...read,
    }));
    return isRestored;
  }
  const kinds = ['messages', 'outbox', 'accepted', 'identity', 'retired'] as const;
  await store(session, kinds, ({ messages, ...stored }) => ({
    messages: [
      ...messages.map((record) =>
        isWronglyRefused(record) ? { ...record, refusal: undefined } : record,
      ),
      ...newTo(messages).map(recordOf),
    ],
    ...stillWaiting(stored),
    ...read,
  }));
  return isRestored;
}

const senderDeviceOf = (session: Session, record: MessageRecord) =>
  rosterDevice(session, record.payload.senderDeviceId) ?? record.senderDevice;

async function open(session: Session, record: MessageRecord): Promise<Opened> {
  const senderDevice = senderDeviceOf(session, record);
  if (!senderDevice) return KEY_UNAVAILABLE;
  // The sender's name is not signed; only the device that it comes with is.
  if (senderDevice.userId !== record.senderUserId) return { failure: UNVERIFIABLE };
  const identity =
    identitiesOf(session).find((own) =>
      record.payload.envelopes.some(({ deviceId }) => deviceId === own.deviceId),
    ) ?? session.identity;
  try {
    const organizationId = session.orgId;
    return { text: await openMessengerMessage({ record, organizationId, identity, senderDevice }) };
  } catch (error) {
    // A failed decryption has no message in some browsers.
    return { failure: messageOf(error) || UNVERIFIABLE };
  }
}

const endOfEach = (session: Session): readonly MessageRecord[] =>
  conversationsOf(session).flatMap((conversation) => shownMessages(conversation, null));

/**
 * Opens each of these messages once, the newest first, and any again when its missing key has turned
 * up. A device can hold years of messages, so by default it opens those that a click can show.
 */
export async function openMessages(
  session: Session,
  records: readonly MessageRecord[] = endOfEach(session),
): Promise<void> {
  const wanted = new Set(records.map(({ payload }) => payload.id));
  const due = session.messages.filter((record) => {
    const outcome = session.opened.get(record.payload.id);
    return outcome === undefined
      ? wanted.has(record.payload.id)
      : outcome === KEY_UNAVAILABLE && senderDeviceOf(session, record);
  });
  for (const { payload } of due) session.opened.set(payload.id, null);
  while (due.length > 0 && session.isCurrent()) {
    await Promise.all(
      due.splice(-OPENED_AT_ONCE).map(async (record) => {
        session.opened.set(record.payload.id, await open(session, record));
      }),
    );
    session.changed();
  }
}
