// Which part of a long conversation is shown: its end, and as much before that as the member has
// scrolled up to.

import type { MessageRecord } from '../messenger-storage.js';
import type { Conversation } from './conversations.js';

/** How many messages are shown at first, and how many more each time the top comes near. */
export const PART = 150;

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

/** How far the member has scrolled in a box that scrolls from its end. */
export function placeIn(box: Element): 'end' | 'top' | 'between' {
  const above = box.scrollHeight - box.clientHeight + box.scrollTop;
  // One screen ahead, so that the earlier messages are there when the member gets to them.
  if (above < box.clientHeight) return 'top';
  return box.scrollTop > -1 ? 'end' : 'between';
}
