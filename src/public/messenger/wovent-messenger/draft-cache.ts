// Keeps what the member has begun to write until the next time that the page is open, since a phone's
// system ends hidden pages without asking anybody. Like the device's own keys, the key of a draft can be
// used in this browser profile alone, and only ciphertext is stored beside it.

import type { SealedDraft } from '../messenger-storage.js';
import { type Conversation, conversationIdOf } from './conversations.js';
import { type Session, store } from './session.js';

const CIPHER = { name: 'AES-GCM', length: 256 } as const;
const IV_BYTES = 12;

async function seal({ participants }: Conversation, text: string): Promise<SealedDraft> {
  const key = await crypto.subtle.generateKey(CIPHER, false, ['encrypt', 'decrypt']);
  const iv = crypto.getRandomValues(new Uint8Array(IV_BYTES));
  const data = await crypto.subtle.encrypt({ ...CIPHER, iv }, key, new TextEncoder().encode(text));
  return { participants, key, iv, data };
}

/** Stores the draft of a conversation in place of the earlier one; an empty text removes it. */
export async function storeDraft(
  session: Session,
  conversation: Conversation,
  text: string,
): Promise<void> {
  const sealed = text === '' ? [] : [await seal(conversation, text)];
  await store(session, ['drafts'], ({ drafts }) => ({
    drafts: [
      ...drafts.filter(
        ({ participants }) => conversationIdOf(session.orgId, participants) !== conversation.id,
      ),
      ...sealed,
    ],
  }));
}

export async function unsealDraft({ key, iv, data }: SealedDraft): Promise<string> {
  return new TextDecoder().decode(await crypto.subtle.decrypt({ ...CIPHER, iv }, key, data));
}
