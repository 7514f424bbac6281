// What a member types to VESK outlasts the page until it is sent, and again when it got no answer.

import type { PageDialog } from '../../ui/dialogs.js';
import { openDraft, placeOfDialog } from '../../ui/drafts.js';
import { typingAround } from '../../ui/typing.js';

const placeOfRequest = () => placeOfDialog('vesk', 'VESK · Voice Assistant');

/** Brings back what the member had left in the field, and keeps what they type there from now on. */
export function keepRequest(dialog: PageDialog, message: HTMLTextAreaElement) {
  dialog.keepDraft(placeOfRequest());
  return {
    /**
     * Shows the request that is being sent. Somebody may leave the dialog while VESK is at work, so it no
     * longer counts as typed. For one that gets no answer, call the result: then it does again.
     */
    send(request: string): () => void {
      const sentFrom = placeOfRequest();
      message.value = request;
      void typingAround(message)?.saving(() => true);
      return () => {
        const isShown = message.value === request;
        const place = isShown ? placeOfRequest() : sentFrom;
        if (!place) return;
        const draft = openDraft(place);
        draft.keep({ typed: { [message.name]: request }, before: {} });
        draft.release();
        if (!isShown) return;
        message.value = '';
        dialog.keepDraft(place);
      };
    },

    /** Follows a change of organization. What was typed stays with the one that it was meant for. */
    follow(): void {
      // In an open dialog it is the request that has changed the organization.
      if (!dialog.element.open) message.value = '';
      dialog.keepDraft(placeOfRequest());
    },
  };
}
