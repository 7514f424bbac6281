// The name under which a person appears in all of their organizations.

import { createDialog, lineWriter, onSubmit } from '../../ui/dialogs.js';
import { html } from '../../ui/markup.js';
import type { Session } from './session.js';

/** The node refuses shorter ones, even the initial that it has itself taken from a name such as “J Smith”. */
const HINT = 'At least 2 characters';

/** Makes the function that opens the profile dialog; `saved` runs after a change. */
export function createProfile(session: Session, saved: () => Promise<void>): () => void {
  const dialog = createDialog('profileDialog', { emptiesOnClose: true });

  return () => {
    const { user } = session;
    if (!user) return;
    const preferredName = user.preferredName || (user.displayName.split(/\s/, 1)[0] ?? '');
    dialog.fill(
      'My identity',
      html`<p class="muted">
          Your verified name follows this email login into every Wovent organization. Your job title
          and access role are set separately by each organization.
        </p>
        <form class="stack">
          <div class="field">
            <label for="profileFullName">Full name</label>
            <input
              id="profileFullName"
              name="displayName"
              value="${user.displayName}"
              maxlength="90"
              autocomplete="name"
              aria-describedby="profileFullNameHint"
              required
            />
            <small id="profileFullNameHint">${HINT}</small>
          </div>
          <div class="field">
            <label for="profilePreferredName">Name VESK should use</label>
            <input
              id="profilePreferredName"
              name="preferredName"
              value="${preferredName}"
              maxlength="90"
              autocomplete="off"
              aria-describedby="profilePreferredNameHint"
              required
            />
            <small id="profilePreferredNameHint">${HINT}</small>
          </div>
          <p class="muted">
            To change your password, ask whoever runs Wovent’s node for a recovery code. Then press
            “Switch account”, and below the sign-in “Have an email recovery code? Reset password”.
          </p>
          <div class="actions">
            <button type="button" class="quiet" data-dialog-action="close">Close</button>
            <button class="primary">Save identity</button>
            <p class="message error" role="alert"></p>
          </div>
        </form>`,
    );
    const form = dialog.part('form', HTMLFormElement);
    onSubmit(form, lineWriter(dialog.part('[role="alert"]', HTMLElement)), async () => {
      const { displayName, preferredName } = Object.fromEntries(new FormData(form));
      await session.request('/api/auth/profile', 'PATCH', { displayName, preferredName });
      // The dialog may have been closed and opened again meanwhile.
      if (form.isConnected) dialog.close();
      await saved();
    });
    dialog.open();
  };
}
