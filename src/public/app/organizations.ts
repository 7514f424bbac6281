// Which organizations the member can work in here, and which one is active.

import { closePrintPreview } from '../ui/document-print.js';
import { byId } from '../ui/elements.js';
import { html } from '../ui/markup.js';
import type { OrganizationView, Page } from '../ui/page.js';
import { show } from '../ui/render.js';
import { closeRealtime } from '../workspace/realtime-client.js';
import type { PageStore } from '../workspace/store.js';
import type { PageModules } from './modules.js';
import type { Sections } from './sections.js';

export interface Organizations {
  /** Takes the account's memberships, fresh from the node; none at sign-out. */
  onOrganizations(organizations: readonly OrganizationView[]): void;
  renderSelector(): void;
}

export function createOrganizations(
  page: Page,
  options: {
    readonly store: PageStore;
    readonly modules: PageModules;
    readonly sections: () => Sections;
  },
): Organizations {
  const { store, modules, sections } = options;
  const selector = byId('workspaceSelect', HTMLSelectElement);
  let listed = '';

  const renderInviteButton = (): void => {
    byId('inviteButton', HTMLButtonElement).hidden = !['owner', 'admin'].includes(page.role());
  };

  selector.addEventListener('change', () => {
    modules.messenger?.close();
    closePrintPreview();
    closeRealtime();
    store.select(selector.value);
    renderInviteButton();
    page.render();
    void page.syncNow();
    if (sections().current() === 'protected') void modules.vault?.refresh();
    if (sections().current() === 'templates') void modules.templateLibrary?.refresh?.();
  });

  return {
    onOrganizations(organizations) {
      modules.messenger?.close();
      closePrintPreview();
      modules.aiBridge?.clear();
      modules.coach?.clear();
      store.useMemberships(organizations, page.account()?.user?.id ?? '');
      renderInviteButton();
      page.setPage('overview');
      void page.syncNow();
    },

    renderSelector() {
      const active = page.workspace();
      // Signed out, the names of the last account's organizations are nobody's to read.
      const workspaces = active ? store.workspaces() : [];
      const options = html`${workspaces.map(
        ({ id, name }) => html`<option value="${id}">${name}</option>`,
      )}`;
      // An open list would close if its options were replaced by the same ones.
      if (String(options) !== listed) show(selector, options);
      listed = String(options);
      if (active) selector.value = active.id;
    },
  };
}
