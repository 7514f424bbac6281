// What a member types to VESK outlasts the dialog and the page until it is answered.

import type { PageDialog } from '../../ui/dialogs.js';
import { openDraft, placeOfDialog } from '../../ui/drafts.js';
import { typingAround } from '../../ui/typing.js';

const placeOfRequest = () => placeOfDialog('vesk', 'VESK · Voice Assistant');

/**
 * Brings back what the member had left in the field, and makes the function that sends what is in it.
 * Somebody may leave the dialog while VESK is at work, so a request that was sent no longer counts as
 * typed. One that got no answer does again.
 */
export function keepRequest(
  dialog: PageDialog,
  message: HTMLTextAreaElement,
): (send: (request: string) => Promise<boolean>) => Promise<void> {
  dialog.keepDraft(placeOfRequest());
  return async (send) => {
    const [place, request] = [placeOfRequest(), message.value];
    void typingAround(message)?.saving(() => true);
    const isAnswered = await send(request);
    if (isAnswered || !place) return;
    const draft = openDraft(place);
    draft.keep({ typed: { [message.name]: request }, before: {} });
    draft.release();
    if (!message.isConnected || message.value !== request) return;
    message.value = '';
    dialog.keepDraft(place);
  };
}
