// The part of the dialog that shows where the organization stands: its manager, its tree, and the
// links that are asked for.

import { html, type Markup } from '../../ui/markup.js';
import type { OrganizationView } from '../../ui/page.js';
import { actionButton, choiceOrId, submitButton } from './controls.js';
import type { Descendant, HierarchySnapshot, PendingLink } from './snapshot.js';

const short = (id: string): string => id.slice(0, 8);

export const introduction = ({ name, role }: OrganizationView): Markup => html`<div class="stack">
  <p>${name} · ${role}</p>
  <p class="muted">
    Each organization has its own VESK manager, encrypted workspace, employees, permissions and
    operating records. Links never grant access to another organization's data.
  </p>
</div>`;

export const managerSection = (managerId: string, isOwner: boolean): Markup =>
  html`<section class="stack section">
    <h3>Current VESK manager</h3>
    <div>
      <p>Organization instance: <span class="identifier">${managerId}</span></p>
      <p class="muted">Memory: organization-scoped · Execution: independent · Parent permissions: not inherited</p>
    </div>
    ${
      isOwner &&
      html`<div class="cluster">
        ${actionButton('ensure-manager', "Initialize this organization's VESK manager")}
      </div>`
    }
  </section>`;

const branch = ({ name, depth, managerId }: Descendant): Markup =>
  html`<li><span>${'   '.repeat(depth - 1)}↳ </span><span>${name} <span class="muted">· VESK ${short(managerId)}</span></span></li>`;

const pendingLink = (link: PendingLink, openId: string, isOwner: boolean): Markup => {
  const { id, parentOrganizationId, childOrganizationId } = link;
  const isParent = parentOrganizationId === openId;
  return html`<div class="panel notice stack">
    <p>
      ${isParent ? 'Parent approval requested' : 'Awaiting parent approval'} · child
      ${short(childOrganizationId)} · parent ${short(parentOrganizationId)}
    </p>
    ${
      isOwner &&
      isParent &&
      html`<div class="cluster">
        ${actionButton('accept-link', 'Accept child organization', { id, tone: 'primary' })}
        ${actionButton('reject-link', 'Reject link', { id })}
      </div>`
    }
  </div>`;
};

const parentRequest = (owned: readonly OrganizationView[]): Markup => html`<form class="stack">
  <h3>Request a parent relationship</h3>
  <div class="stack choice-or-id">
    ${choiceOrId({
      name: 'parentOrganizationId',
      choice: 'Select another organization you own, or enter its ID',
      options: owned,
      label: 'Parent organization ID',
      placeholder: "Paste the proposed parent's organization ID",
    })}
  </div>
  <div class="cluster">${submitButton('request-parent', 'Request parent link')}</div>
</form>`;

/** The tree around an organization, and the ways to change its place in it. */
export function treeSection(
  { parent, children, pendingLinks }: HierarchySnapshot,
  openId: string,
  isOwner: boolean,
  ownedOthers: readonly OrganizationView[],
): Markup {
  return html`<section class="stack section">
    <h3>Approved organization tree</h3>
    <div>
      <p>Parent: ${parent?.name ?? 'Independent root organization'}</p>
      ${
        isOwner &&
        html`<p class="muted">
          Owners who want to link their organization below this one need its ID:
          <span class="identifier">${openId}</span>
        </p>`
      }
    </div>
    ${
      children.length > 0
        ? html`<ul class="branches">${children.map(branch)}</ul>`
        : html`<p class="muted">No approved subsidiary organizations.</p>`
    }
    ${isOwner && !parent && parentRequest(ownedOthers)}
    ${pendingLinks.map((link) => pendingLink(link, openId, isOwner))}
    ${
      isOwner &&
      parent &&
      html`<div class="cluster">
        ${actionButton('unlink', 'Unlink from parent and revoke active handoffs', { tone: 'danger' })}
      </div>`
    }
  </section>`;
}
