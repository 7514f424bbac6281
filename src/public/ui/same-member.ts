// Who works on the page, and where. While an action waits, the member may go on in another
// organization, or sign out and leave the page to somebody else, who may belong to the same one.

type Account = () => { readonly user: { readonly id: string } | null };

interface Workplace {
  workspace(): { readonly id: string } | null;
  readonly account: Account;
}

/**
 * Remembers the signed-in member and the active organization. The function that it gives tells
 * whether both are still the same: what began for them asks it after every wait.
 */
export function rememberMember({ workspace, account }: Workplace): () => boolean {
  const isSameAccount = rememberAccount(account);
  const organizationId = workspace()?.id;
  return () => isSameAccount() && workspace()?.id === organizationId;
}

/** Remembers the member alone, for what may outlast a change of organization. */
export function rememberAccount(account: Account): () => boolean {
  const userId = account().user?.id;
  return () => account().user?.id === userId;
}
