// The dialog in which a member with a temporary password has to choose a new one.

import { tryPasswordForms } from '../../common/password-forms.js';
import { messageOf } from '../../common/text.js';
import { createDialog, lineWriter, onSubmit } from '../../ui/dialogs.js';
import { html } from '../../ui/markup.js';
import { statusOf } from '../../ui/node-calls.js';
import { newPasswordFields, readNewPassword } from './new-password.js';
import type { Session } from './session.js';

const CONTENT = html`<p class="muted">
    Change your first-login password before entering your organizations.
  </p>
  <form class="stack">
    <label class="field">
      <span>Temporary password</span>
      <input type="password" name="currentPassword" autocomplete="current-password" required />
    </label>
    ${newPasswordFields('New password', 'Confirm password')}
    <div class="actions">
      <button class="primary">Change password</button>
      <p class="message error" role="alert"></p>
    </div>
  </form>`;

/** Makes the function that insists on a new password; `changed` runs once it has been set. */
export function createPasswordChange(session: Session, changed: () => Promise<void>): () => void {
  let required = false;
  /** The new password that the node may have, since its answer was lost. */
  let unanswered: unknown;

  const prepare = () => {
    const dialog = createDialog('passwordChangeDialog');
    dialog.fill('Secure your Wovent account', CONTENT);
    dialog.element.setAttribute('closedby', 'none');
    // Browsers that don't support `closedby` yet close the dialog on Escape, so it is opened again.
    dialog.element.addEventListener('close', () => {
      if (required) dialog.open();
    });
    const form = dialog.part('form', HTMLFormElement);
    const current = dialog.part('[name="currentPassword"]', HTMLInputElement);
    onSubmit(form, lineWriter(dialog.part('[role="alert"]', HTMLElement)), async () => {
      const newPassword = readNewPassword(form, 'Passwords do not match');
      await tryPasswordForms(
        current.value,
        (currentPassword) =>
          session.request('/api/auth/password', 'POST', { currentPassword, newPassword }),
        (error) => messageOf(error) === 'Current password incorrect',
      ).catch(async (error: unknown) => {
        if (statusOf(error) === 0) unanswered ??= newPassword;
        // The node then refuses the temporary password, and this dialog can't be closed.
        if (unanswered !== newPassword || (await session.read()).user.mustChangePassword)
          throw error;
      });
      unanswered = undefined;
      form.reset();
      required = false;
      dialog.close();
      await changed();
    });
    return dialog;
  };
  let dialog: ReturnType<typeof prepare> | undefined;

  return () => {
    required = true;
    dialog ??= prepare();
    dialog.open();
  };
}
