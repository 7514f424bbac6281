// Tells members when they no longer belong to an organization that this page showed. A short notice
// could be overlooked, and the empty page would then look as if their work were lost.

import { CLOSE_ACTION, createDialog, type PageDialog } from '../../ui/dialogs.js';
import { html } from '../../ui/markup.js';
import type { OrganizationView } from '../../ui/page.js';

export function createLostMembership(): (lost: readonly OrganizationView[]) => void {
  let dialog: PageDialog | null = null;
  return (lost) => {
    dialog ??= createDialog('lostMembershipDialog', { emptiesOnClose: true });
    dialog.fill(
      `You no longer belong to ${lost.map(({ name }) => name).join(', ')}`,
      html`<p>
          This page can’t show what is shared there any more. An owner can invite you again; changes
          of yours that had not been sent yet wait on this device until then.
        </p>
        ${CLOSE_ACTION}`,
    );
    dialog.open();
  };
}
