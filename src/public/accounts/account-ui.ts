// The account side of the workspace page: who is signed in, to which organizations they belong, and
// the dialogs for both. Every other part of the page reaches the node through the `AccountApi`.

import { findDesktopLogin } from '../common/desktop-bridge.js';
import { fieldsOf } from '../common/fields.js';
import { isKeyText } from '../common/identifiers.js';
import { tryPasswordForms } from '../common/password-forms.js';
import { messageOf } from '../common/text.js';
import { byId } from '../ui/elements.js';
import { latePart } from '../ui/late-part.js';
import { maySignOut } from '../ui/leaving.js';
import { howToStart, statusOf } from '../ui/node-calls.js';
import type { AccountApi, LocalWorkspace, OrganizationView, Say } from '../ui/page.js';
import { stylesLoaded } from '../ui/styles.js';
import { showWaiting } from '../ui/waiting.js';
import { createAccountControls } from './account-ui/account-controls.js';
import { type Account, readToken } from './account-ui/answers.js';
import { createBranding } from './account-ui/branding.js';
import { createCopiesOffer, type RemoveCopies } from './account-ui/device-copies.js';
import { createLogoDialog } from './account-ui/logo-dialog.js';
import { createLogos } from './account-ui/logos.js';
import { createMembers } from './account-ui/members.js';
import { createMembershipCheck } from './account-ui/membership-check.js';
import { announceSignOut } from './account-ui/mobile-app.js';
import { createOrganizationDialog } from './account-ui/organization-dialog.js';
import { createPasswordChange } from './account-ui/password-change.js';
import { createProfile } from './account-ui/profile.js';
import { createRecovery } from './account-ui/recovery.js';
import { createRegistration } from './account-ui/registration.js';
import { restoreAccount } from './account-ui/restore.js';
import { createSession } from './account-ui/session.js';
import { type Credentials, createSignInPanel } from './account-ui/sign-in-panel.js';
import { createSwitcher } from './account-ui/switcher.js';
import type { OrganizationHierarchyUI } from './organization-hierarchy-ui.js';
import { parseWoventInvitation } from './wovent-invitation.js';

interface AccountOptions {
  /** Completes when the page can take memberships; no account is shown before. */
  readonly ready: () => Promise<unknown>;
  /** Takes every new list of memberships; an empty one at sign-out. */
  readonly onOrganizations: (organizations: readonly OrganizationView[]) => void;
  readonly workspace: () => LocalWorkspace | null;
  /** Shows a short message for a moment. */
  readonly notify: Say;
  /** Removes what this browser keeps of the organizations, but for what waits to be sent. */
  readonly removeCopies: RemoveCopies;
}

/** Takes the invitation out of the page's address, so that it isn't offered twice. */
function takeInvitation(): string | null {
  const parameters = new URLSearchParams(location.hash.slice(1));
  const code = parseWoventInvitation(parameters.get('invite'), location.origin);
  if (code) history.replaceState(history.state, '', location.pathname + location.search);
  return code;
}

