// A dialog that outlasts a change of organization, so that nothing typed in it is lost, and that
// no other account gets to see.

import { createDialog } from '../ui/dialogs.js';
import { html, type Markup } from '../ui/markup.js';
import type { AccountApi } from '../ui/page.js';

export function createMemberDialog(id: string, account: () => AccountApi) {
  const dialog = createDialog(id);
  let openedBy: string | undefined;

  return {
    ...dialog,
    /** Opens it with new content. */
    show(title: string, content: Markup): void {
      openedBy = account().user?.id;
      dialog.fill(title, content);
      dialog.open();
    },
    /** Closes and empties it if the member who opened it is no longer signed in. */
    reset(): void {
      if (account().user?.id === openedBy) return;
      dialog.close();
      dialog.fill('', html``);
    },
  };
}
