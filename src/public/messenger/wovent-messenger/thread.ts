// Which part of a long conversation is shown: its end, and as much before that as the member has
// scrolled up to.

import type { MessageRecord } from '../messenger-storage.js';
import type { Conversation } from './conversations.js';

/** How many messages are shown at first, and how many more each time the top comes near. */
export const PART = 150;
/** On its way for so long, a message has waited for a connection. */
const LATE_MS = 60_000;

/**
 * @param oldest the id of the first message that the member has scrolled up to. A count would not do:
 *   with each new message, the first one would go while it is being read.
 */
export function shownMessages(
  { messages }: Conversation,
  oldest: string | null,
): readonly MessageRecord[] {
  const end = messages.slice(-PART);
  if (oldest === null) return end;
  const first = messages.findIndex(({ payload }) => payload.id === oldest);
  return first === -1 || first > messages.length - PART ? end : messages.slice(first);
}

/** The part before the one that is shown; empty at the beginning of the conversation. */
export function earlierMessages(
  conversation: Conversation,
  oldest: string | null,
): readonly MessageRecord[] {
  const { messages } = conversation;
  const first = messages.length - shownMessages(conversation, oldest).length;
  return messages.slice(Math.max(0, first - PART), first);
}

/**
 * The message that arrived last, if others stand below it because it was written long before. Nobody
 * would look for it there.
 */
export function lateArrival({ messages }: Conversation, userId: string): MessageRecord | undefined {
  // A device dates the arrival of its own messages by its own clock.
  const arrivalOf = ({ senderUserId, payload, serverReceivedAt }: MessageRecord): number =>
    Date.parse(senderUserId === userId ? payload.createdAt : serverReceivedAt);
  let [latest, latestAt] = [messages.at(-1), -Infinity];
  for (const record of messages.toReversed()) {
    const at = arrivalOf(record);
    if (at > latestAt) [latest, latestAt] = [record, at];
  }
  const isLate = latest && latestAt - Date.parse(latest.payload.createdAt) > LATE_MS;
  return isLate && latest !== messages.at(-1) ? latest : undefined;
}

/** How far the member has scrolled in a box that scrolls from its end. */
export function placeIn(box: Element): 'end' | 'top' | 'between' {
  const above = box.scrollHeight - box.clientHeight + box.scrollTop;
  // One screen ahead, so that the earlier messages are there when the member gets to them.
  if (above < box.clientHeight) return 'top';
  return box.scrollTop > -1 ? 'end' : 'between';
}
