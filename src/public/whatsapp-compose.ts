// Writing a message that the member then reviews and sends in WhatsApp. Wovent hands over a draft
// and never learns what becomes of it.

import { html } from './markup.js';
import { elementOf } from './render.js';
import { textOf } from './text.js';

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
  const phone = textOf(draft.phone).replace(/[\s().+-]/g, '');
  if (phone !== '' && !PHONE.test(phone)) {
    throw new Error(
      'Optional WhatsApp recipient must be an international phone number, 7–15 digits',
    );
  }
  return `${CLICK_TO_CHAT}/${phone}?text=${encodeURIComponent(message)}`;
}

const DIALOG = html`<dialog class="dialog" aria-labelledby="whatsappTitle">
  <header class="dialog-header">
    <h2 id="whatsappTitle"></h2>
    <button type="button" class="round" aria-label="Close">✕</button>
  </header>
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
    <p class="message error" role="alert"></p>
    <div class="actions"><button class="primary">Open in WhatsApp for review</button></div>
  </form>
</dialog>`;

interface Composer {
  /** Shows the dialog with a fresh draft for an organization. */
  open(organization: string): void;
}

function createComposer(notify: (message: string) => void): Composer {
  const dialog = elementOf(DIALOG) as HTMLDialogElement;
  document.body.append(dialog);
  const part = <Kind extends Element>(selector: string, kind: new () => Kind): Kind => {
    const element = dialog.querySelector(selector);
    if (element instanceof kind) return element;
    throw new Error(`The message composer lacks its ${selector}`);
  };
  const title = part('h2', HTMLHeadingElement);
  const phone = part('input', HTMLInputElement);
  const message = part('textarea', HTMLTextAreaElement);
  const status = part('[role="alert"]', HTMLElement);

  part('header button', HTMLButtonElement).addEventListener('click', () => dialog.close());
  part('form', HTMLFormElement).addEventListener('submit', (event) => {
    event.preventDefault();
    let address: string;
    try {
      address = whatsappDraftURL({ phone: phone.value, message: message.value });
    } catch (error) {
      status.textContent = error instanceof Error ? error.message : textOf(error);
      return;
    }
    window.open(address, '_blank', 'noopener,noreferrer');
    dialog.close();
    notify('WhatsApp draft requested. Review and send the message in WhatsApp.');
  });

  return {
    open(organization) {
      title.textContent = `WhatsApp · ${organization}`;
      phone.value = '';
      message.value = `${organization} — message from the team:\n`;
      status.textContent = '';
      dialog.showModal();
      message.focus();
    },
  };
}

/** Makes the top bar's button open the composer. */
export function setupWhatsAppComposer({
  workspace,
  notify,
}: {
  readonly workspace: () => { readonly name: string } | null;
  readonly notify: (message: string) => void;
}): void {
  let composer: Composer | undefined;
  document.getElementById('whatsappButton')?.addEventListener('click', () => {
    composer ??= createComposer(notify);
    composer.open(workspace()?.name || 'Wovent');
  });
}
