// What the member has begun to write, for each conversation. The next member to sign in here never gets
// to see it.

import { noteOnlyCopy } from '../../ui/occupied.js';
import type { Owner } from '../surroundings.js';
import { type Conversation, conversationOf } from './conversations.js';
import { storeDraft, unsealDraft } from './draft-cache.js';
import type { Session } from './session.js';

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
