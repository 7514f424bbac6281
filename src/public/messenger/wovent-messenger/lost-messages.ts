// Messages that the relay lost when its node was restored from an older copy. Their readers may not
// have fetched them yet, so every member's devices hand in that member's own again, unchanged.
//
// Nothing is sealed anew: a device that was added since must not get to read what was written before.

import { messageOf } from '../../common/text.js';
import {
  MOST_MS_OLD,
  MOST_STORED_MESSAGES,
  REFUSED,
  type StoredMessage,
} from '../message-format.js';
import type { MessageRecord } from '../messenger-storage.js';
import { isFinal } from './outbox.js';
import { devicesOf, type Session, store } from './session.js';

const LOST = 'the node lost this message when it was restored from an older copy, and';
const SEND_AGAIN = 'Send it again if it hasn’t been read.';

/** Why a message can't be handed in as it is, by what the relay answers. */
const REASONS = new Map<string, string>([
  [REFUSED.staleEnvelopes, `${LOST} somebody in this chat has a new device since. ${SEND_AGAIN}`],
  [REFUSED.strangerAddressed, `${LOST} somebody in this chat has left since. ${SEND_AGAIN}`],
]);

/** What the relay holds against a message. None of it changes while the message stays the same. */
const REFUSALS = new Set<string>(Object.values(REFUSED));

const writtenAt = ({ payload }: MessageRecord): number => Date.parse(payload.createdAt);

const oldestAccepted = ({ clock }: Session): number => clock.now() - MOST_MS_OLD;

/**
 * A restored relay lacks its newest messages; one that somebody has emptied to make room lacks its
 * oldest. So what was written before a message that the relay has kept was taken out on purpose, and
 * so was everything if nothing is left of a relay that was rather full.
 */
function emptiedUntil(
  { messages, cursor }: Session,
  held: ReadonlyMap<string, StoredMessage>,
): number {
  // One that was lost and handed in again has arrived anew.
  const kept = messages.filter(
    ({ payload, serverReceivedAt }) => held.get(payload.id)?.serverReceivedAt === serverReceivedAt,
  );
  if (kept.length === 0) return cursor > MOST_STORED_MESSAGES / 2 ? Infinity : -Infinity;
  return kept.reduce(
    (first, { serverReceivedAt }) => Math.min(first, Date.parse(serverReceivedAt)),
    Infinity,
  );
}

/**
 * The member's own messages that the relay should have and hasn't.
 *
 * @param held all messages of this member that the relay has
 */
export function findLost(
  session: Session,
  held: ReadonlyMap<string, StoredMessage>,
): readonly string[] {
  const { messages, outbox, userId } = session;
  const queued = new Set(outbox.map(({ payload }) => payload.id));
  const missing = messages.filter(
    ({ payload: { id }, senderUserId, refusal }) =>
      senderUserId === userId && refusal === undefined && !held.has(id) && !queued.has(id),
  );
  if (missing.length === 0) return [];
  const since = Math.max(emptiedUntil(session, held), oldestAccepted(session));
  return missing.filter((record) => writtenAt(record) > since).map(({ payload }) => payload.id);
}

/**
 * Whether the message waits for a device that the restored relay doesn't know any more. It registers
 * again as soon as its owner opens the messenger there.
 */
function isAwaitingDevice(session: Session, record: MessageRecord): boolean {
  const { envelopes, recipientUserIds } = record.payload;
  const devices = devicesOf(session, [session.userId, ...recipientUserIds]);
  const isSealedFor = (id: string): boolean => envelopes.some(({ deviceId }) => deviceId === id);
  const isMember = (id: string): boolean => session.members.some((member) => member.id === id);
  return (
    devices.length < envelopes.length &&
    devices.every(({ deviceId }) => isSealedFor(deviceId)) &&
    recipientUserIds.every(isMember) &&
    writtenAt(record) > oldestAccepted(session)
  );
}

async function handInEach(session: Session): Promise<void> {
  const lost = new Set(session.lost);
  const accepted = new Set<string>();
  const refusals = new Map<string, string>();
  try {
    for (const record of session.messages.filter(({ payload }) => lost.has(payload.id))) {
      if (!session.isCurrent()) return;
      if (isAwaitingDevice(session, record)) continue;
      try {
        await session.relay.post(record);
        accepted.add(record.payload.id);
      } catch (error) {
        const reason = messageOf(error);
        if (!isFinal(error) && !REFUSALS.has(reason)) return;
        refusals.set(record.payload.id, REASONS.get(reason) ?? reason);
      }
    }
  } finally {
    const remaining = ({ lost }: Pick<Session, 'lost'>) =>
      lost.filter((id) => !accepted.has(id) && !refusals.has(id));
    if (refusals.size > 0) {
      await store(session, ['lost', 'messages'], ({ messages, ...stored }) => ({
        lost: remaining(stored),
        messages: messages.map((record) => {
          const refusal = refusals.get(record.payload.id);
          return refusal === undefined ? record : { ...record, refusal };
        }),
      }));
    } else if (accepted.size > 0) {
      await store(session, ['lost'], (stored) => ({ lost: remaining(stored) }));
    }
    session.changed();
  }
}

/**
 * Hands in what the relay has lost. Whatever can't be delivered now is tried again after the next
 * exchange with the relay.
 */
export async function handInLost(session: Session): Promise<void> {
  if (session.lost.length === 0) return;
  // New messages don't wait for this, and a second window has no need to do the same.
  await navigator.locks.request(
    `wovent-messenger-lost:${session.scope}`,
    { ifAvailable: true },
    (lock) => (lock ? handInEach(session) : undefined),
  );
}
