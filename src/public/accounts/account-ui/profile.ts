// The name under which a person appears in all of their organizations.

import { createDialog, lineWriter, onSubmit } from '../../ui/dialogs.js';
import { html } from '../../ui/markup.js';
import type { Session } from './session.js';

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
          <label class="field">
            <span>Full name</span>
            <input
              name="displayName"
              value="${user.displayName}"
              maxlength="90"
              autocomplete="name"
              required
            />
          </label>
          <label class="field">
            <span>Name VESK should use</span>
            <input
              name="preferredName"
              value="${preferredName}"
              maxlength="90"
              autocomplete="off"
              required
            />
          </label>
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
      dialog.close();
      await saved();
    });
    dialog.open();
  };
}
