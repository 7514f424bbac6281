// What the member has begun to write, for each conversation. Like all texts of the messenger, drafts
// are kept in memory only, and the next member to sign in here never gets to see them.

import type { Owner } from '../surroundings.js';
import type { Conversation } from './conversations.js';

interface Draft {
  readonly orgId: string;
  readonly conversation: Conversation;
  readonly text: string;
}

export function createDrafts(owner: () => Owner) {
  const drafts = new Map<string, Draft>();
  let writer = '';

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

  function put(conversation: Conversation, text: string): void {
    if (text === '') own()?.delete(conversation.id);
    else {
      const { id, participants } = conversation;
      // Without its messages: they would stay in memory, and are needed only where there are none.
      const bare = { id, participants, date: '', messages: [] };
      own()?.set(id, { orgId: owner().orgId, conversation: bare, text });
    }
  }

  return {
    textIn,
    put,
    /** Leaves only what was written behind the text that has been sent. */
    sent(conversation: Conversation, text: string): void {
      const written = textIn(conversation);
      if (written.startsWith(text)) put(conversation, written.slice(text.length));
    },
    /** Where something is begun in the present organization. */
    conversations: (): readonly Conversation[] =>
      [...(own()?.values() ?? [])]
        .filter(({ orgId }) => orgId === owner().orgId)
        .map(({ conversation }) => conversation),
  };
}
