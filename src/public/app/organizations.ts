// Which organizations the member can work in here, and which one is active.

import { isOwnerOrAdmin } from '../common/roles.js';
import { byId } from '../ui/elements.js';
import { distinctName } from '../ui/listed-members.js';
import { html } from '../ui/markup.js';
import type { OrganizationView, Page } from '../ui/page.js';
import { update } from '../ui/render.js';
import { rememberMember } from '../ui/same-member.js';
import { closeRealtime } from '../workspace/realtime-client.js';
import type { PageStore } from '../workspace/store.js';
import { watchFormerOrganization } from './former-organization.js';
import type { PageModules } from './modules.js';
import type { Sections } from './sections.js';

const LEAVE_MEETING =
  'You are in a meeting. Going to another organization ends it for you. Leave the meeting?';

/** The modules that work while other pages are shown. */
const IN_BACKGROUND = ['messenger', 'reports', 'assistant', 'coach'] as const;

/**
 * Closes the dialog itself, because the preview's code may not be loaded. The preview releases its
 * document when its dialog closes.
 */
const closePrintPreview = (): void =>
  document.querySelector<HTMLDialogElement>('dialog.print-preview')?.close();

export interface Organizations {
  /** Takes the account's memberships, fresh from the node; none at sign-out. */
  onOrganizations(organizations: readonly OrganizationView[]): void;
  renderSelector(): void;
  switchTo(organizationId: string): void;
}

export function createOrganizations(
  page: Page,
  options: {
    readonly store: PageStore;
    readonly modules: PageModules;
    readonly sections: () => Sections;
    /** Called when the page has taken over the memberships of a signed-in account. */
    readonly onAccount: () => unknown;
  },
): Organizations {
  const { store, modules, sections } = options;
  const selector = byId('workspaceSelect', HTMLSelectElement);
  /**
   * Whether the member and the organization are still those that the modules were last prepared
   * for.
   */
  let isSameMember = (): boolean => false;

  /**
   * Closes the messenger with its meeting and drafts, and the print preview, when the member or the
   * organization has changed.
   */
  function closeForNewOwner(): boolean {
    if (isSameMember()) return false;
    isSameMember = rememberMember(page);
    modules.messenger?.close();
    closePrintPreview();
    return true;
  }

  const renderRole = (): void => {
    byId('inviteButton', HTMLButtonElement).hidden = !isOwnerOrAdmin(page.role());
    byId('shell', HTMLElement).dataset.role = page.role();
  };

  function switchTo(organizationId: string): void {
    selector.value = organizationId;
    selector.dispatchEvent(new Event('change', { bubbles: true }));
  }
  const former = watchFormerOrganization(page, store, switchTo);

  // Every way to another organization goes through the selector. Others listen to it as well, and must
  // not hear of a change that the member takes back.
  document.addEventListener(
    'change',
    (event) => {
      const active = page.workspace()?.id ?? '';
      if (event.target !== selector || selector.value === active) return;
      if (!modules.messenger?.meetings.roomId || confirm(LEAVE_MEETING)) return;
      event.stopImmediatePropagation();
      selector.value = active;
    },
    { capture: true },
  );

  selector.addEventListener('change', () => {
    store.select(selector.value);
    former.choose();
    if (!closeForNewOwner()) {
      page.render();
      return;
    }
    closeRealtime();
    renderRole();
    page.render();
    void page.syncNow();
    if (sections().current() === 'messenger') modules.messenger?.onShow();
    if (sections().current() === 'protected') void modules.vault?.refresh();
    if (sections().current() === 'templates') void modules.templateLibrary?.refresh();
  });

  return {
    switchTo,
    onOrganizations(organizations) {
      const known = new Set(store.workspaces().map(({ id }) => id));
      store.useMemberships(organizations, page.account().user?.id ?? '');
      const hasNewOwner = closeForNewOwner();
      if (hasNewOwner) {
        modules.aiBridge?.clear();
        modules.coach?.clear();
      }
      former.begin();
      renderRole();
      // The memberships are also refreshed while the member works. Unless something has changed for
      // them, they stay on their page.
      if (hasNewOwner || organizations.some(({ id }) => !known.has(id))) page.setPage('overview');
      else page.render();
      void page.syncNow();
      if (!page.account().user) return;
      options.onAccount();
      // A module that fails to load is reported when its page is opened.
      void Promise.allSettled(IN_BACKGROUND.map(modules.load));
    },

    renderSelector() {
      const active = page.workspace();
      // After a sign-out, nobody may read the names of the last account's organizations.
      const workspaces = active ? store.workspaces() : [];
      const options = html`${workspaces.map(
        (each) =>
          html`<option value="${each.id}">${distinctName(each, page.account().organizations)}</option>`,
      )}`;
      update(selector, options);
      if (active) selector.value = active.id;
    },
  };
}
