// Writing a message that the member then reviews and sends in WhatsApp. Wovent hands over a draft
// and never learns what becomes of it.

import { textOf } from '../common/text.js';
import {
  CLOSE_BUTTON,
  createDialog,
  lineWriter,
  onSubmit,
  type PageDialog,
} from '../ui/dialogs.js';
import { html } from '../ui/markup.js';
import type { Say } from '../ui/page.js';

/** The messaging service's own address for drafts. */
const CLICK_TO_CHAT = 'https://wa.me';
const MESSAGE_LENGTH = 1200;
const PHONE = /^[1-9]\d{6,14}$/;
// A lone half of a character can't be written into an address either.
// oxlint-disable-next-line no-control-regex -- control characters are what it looks for
const UNREADABLE = /[\u0000-\u0008\u000b\u000e-\u001f\p{Surrogate}]/u;

/** The address that opens a draft in WhatsApp. */
export function whatsappDraftURL(draft: {
  readonly phone?: unknown;
  readonly message?: unknown;
}): string {
  const message = textOf(draft.message).trim();
  if (message === '' || message.length > MESSAGE_LENGTH || UNREADABLE.test(message)) {
    throw new Error('Enter a message of 1–1200 readable characters');
  }
  // In "+49 (0)171 …" the zero is dialled only within the country. With it, it is somebody else's number.
  const phone = textOf(draft.phone)
    .replace(/(?<=\d\s*)\(0\)/, '')
    .replace(/[\s().+-]/g, '');
  if (phone !== '' && !PHONE.test(phone)) {
    throw new Error(
      'Optional WhatsApp recipient must be an international phone number, 7–15 digits',
    );
  }
  return `${CLICK_TO_CHAT}/${phone}?text=${encodeURIComponent(message)}`;
}

const CONTENT = html`${CLOSE_BUTTON}
  <p class="muted">
    This opens the WhatsApp application for you to review and send a message. Wovent and VESK cannot
    read your chats or send messages without separately authorized Meta Business access.
  </p>
  <form class="stack">
    <label class="field">
      <span>Recipient phone (optional, with country code)</span>
      <input type="tel" name="phone" autocomplete="tel" placeholder="e.g. 15551234567" />
    </label>
    <label class="field">
      <span>Message</span>
      <textarea name="message" rows="5" maxlength="${MESSAGE_LENGTH}" required></textarea>
    </label>
    <p class="panel caution">
      Do not include youth health information, private membership records or personal contact lists
      in unapproved chats. A Scouter must review group communications.
    </p>
    <div class="actions">
      <button class="primary">Open in WhatsApp for review</button>
      <p class="message error" role="alert"></p>
    </div>
  </form>`;

/** Makes the top bar's button open the composer. */
export function setupWhatsAppComposer({
  workspace,
  notify,
}: {
  readonly workspace: () => { readonly name: string } | null;
  readonly notify: Say;
}): void {
  let dialog: PageDialog | undefined;

  function open(): void {
    dialog ??= createDialog('whatsappDialog', { emptiesOnClose: true });
    const { fill, part, close } = dialog;
    const organization = workspace()?.name || 'Wovent';
    fill(`WhatsApp · ${organization}`, CONTENT);
    const phone = part('input', HTMLInputElement);
    const message = part('textarea', HTMLTextAreaElement);
    const say = lineWriter(part('[role="alert"]', HTMLElement));
    onSubmit(part('form', HTMLFormElement), say, async () => {
      const address = whatsappDraftURL({ phone: phone.value, message: message.value });
      window.open(address, '_blank', 'noopener,noreferrer');
      close();
      notify('WhatsApp draft requested. Review and send the message in WhatsApp.');
    });
    message.value = `${organization} — message from the team:\n`;
    dialog.open();
    message.focus();
  }

  document.getElementById('whatsappButton')?.addEventListener('click', open);
}
