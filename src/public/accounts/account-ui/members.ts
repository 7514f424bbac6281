// Who belongs to the active organization, with their designations and access.

import { messageOf } from '../../common/text.js';
import { CLOSE_ACTION, createDialog, lineWriter, onSubmit } from '../../ui/dialogs.js';
import { distinctName } from '../../ui/listed-members.js';
import { html, type Markup } from '../../ui/markup.js';
import { statusOf } from '../../ui/node-calls.js';
import { isInDialog } from '../../ui/occupied.js';
import type { OrganizationView, Say } from '../../ui/page.js';
import { rememberMember } from '../../ui/same-member.js';
import { type Member, readMembers } from './answers.js';
import { renderRemoval, wireRemoval } from './member-removal.js';
import type { Session } from './session.js';

const GRANTED_ROLES = ['admin', 'editor', 'viewer'] as const;

const accessChoice = ({ role, displayName }: Member): Markup =>
  html`<select data-access data-deliberate aria-label="${displayName} organization access">
    ${GRANTED_ROLES.map(
      (granted) =>
        html`<option value="${granted}" ${granted === role && html`selected`}>${granted}</option>`,
    )}
  </select>`;

const memberRow = (member: Member, isOwner: boolean): Markup =>
  html`<li class="member">
    <div>
      <b>${member.displayName}</b>
      <p class="muted">Access: <span data-role>${member.role}</span></p>
    </div>
    <form class="member-designation">
      <input
        name="positionTitle"
        value="${member.positionTitle}"
        maxlength="90"
        placeholder="Designation in this organization"
        aria-label="${member.displayName} job designation"
        ${!isOwner && html`disabled`}
      />
      ${isOwner && html`<button aria-label="Save: ${member.displayName}, designation">Save</button>`}
    </form>
    ${isOwner && member.role !== 'owner' && accessChoice(member)}
  </li>`;

/** Neither leaving nor handing on the organization has a button. */
const wayOut = (isOwner: boolean): Markup =>
  html`<details class="folded">
    <summary>${isOwner ? 'Make somebody else the owner' : 'Leave the organization'}</summary>
    <p class="muted">${
      isOwner
        ? 'Ask whoever runs Wovent’s node. If you run it, see docs/accounts.md in Wovent’s folder.'
        : 'Ask its owner to remove you. If the owner is gone for good, whoever runs Wovent’s node can hand the owner’s account to somebody else.'
    }</p>
  </details>`;

/** Makes the function that opens the members dialog; `selfChanged` runs after a change to oneself. */
export function createMembers(
  session: Session,
  selfChanged: () => Promise<void>,
): () => Promise<void> {
  const dialog = createDialog('membersDialog', { emptiesOnClose: true });
  const titleOf = (organization: OrganizationView): string =>
    `${distinctName(organization, session.organizations)} — Members`;

  function wireRow(row: Element, member: Member, organization: OrganizationView, say: Say): void {
    const path = `/api/orgs/${organization.id}/members/${member.id}`;
    const form = row.querySelector('form');
    const designation = row.querySelector('input');
    if (!form || !designation) return;
    onSubmit(form, say, async () => {
      await session.request(path, 'PATCH', { positionTitle: designation.value.trim() });
      if (member.id === session.user?.id) await selfChanged();
      say(`${member.displayName} designation updated`);
    });

    const access = row.querySelector('select');
    const sayRole = lineWriter(row.querySelector('[data-role]') ?? row);
    /** Empty while nobody knows it. */
    let role: string = member.role;
    const changeAccess = async (choice: HTMLSelectElement) => {
      const chosen = choice.value;
      try {
        await session.request(path, 'PATCH', { role: chosen });
        role = chosen;
        sayRole(role);
        say(`Access updated for ${member.displayName}`);
      } catch (error) {
        if (statusOf(error) === 0) {
          // The node may have changed it before the line broke.
          role = '';
          sayRole('unknown');
        }
        choice.value = role;
        say(messageOf(error), 'failure');
      }
    };
    access?.addEventListener('change', () => void changeAccess(access));
  }

  function fill(organization: OrganizationView, members: readonly Member[]): void {
    const isOwner = organization.role === 'owner';
    dialog.fill(
      titleOf(organization),
      html`<p class="muted">
          Human names are linked to their signed-in account. Designations and access rights belong
          only to this organization.
        </p>
        <ul class="members">${members.map((member) => memberRow(member, isOwner))}</ul>
        ${wayOut(isOwner)} ${renderRemoval(organization, members)}
        <footer class="dialog-footer">
          <p class="message" role="status"></p>
          <button type="button" data-dialog-action="close">Close</button>
        </footer>`,
    );
    if (!isOwner) return;
    const say = lineWriter(dialog.part('[role="status"]', HTMLElement));
    wireRemoval(dialog.element, say);
    const rows = dialog.element.querySelectorAll('.member');
    members.forEach((member, index) => {
      const row = rows[index];
      if (row) wireRow(row, member, organization, say);
    });
  }

  return async () => {
    const organization = session.active();
    if (!organization) return;
    const isSameMember = rememberMember({ workspace: session.active, account: () => session });
    let members: readonly Member[] = [];
    let failure = '';
    try {
      members = readMembers(await session.request(`/api/orgs/${organization.id}/members`));
    } catch (error) {
      failure = messageOf(error);
    }
    // The member may have signed out, pressed twice or gone on elsewhere while the node was asked.
    if (!isSameMember() || isInDialog()) return;
    if (failure === '') fill(organization, members);
    else {
      dialog.fill(
        titleOf(organization),
        html`<p class="message error" role="alert">${failure}</p>${CLOSE_ACTION}`,
      );
    }
    dialog.open();
    // The first control is a text field, which would raise the keyboard of every phone.
    dialog.part('h2', HTMLHeadingElement).focus();
  };
}
