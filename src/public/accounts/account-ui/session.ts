// Who is signed in on this page, and to which organizations they belong.

import { isKeyText } from '../../common/identifiers.js';
import { byId } from '../../ui/elements.js';
import { callNode } from '../../ui/node-calls.js';
import type { HttpMethod, OrganizationView, UserView } from '../../ui/page.js';
import { type Account, readAccount } from './answers.js';

const SESSION_KEY = 'wovent-session-v1';

export type Session = ReturnType<typeof createSession>;

export function createSession({
  onOrganizations,
  onChange,
}: {
  readonly onOrganizations: (organizations: readonly OrganizationView[]) => void;
  readonly onChange: () => void;
}) {
  const selector = byId('workspaceSelect', HTMLSelectElement);
  const stored = sessionStorage.getItem(SESSION_KEY);
  let token = isKeyText(stored) ? stored : '';
  let user: UserView | null = null;
  let organizations: readonly OrganizationView[] = [];

  function change(nextUser: UserView | null, memberships: readonly OrganizationView[]): void {
    const before = { user, organizations };
    user = nextUser;
    organizations = memberships;
    try {
      onOrganizations(memberships);
    } catch (error) {
      // The page throws when a key in the new list contradicts the key that this device holds. The
      // former list then stays in use.
      ({ user, organizations } = before);
      onOrganizations(organizations);
      throw error;
    } finally {
      onChange();
    }
  }

  /** Asks the node for the account of the token. */
  async function read(): Promise<Account> {
    const asked = token;
    const known = organizations;
    const answer = callNode('/api/auth/me', { token: asked });
    await answer.catch(() => undefined);
    // An answer that arrives after a sign-out must not sign anybody in again, and a refusal must not
    // sign out whoever is there by then.
    if (token !== asked) throw new Error('Your signed-in session changed');
    const account = readAccount(await answer);
    // The member may have got an organization meanwhile, of which this answer doesn't know yet.
    return organizations === known ? account : read();
  }

  return {
    get token() {
      return token;
    },
    get user() {
      return user;
    },
    get organizations() {
      return organizations;
    },
    /** The membership whose workspace the page shows. */
    active: () => organizations.find(({ id }) => id === selector.value) ?? null,
    /** Makes the page show another organization's workspace. */
    activate(organizationId: string): void {
      selector.value = organizationId;
      selector.dispatchEvent(new Event('change', { bubbles: true }));
    },
    request: (path: string, method: HttpMethod = 'GET', body?: unknown) =>
      callNode(path, { method, token, body }),
    /** Uses a new token from now on, also after the page has been loaded again. */
    take(next: string): void {
      token = next;
      sessionStorage.setItem(SESSION_KEY, next);
    },
    read,
    adopt: (account: Account) => change(account.user, account.organizations),
    /** Reads the memberships again; fails with the given text when somebody else is signed in. */
    async refresh(refusal: string): Promise<void> {
      const account = await read();
      if (account.user.id !== user?.id) throw new Error(refusal);
      change(account.user, account.organizations);
    },
    /** Adds a membership, or replaces what was known of it. */
    add: (organization: OrganizationView) =>
      change(user, [...organizations.filter(({ id }) => id !== organization.id), organization]),
    /**
     * Has the node create the AI manager of an organization that the member owns, unless there is
     * one.
     */
    ensureManager: (organizationId: string) =>
      callNode(`/api/ai/orgs/${organizationId}/telk/manager/ensure`, {
        method: 'POST',
        token,
        body: {},
      }),
    /** Forgets token and account. */
    end(): void {
      token = '';
      sessionStorage.removeItem(SESSION_KEY);
      user = null;
      organizations = [];
      change(user, organizations);
    },
  };
}
