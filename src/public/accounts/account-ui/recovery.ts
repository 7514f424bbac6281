// Setting a new password with a one-time code, which whoever runs the node has made.

import organizations from '../../organizations.json' with { type: 'json' };
import { createDialog, lineWriter, onSubmit, whenClosed } from '../../ui/dialogs.js';
import { html } from '../../ui/markup.js';
import { callNode, statusOf } from '../../ui/node-calls.js';
import { newPasswordFields, readNewPassword } from './new-password.js';
import type { Session } from './session.js';
import type { SignInPanel } from './sign-in-panel.js';

const CONTENT = html`<p class="muted">
    Enter the one-time verification code delivered to your registered email. Your organization
    memberships and encrypted data remain unchanged. Codes expire and cannot be reused.
  </p>
  <p>Ask whoever runs Wovent’s node for the code.</p>
  <form class="stack">
    <label class="field">
      <span>Email</span>
      <input type="email" name="email" autocomplete="username" required />
    </label>
    <label class="field">
      <span>One-time email recovery code</span>
      <input
        name="recoveryCode"
        minlength="43"
        maxlength="43"
        autocomplete="one-time-code"
        autocapitalize="none"
        spellcheck="false"
        required
      />
    </label>
    ${newPasswordFields('New password (12+ characters)', 'Confirm new password')}
    <div class="actions">
      <button type="button" class="quiet" data-dialog-action="close">Cancel</button>
      <button class="primary">Verify code and change password</button>
      <p class="message error" role="alert"></p>
    </div>
  </form>`;

function prepare(panel: SignInPanel, session: Pick<Session, 'user'>) {
  const dialog = createDialog('recoveryDialog');
  dialog.fill('Recover Wovent account', CONTENT);
  const form = dialog.part('form', HTMLFormElement);
  const email = dialog.part('[name="email"]', HTMLInputElement);
  const code = dialog.part('[name="recoveryCode"]', HTMLInputElement);
  const say = lineWriter(dialog.part('[role="alert"]', HTMLElement));
  // Whoever finds an unused code here can take the account with a password of their own.
  whenClosed(dialog.element, () => form.reset());

  /** The same until something else is typed: sent again after a lost answer, the code would be used up. */
  let name = '';
  const beginCall = (): void => {
    name = crypto.randomUUID();
  };
  beginCall();
  form.addEventListener('input', beginCall);

  // A code is often copied with the blanks around it, which would make it too long.
  code.addEventListener('change', () => {
    code.value = code.value.trim();
  });
  onSubmit(form, say, async () => {
    const newPassword = readNewPassword(form, 'New passwords do not match');
    const address = email.value.trim().toLowerCase();
    await callNode('/api/auth/recover', {
      method: 'POST',
      body: { email: address, recoveryCode: code.value.trim(), newPassword },
      name,
      refusal: 'Unable to verify code',
    }).catch((error: unknown) => {
      if (statusOf(error) > 0) beginCall();
      throw error;
    });
    dialog.close();
    // Somebody may have closed the dialog and signed in meanwhile. The panel would cover their page.
    if (session.user) return;
    panel.askForSignIn(
      'Password changed successfully. Sign in now with your NEW password.',
      address,
    );
  });

  return () => {
    email.value = panel.email || (organizations.recoveryEmail ?? '');
    say('');
    dialog.open();
  };
}

/** Makes the function that opens the recovery dialog. */
export function createRecovery(panel: SignInPanel, session: Pick<Session, 'user'>): () => void {
  let open: (() => void) | undefined;
  return () => {
    open ??= prepare(panel, session);
    open();
  };
}
