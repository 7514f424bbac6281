// Who is signed in on this page, and to which organizations they belong.

import { isKeyText } from '../../common/identifiers.js';
import { byId } from '../../ui/elements.js';
import { callNode } from '../../ui/node-calls.js';
import type { HttpMethod, OrganizationView, UserView } from '../../ui/page.js';
import { type Account, readAccount } from './answers.js';

const SESSION_KEY = 'wovent-session-v1';

export interface Session {
  readonly token: string;
  readonly user: UserView | null;
  readonly organizations: readonly OrganizationView[];
  /** The membership whose workspace the page shows. */
  active(): OrganizationView | null;
  /** Makes the page show another organization's workspace. */
  activate(organizationId: string): void;
  request(path: string, method?: HttpMethod, body?: unknown): Promise<unknown>;
  /** Uses a new token from now on, also after the page has been loaded again. */
  take(token: string): void;
  /** Asks the node for the account of the token. */
  read(): Promise<Account>;
  adopt(account: Account): void;
  /** Reads the memberships again; fails with the given text when somebody else is signed in. */
  refresh(refusal: string): Promise<void>;
  /** Adds a membership, or replaces what was known of it. */
  add(organization: OrganizationView): void;
  /**
   * Has the node create the AI manager of an organization that the member owns, unless there is
   * one.
   */
  ensureManager(organizationId: string): Promise<unknown>;
  /** Forgets token and account. */
  end(): void;
}

export function createSession({
  onOrganizations,
  onChange,
}: {
  readonly onOrganizations: (organizations: readonly OrganizationView[]) => void;
  readonly onChange: () => void;
}): Session {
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
    active: () => organizations.find(({ id }) => id === selector.value) ?? null,
    activate(organizationId) {
      selector.value = organizationId;
      selector.dispatchEvent(new Event('change', { bubbles: true }));
    },
    request: (path, method = 'GET', body) => callNode(path, { method, token, body }),
    take(next) {
      token = next;
      sessionStorage.setItem(SESSION_KEY, next);
    },
    read,
    adopt: (account) => change(account.user, account.organizations),
    async refresh(refusal) {
      const account = await read();
      if (account.user.id !== user?.id) throw new Error(refusal);
      change(account.user, account.organizations);
    },
    add: (organization) =>
      change(user, [...organizations.filter(({ id }) => id !== organization.id), organization]),
    ensureManager: (organizationId) =>
      callNode(`/api/ai/orgs/${organizationId}/telk/manager/ensure`, {
        method: 'POST',
        token,
        body: {},
      }),
    end() {
      token = '';
      sessionStorage.removeItem(SESSION_KEY);
      user = null;
      organizations = [];
      change(user, organizations);
    },
  };
}
