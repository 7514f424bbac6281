// What the member has begun to write, for each conversation. The next member to sign in here never gets
// to see it. It is kept until the next time that the page is open, since a phone's system ends hidden pages
// without asking anybody. Like the device's own keys, the key of a draft can be used in this browser profile
// alone, and only ciphertext is stored beside it.

import { noteOnlyCopy } from '../../ui/occupied.js';
import type { SealedDraft } from '../messenger-storage.js';
import type { Owner } from '../surroundings.js';
import { type Conversation, conversationIdOf, conversationOf } from './conversations.js';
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
async function storeDraft(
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

interface Draft {
  readonly orgId: string;
  readonly conversation: Conversation;
  readonly text: string;
}

export function createDrafts(owner: () => Owner, session: () => Session | null) {
  const drafts = new Map<string, Draft>();
  let writer = '';
  let keeping = Promise.resolve();

  /** The drafts of whoever is signed in; none while nobody is. */
  function own(): Map<string, Draft> | null {
    const { userId } = owner();
    if (userId === '') return null;
    if (userId !== writer) drafts.clear();
    writer = userId;
    return drafts;
  }

  const textIn = (conversation: Conversation | null): string =>
    (conversation && own()?.get(conversation.id)?.text) ?? '';

  function hold({ id, participants }: Conversation, text: string): void {
    // Without its messages: they would stay in memory, and are needed only where there are none.
    const conversation = { id, participants, date: '', messages: [] };
    own()?.set(id, { orgId: owner().orgId, conversation, text });
  }

  /** Stores the drafts one after another; of those that wait, only the newest of each place counts. */
  function keep(conversation: Conversation): void {
    const writing = session();
    const text = textIn(conversation);
    const keepNewest = async (): Promise<void> => {
      if (writing && textIn(conversation) === text) await storeDraft(writing, conversation, text);
    };
    // On a full device, a draft lasts as long as the page.
    keeping = keeping.then(keepNewest).catch(noteOnlyCopy);
  }

  function put(conversation: Conversation, text: string): void {
    if (text === '') own()?.delete(conversation.id);
    else hold(conversation, text);
    keep(conversation);
  }

  return {
    textIn,
    put,
    /** Leaves only what was written behind the text that has been sent. */
    sent(conversation: Conversation, text: string): void {
      const written = textIn(conversation);
      if (written.startsWith(text)) put(conversation, written.slice(text.length));
    },
    /** Takes up what an earlier page left. */
    async takeUp(opened: Session): Promise<void> {
      for (const draft of opened.drafts) {
        const text = await unsealDraft(draft).catch(() => '');
        const conversation = conversationOf([], opened.orgId, draft.participants);
        if (opened.isCurrent() && text !== '' && textIn(conversation) === '') {
          hold(conversation, text);
        }
      }
    },
    /** Where something is begun in the present organization. */
    conversations: (): readonly Conversation[] =>
      [...(own()?.values() ?? [])]
        .filter(({ orgId }) => orgId === owner().orgId)
        .map(({ conversation }) => conversation),
  };
}
