// The name under which a person appears in all of their organizations.

import { textOf } from '../../common/text.js';
import { createDialog, lineWriter, onSubmit } from '../../ui/dialogs.js';
import { html } from '../../ui/markup.js';
import { sayShortest } from '../../ui/shortest.js';
import type { Session } from './session.js';

/** The node refuses shorter ones, even the initial that it has itself taken from a name such as “J Smith”. */
const SHORTEST_NAME = 2;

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
          <details class="folded">
            <summary>Change your password</summary>
            <p class="muted">
              Ask whoever runs Wovent’s node for a recovery code. Then press “Switch account”, and below
              the sign-in “Have an email recovery code? Reset password”.
            </p>
          </details>
          <div class="actions">
            <button type="button" class="quiet" data-dialog-action="close">Close</button>
            <button class="primary">Save identity</button>
            <p class="message error" role="alert"></p>
          </div>
        </form>`,
    );
    const form = dialog.part('form', HTMLFormElement);
    onSubmit(form, lineWriter(dialog.part('[role="alert"]', HTMLElement)), async () => {
      const data = new FormData(form);
      const displayName = textOf(data.get('displayName'));
      const preferredName = textOf(data.get('preferredName'));
      await session
        .request('/api/auth/profile', 'PATCH', { displayName, preferredName })
        .catch(sayShortest('A name', SHORTEST_NAME, displayName, preferredName));
      // The dialog may have been closed and opened again meanwhile.
      if (form.isConnected) dialog.close();
      await saved();
    });
    dialog.open();
  };
}
