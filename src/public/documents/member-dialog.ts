// A dialog that outlasts a change of organization, so that nothing typed in it is lost, and that
// no other account gets to see.

import { createDialog } from '../ui/dialogs.js';
import { html, type Markup } from '../ui/markup.js';
import type { AccountApi, LocalWorkspace } from '../ui/page.js';
import { rememberAccount, rememberMember } from '../ui/same-member.js';

interface MemberDialogOptions {
  workspace(): LocalWorkspace | null;
  account(): AccountApi;
}

export function createMemberDialog(id: string, { workspace, account }: MemberDialogOptions) {
  const dialog = createDialog(id);
  let isSameAccount = (): boolean => false;
  let isAtHome = (): boolean => false;

  return {
    ...dialog,
    /** Whether its member still works in the organization for which it was opened. */
    isAtHome: (): boolean => isAtHome(),
    /** Opens it with new content. */
    show(title: string, content: Markup): void {
      isSameAccount = rememberAccount(account);
      isAtHome = rememberMember({ workspace, account });
      dialog.fill(title, content);
      dialog.open();
    },
    /** Closes and empties it if the member who opened it is no longer signed in. */
    reset(): void {
      if (isSameAccount()) return;
      dialog.close();
      dialog.fill('', html``);
    },
  };
}
