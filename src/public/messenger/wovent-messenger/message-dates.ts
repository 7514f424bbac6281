// The dates of the member's own messages: by the relay's clock, as far as this page knows it.

import type { SignedMessengerMessage } from '../message-format.js';
import { conversationIdOf, conversationsOf } from './conversations.js';
import type { Session } from './session.js';

/** How far a date may be off before its message is sealed again with the right one. */
const TOLERANCE_MS = 5000;

const dateText = (instant: number): string => new Date(instant).toISOString();

/** The date of a message that is written now to these members. */
export function dateForNew(session: Session, recipientUserIds: readonly string[]): string {
  const now = session.clock.now();
  const conversationId = conversationIdOf(session.orgId, [...recipientUserIds, session.userId]);
  const last = conversationsOf(session).find(({ id }) => id === conversationId);
  // An answer stands below its question, though the clocks may differ by a second.
  const next = Date.parse(last?.date ?? '') + 1;
  return dateText(next > now && next < now + TOLERANCE_MS ? next : now);
}

/**
 * When a sealed message was written, by all that is known now. One that was written before this page
 * had an answer from the relay bears the time of the device's own clock, and none was written in the
 * future.
 */
export function rightDate(
  { clock, messages }: Session,
  { payload: { id, createdAt } }: SignedMessengerMessage,
): string {
  const dated = Date.parse(createdAt);
  const record = messages.findLast(({ payload }) => payload.id === id);
  const isByDevice = Math.abs(dated - Date.parse(record?.serverReceivedAt ?? '')) < 1000;
  const right = Math.min(isByDevice ? dated + clock.behind() : dated, clock.now());
  return Math.abs(right - dated) > TOLERANCE_MS ? dateText(right) : createdAt;
}
