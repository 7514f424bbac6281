// The field in which a member types to the voice window. It shows a request that was sent, or one that is
// still being written, and nothing that they say or press takes the place of that one. Until VESK has
// answered it, it outlasts the window.

import { type DraftKeeper, findDrafts, openDraft } from '../../ui/drafts.js';
import { byId } from '../../ui/elements.js';
import { selectSettled } from '../next-request.js';
import type { Organization } from '../organization-names.js';
import type { HudSession } from '../vesk-standalone-session.js';

export function createTypedRequest(session: HudSession) {
  const field = byId('askText', HTMLTextAreaElement);
  let sent = '';
  /** Where the text was begun. The main window may change the organization before it is sent. */
  let origin: Organization | null = null;
  let draft: DraftKeeper | undefined;

  const holds = (request: string): boolean => field.value.trim() === request;
  const selectSent = selectSettled(field, () => holds(sent));

  function keep(): void {
    const typed = { request: field.value, organizationId: origin?.id ?? '' };
    draft?.keep({ typed: field.value.trim() === '' ? {} : typed, before: {} });
  }

  field.addEventListener('beforeinput', () => {
    const { selectionStart, selectionEnd, value } = field;
    if (selectionStart === 0 && selectionEnd === value.length) {
      origin = session.state().organization;
    }
  });
  field.addEventListener('input', keep);

  return {
    field,
    holds,
    originOf: (request: string): Organization | null => (holds(request) ? origin : null),

    /** The member has changed the organization here, under what they are typing. */
    moveAlong(): void {
      origin = null;
      if (!holds(sent)) keep();
    },

    /** Shows what the member who is signed in had left here. Returns whether that was anything. */
    async bringBack(): Promise<boolean> {
      const { user, organizations } = session.state();
      if (!user) return false;
      await findDrafts();
      // One for all organizations: the window may open in another one the next time.
      draft = openDraft({ userId: user.id, organizationId: '', about: 'voice window' });
      const { request = '', organizationId } = draft.found?.typed ?? {};
      field.value = request;
      origin = organizations.find(({ id }) => id === organizationId) ?? null;
      return request !== '';
    },

    /** Leaves nothing to see for the next member who signs in here. */
    clear(): void {
      draft?.release();
      draft = undefined;
      field.value = '';
      sent = '';
      origin = null;
    },

    /** An answer that was typed gives way to the request that it is for. */
    replace(answer: string, request: string, begunIn: Organization | null): void {
      if (!holds(answer)) return;
      field.value = request;
      origin = begunIn;
      keep();
    },

    /** What is typed next takes the place of a request that was sent from here. */
    showSent(request: string): void {
      if (holds(request)) sent = request;
      selectSent();
    },

    /**
     * It was answered or taken back.
     *
     * @param place where. Should it be sent again from another organization, VESK asks.
     */
    settle(request: string, place: Organization | null = session.state().organization): void {
      if (!holds(request)) return;
      origin = place;
      draft?.drop();
    },

    /** After a failure it may need only a change. */
    showUnsent(request: string): void {
      if (sent !== request) return;
      if (holds(request)) field.selectionStart = field.selectionEnd;
      sent = '';
    },
  };
}

export type TypedRequest = ReturnType<typeof createTypedRequest>;
