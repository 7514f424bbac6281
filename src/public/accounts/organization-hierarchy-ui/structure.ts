// The part of the dialog that shows where the organization stands: its manager, its tree, and the
// links that are asked for.

import { html, type Markup } from '../../ui/markup.js';
import type { OrganizationView } from '../../ui/page.js';
import { actionButton, askedBy, choiceOrId, nameOf, submitButton } from './controls.js';
import {
  type Descendant,
  type HierarchySnapshot,
  type LinkedOrganization,
  type PendingLink,
  short,
} from './snapshot.js';

export const introduction = ({
  name,
  role,
}: Pick<OrganizationView, 'name' | 'role'>): Markup => html`<div class="stack">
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

/** The list goes level by level, so what stands above a line needn't be its parent. */
const branch = (
  { id, name, depth, managerId }: Descendant,
  parentName: string,
  isOwner: boolean,
): Markup =>
  html`<li>
    <span>${'   '.repeat(depth - 1)}↳ </span><span>${name} <span class="muted">· VESK ${short(managerId)}</span>${
      depth > 1 && html` <span class="muted parent">· part of ${parentName}</span>`
    }</span>
    ${
      isOwner &&
      depth === 1 &&
      html`<button type="button" class="small quiet" data-hierarchy="unlink-child" data-id="${id}" aria-label="Unlink ${name}">Unlink</button>`
    }
  </li>`;

const pendingLink = (link: PendingLink, openId: string, isOwner: boolean): Markup => {
  const { id, parentOrganizationId, childOrganizationId, exchange } = link;
  const isParent = parentOrganizationId === openId;
  const thing = short(childOrganizationId);
  return html`<div class="panel notice stack">
    <p>
      ${nameOf(exchange.from)} asks to become part of ${nameOf(exchange.to)} ${askedBy(exchange)}
    </p>
    <p>
      ${isParent ? 'Parent approval requested' : 'Awaiting parent approval'} · child
      ${short(childOrganizationId)} · parent ${short(parentOrganizationId)}
    </p>
    ${
      isOwner &&
      isParent &&
      html`<div class="cluster">
        ${actionButton('accept-link', 'Accept child organization', { id, tone: 'primary', thing })}
        ${actionButton('reject-link', 'Reject link', { id, thing })}
      </div>`
    }
  </div>`;
};

const parentRequest = (
  owned: readonly LinkedOrganization[],
  open: PendingLink | undefined,
): Markup => html`<form class="stack">
  <h3>Request a parent relationship</h3>
  ${
    open &&
    html`<p class="muted">
      Your request to ${nameOf(open.exchange.to)} is still open, and you can’t ask anybody else before its owner has answered. Wovent doesn’t notify them, so ask them to open “Organization hierarchy & VESK” and answer.
    </p>`
  }
  <div class="stack choice-or-id">
    ${choiceOrId({
      name: 'parentOrganizationId',
      choice: 'Select another organization you own, or enter its ID',
      options: owned,
      label: 'Parent organization ID',
      placeholder: "Paste the proposed parent's organization ID",
    })}
  </div>
  ${!open && html`<p class="muted">You can’t take a request back.</p>`}
  <div class="cluster">${submitButton('request-parent', 'Request parent link')}</div>
</form>`;

/** The tree around an organization, and the ways to change its place in it. */
export function treeSection(
  { parent, children, childrenAreComplete, pendingLinks }: HierarchySnapshot,
  openId: string,
  isOwner: boolean,
  ownedOthers: readonly LinkedOrganization[],
): Markup {
  const names = new Map(children.map(({ id, name }) => [id, name]));
  const request = pendingLinks.find(({ childOrganizationId }) => childOrganizationId === openId);
  return html`<section class="stack section">
    <h3>Approved organization tree</h3>
    <div>
      <p>Parent: ${parent?.name ?? 'Independent root organization'}</p>
      ${
        isOwner &&
        html`<p class="muted">
          To link below this one, owners need its ID:
          <span class="identifier">${openId}</span>
        </p>`
      }
    </div>
    ${
      children.length > 0
        ? html`<ul class="branches">
            ${children.map((child) => branch(child, names.get(child.parentOrganizationId) ?? '', isOwner))}
          </ul>`
        : html`<p class="muted">No approved subsidiary organizations.</p>`
    }
    ${
      !childrenAreComplete &&
      html`<p class="notice panel">
        This tree is too deep to be shown whole. Until a part of it is unlinked, this organization can’t be
        linked to any other.
      </p>`
    }
    ${isOwner && !parent && parentRequest(ownedOthers, request)}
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
