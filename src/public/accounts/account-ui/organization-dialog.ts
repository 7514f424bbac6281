// Creating an organization, or joining one with an invitation.

import { lineWriter, onSubmit } from '../../ui/dialogs.js';
import { byId } from '../../ui/elements.js';
import type { OrganizationView, Say } from '../../ui/page.js';
import { rememberAccount } from '../../ui/same-member.js';
import { parseWoventInvitation } from '../wovent-invitation.js';
import { readOrganization } from './answers.js';
import type { Session } from './session.js';

type OrganizationDialogMode = 'join' | 'create';

interface OrganizationDialog {
  open(mode: OrganizationDialogMode, invitation?: string): void;
}

export function createOrganizationDialog({
  session,
  signOut,
  notify,
}: {
  readonly session: Session;
  readonly signOut: () => void;
  readonly notify: Say;
}): OrganizationDialog {
  const dialog = byId('organizationDialog', HTMLDialogElement);
  const title = byId('organizationDialogTitle', HTMLElement);
  const createForm = byId('createOrganizationForm', HTMLFormElement);
  const name = byId('organizationName', HTMLInputElement);
  const kind = byId('organizationKind', HTMLSelectElement);
  const joinForm = byId('joinOrganizationForm', HTMLFormElement);
  const invitation = byId('invitationCode', HTMLInputElement);
  const firstOrganization = byId('firstOrganization', HTMLElement);
  const start = byId('startOrganization', HTMLButtonElement);
  const enter = byId('enterInvitation', HTMLButtonElement);
  const say = lineWriter(byId('organizationDialogError', HTMLElement));

  function open(mode: OrganizationDialogMode, code?: string): void {
    const joins = mode === 'join';
    createForm.hidden = joins;
    joinForm.hidden = !joins;
    title.textContent = joins ? 'Join an existing organization' : 'Create an organization';
    // Members who belong to no organization yet have not chosen between creating and joining one,
    // so the dialog offers both.
    firstOrganization.hidden = session.organizations.length > 0;
    start.setAttribute('aria-pressed', String(!joins));
    enter.setAttribute('aria-pressed', String(joins));
    say('');
    if (code !== undefined) invitation.value = code;
    if (!dialog.open) dialog.showModal();
    (joins ? invitation : name).focus();
  }

  /** Adds the answered organization for the member who asked; somebody else may have signed in. */
  async function obtain(ask: () => Promise<OrganizationView>): Promise<OrganizationView> {
    const isSameAccount = rememberAccount(() => session);
    const organization = await ask();
    if (!isSameAccount()) throw new Error('Your signed-in session changed');
    session.add(organization);
    return organization;
  }

  onSubmit(createForm, say, async () => {
    const organization = await obtain(async () => {
      const chosen = { name: name.value.trim(), kind: kind.value };
      const created = readOrganization(await session.request('/api/orgs', 'POST', chosen));
      await session.ensureManager(created.id);
      return created;
    });
    dialog.close();
    name.value = '';
    if (session.active()?.id !== organization.id) {
      notify(`${organization.name} is ready. Switch to it whenever you like.`);
    }
  });
  onSubmit(joinForm, say, async () => {
    const code = parseWoventInvitation(invitation.value, location.origin);
    if (!code) {
      throw new Error(
        'Enter a valid Wovent invitation URL or WVN- invitation code. Do not create another account to join.',
      );
    }
    const organization = await obtain(async () =>
      readOrganization(await session.request('/api/invitations/redeem', 'POST', { code })),
    );
    session.activate(organization.id);
    dialog.close();
    invitation.value = '';
  });

  start.addEventListener('click', () => open('create'));
  enter.addEventListener('click', () => open('join'));
  byId('signOutButton', HTMLButtonElement).addEventListener('click', () => {
    dialog.close();
    // An invitation stays in its field: it may be meant for the account that signs in next.
    createForm.reset();
    signOut();
  });
  byId('organizationDialogClose', HTMLButtonElement).addEventListener('click', () => {
    if (session.organizations.length > 0) dialog.close();
    else say('Create or join an organization to continue.');
  });

  return { open };
}
