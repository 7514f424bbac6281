// What the vault's dialogs have in common. None of them outlives its closing, so that nothing of
// a record stays in the page.

import { createDialog, lineWriter, onSubmit, type PageDialog } from '../../ui/dialogs.js';
import { html, type Markup } from '../../ui/markup.js';
import { statusOf } from '../../ui/node-calls.js';
import type { AccountApi, Say } from '../../ui/page.js';
import { sayShortest } from '../../ui/shortest.js';
import { LONGEST_CONTENT, TITLE_LENGTH } from '../record-rules.js';

const DIALOG = 'vaultDialog';

/** The vault of the organization that was open when a dialog opened. */
export interface VaultAccess {
  readonly organizationId: string;
  readonly organizationName: string;
  readonly userId: string;
  readonly recordsPath: string;
  readonly request: AccountApi['request'];
  readonly notify: Say;
  /** Whether the same member still has that organization open. */
  isCurrent(): boolean;
  /** Says what was done and loads the list again. */
  changed(message: string): void;
}

export type VaultDialog = ReturnType<typeof openVaultDialog>;

export const STATUS_LINE = html`<p class="message error" role="alert"></p>`;

export function closeVaultDialog(): void {
  const dialog = document.querySelector<HTMLDialogElement>(`#${DIALOG}`);
  dialog?.close();
  dialog?.remove();
}

export function openVaultDialog(title: string, content: Markup) {
  closeVaultDialog();
  const dialog = createDialog(DIALOG, { isProtected: true });
  dialog.element.addEventListener('close', () => dialog.element.remove());
  dialog.fill(title, content);
  dialog.open();
  return {
    ...dialog,
    say: (message: string): void => lineWriter(dialog.part('[role="alert"]', HTMLElement))(message),
  };
}

/**
 * Saves a record whenever its form is submitted. After a new sign-in nothing brings the typed text back, and
 * what the page says about that stands behind the dialog.
 */
export function onSave(dialog: VaultDialog, save: () => Promise<unknown>): void {
  onSubmit(dialog.part('form', HTMLFormElement), dialog.say, () =>
    save().catch((error: unknown) => {
      if (statusOf(error) !== 401) {
        return sayShortest('A title', TITLE_LENGTH.min, valueOf(dialog, 'title'))(error);
      }
      throw new Error(
        'Your session has ended. Copy what you have typed, then reload this page and sign in again.',
      );
    }),
  );
}

/** The browser neither remembers what is typed here nor sends it away to have it checked. */
const PRIVATE = html`autocomplete="off" spellcheck="false"`;

export const titleField = (title = '', readOnly = false): Markup => html`<label class="field">
  <span>Title</span>
  <textarea class="one-line" name="title" rows="2" required maxlength="${TITLE_LENGTH.max}" ${PRIVATE} ${readOnly && html`readonly`}>${title}</textarea>
</label>`;

export const contentField = (content = '', readOnly = false): Markup => html`<label class="field">
  <span>Private content</span>
  <textarea name="content" rows="9" required maxlength="${LONGEST_CONTENT}" ${PRIVATE} ${readOnly && html`readonly`}>${content}</textarea>
</label>`;

/** What a dialog's field holds now. */
export const valueOf = (dialog: PageDialog, name: string): string =>
  dialog.element.querySelector<HTMLInputElement>(`[name="${name}"]`)?.value ?? '';