/** Wires the account's controls and starts restoring the session. */
export function setupAccounts({
  ready,
  onOrganizations,
  workspace,
  notify,
  removeCopies,
}: AccountOptions): AccountApi {
  const desktopLogin = findDesktopLogin();
  const session = createSession({ onOrganizations, onChange: render });
  const logos = createLogos(session);
  const showActiveBrand = createBranding(session, logos);
  const panel = createSignInPanel({
    canRemember: desktopLogin !== null,
    signIn,
    recover: () => recover(),
  });
  const registration = createRegistration(session);
  const recover = createRecovery(panel, session);
  const copiesOffer = createCopiesOffer(removeCopies);
  const requirePasswordChange = createPasswordChange(session, showChange);
  const organizationDialog = createOrganizationDialog({ session, signOut, notify });
  const openProfile = createProfile(session, showChange);
  const openMembers = createMembers(session, showChange);
  const uploadOrganizationLogo = createLogoDialog(session, logos, () => void showActiveBrand());
  let hierarchy: OrganizationHierarchyUI | undefined;
  const openSwitcher = createSwitcher({
    session,
    logos,
    onRefusal: explainRefresh,
    actions: {
      profile: openProfile,
      hierarchy: () => void openHierarchy().catch((error) => report(messageOf(error))),
      logo: uploadOrganizationLogo,
      members: () => void openMembers(),
      switchAccount() {
        if (!maySignOut()) return;
        signOut();
        panel.askForSignIn(
          'Sign in with the email that has the required organization memberships.',
        );
      },
      join: () => openOrg('join'),
      create: () => openOrg('create'),
    },
  });
  const showAccount = createAccountControls(session, () => void switchOrg());

  function render(): void {
    panel.setOpen(!session.user);
    if (session.user) copiesOffer.hide();
    showAccount();
    void showActiveBrand();
  }

  async function openHierarchy(): Promise<void> {
    const { makeOrganizationHierarchyUI } = await latePart(
      import('./organization-hierarchy-ui.js'),
    );
    await stylesLoaded();
    hierarchy ??= makeOrganizationHierarchyUI({
      request: session.request,
      account: () => session,
      current: session.active,
      organizations: () => session.organizations,
      refresh: () => session.refresh('Authenticated account changed'),
      workspace,
    });
    await hierarchy.open();
  }

  /**
   * Reports a failure. After the sign-in the panel's message line is hidden, so a notice shows it
   * as well.
   */
  function report(message: string): void {
    panel.say(message);
    if (session.user) notify(message, 'failure');
  }

  /** Runs an action for a signed-in person; anybody else gets the sign-in panel. */
  function whenSignedIn<Result>(action: () => Result): Result | null {
    if (session.user) return action();
    panel.setOpen(true);
    return null;
  }

  /**
   * Has the node create the AI managers of the member's own organizations. Nothing waits for it,
   * and after a failure the next sign-in tries again.
   */
  function ensureOwnedManagers(): void {
    for (const { id } of session.organizations.filter(({ role }) => role === 'owner')) {
      session.ensureManager(id).catch((error: unknown) => {
        console.warn('VESK manager provisioning unavailable', id, messageOf(error));
      });
    }
  }

  /** Shows an account that has just been read, and what its member has to do first. */
  function enter(account: Account): void {
    session.adopt(account);
    ensureOwnedManagers();
    if (account.user.mustChangePassword) requirePasswordChange();
    else if (!offerInvitation() && !organizationDialog.resume()) {
      if (account.organizations.length === 0) organizationDialog.open('join');
    }
  }

  /** Completes a sign-in; without a new token, shows what the node now says of the same account. */
  async function apply(token?: string): Promise<void> {
    if (token !== undefined) session.take(token);
    await showWaiting(ready());
    enter(await session.read());
  }

  /**
   * Shows the account after a dialog has changed it. When the node can't be asked again, the change
   * has still been made.
   */
  async function showChange(): Promise<void> {
    try {
      await apply();
    } catch (error) {
      if (!session.user) return;
      report(`Saved, but this page could not be brought up to date: ${messageOf(error)}`);
    }
  }

  /** The session has expired, or ended in another window. Only a new sign-in leads on. */
  function askForNewSession(message: string): void {
    const email = session.user?.email;
    forgetSession();
    panel.askForSignIn(message, email);
  }

  function explainRefresh(error: unknown): void {
    const message = `Could not refresh memberships: ${messageOf(error)}`;
    if (statusOf(error) === 401) askForNewSession(message);
    else report(message);
  }

  function offerInvitation(): boolean {
    const code = takeInvitation();
    if (code) organizationDialog.open('join', code);
    return code !== null;
  }

  async function signIn(credentials: Credentials, mode: 'login' | 'register'): Promise<void> {
    const ask = (password: string) =>
      session.request('/api/auth/login', 'POST', { ...credentials, password });
    const answer = await (mode === 'login'
      ? tryPasswordForms(credentials.password, ask, (error) => statusOf(error) === 401)
      : registration.register(credentials));
    const token = readToken(answer);
    await apply(token);
    panel.forgetTyped();
    registration.forget();
    if (!desktopLogin) return;
    try {
      if (panel.remembers) await desktopLogin.save({ email: credentials.email, token });
      else await desktopLogin.clear();
    } catch {
      report('Signed in; protected login saving unavailable on this device.');
    }
  }

  function forgetSession(): void {
    logos.clear();
    organizationDialog.forget();
    panel.forgetChoice();
    session.end();
    desktopLogin?.clear().catch(() => undefined);
  }

  function signOut(): void {
    // The node ends the session by itself; nobody has to wait for it to leave.
    session.request('/api/auth/logout', 'POST', {}).catch(() => undefined);
    forgetSession();
    announceSignOut();
    panel.askForSignIn('');
    copiesOffer.show();
  }

  async function loadRememberedSignIn(): Promise<void> {
    if (!desktopLogin || session.token) return;
    try {
      const { remembered, email, token } = fieldsOf(await desktopLogin.load());
      const isUsable = remembered === true && isKeyText(token);
      if (typeof email === 'string') panel.restore(email, isUsable);
      if (isUsable) session.take(token);
    } catch {
      panel.say('Stored login could not be restored. Sign in normally.');
    }
  }

  async function restore(): Promise<void> {
    await loadRememberedSignIn();
    const { token } = session;
    if (!token) {
      render();
      return;
    }
    await showWaiting(ready());
    const account = await restoreAccount(session, () => {
      panel.say(
        `Wovent’s node isn’t answering yet. You will be signed in as soon as it does.${howToStart()}`,
        'news',
      );
      panel.setOpen(true);
    });
    // Somebody may have signed in by hand meanwhile.
    if (session.token !== token) return;
    panel.say('');
    if (!account) {
      forgetSession();
      return;
    }
    try {
      enter(account);
    } catch (error) {
      panel.say(messageOf(error));
    }
  }

  const checkMemberships = createMembershipCheck({ session, notify, askForNewSession });

  const openOrg: AccountApi['openOrg'] = (mode = 'join') => {
    whenSignedIn(() => organizationDialog.open(mode));
  };
  const switchOrg = async (): Promise<void> => {
    await whenSignedIn(openSwitcher);
  };

  byId('workspaceSelect', HTMLSelectElement).addEventListener('change', () => {
    showAccount();
    void showActiveBrand();
  });
  // An invitation link opened in this very window only changes the address.
  addEventListener('hashchange', () => {
    if (session.user && !session.user.mustChangePassword) offerInvitation();
  });
  void restore();

  return {
    get user() {
      return session.user;
    },
    get organizations() {
      return session.organizations;
    },
    get token() {
      return session.token;
    },
    request: session.request,
    invite: async (organizationId) =>
      whenSignedIn(() => session.request(`/api/orgs/${organizationId}/invitations`, 'POST', {})),
    openOrg,
    switchOrg,
    openProfile,
    managePeople: openMembers,
    uploadOrganizationLogo,
    checkMemberships,
  };
}
