// Typing a new password twice, so that a slip of the finger is noticed.

import { html, type Markup } from '../../ui/markup.js';

const passwordField = (name: string, label: string): Markup => html`<label class="field">
  <span>${label}</span>
  <input
    type="password"
    name="${name}"
    minlength="12"
    maxlength="256"
    autocomplete="new-password"
    required
  />
</label>`;

export const newPasswordFields = (label: string, confirmationLabel: string): Markup =>
  html`${passwordField('newPassword', label)} ${passwordField('confirmation', confirmationLabel)}`;

/** The new password in a form. Throws an error with the given text when the two entries differ. */
export function readNewPassword(form: HTMLFormElement, refusal: string): unknown {
  const fields = new FormData(form);
  const password = fields.get('newPassword');
  if (password !== fields.get('confirmation')) throw new Error(refusal);
  return password;
}
