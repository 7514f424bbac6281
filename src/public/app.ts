// The workspace page. This module makes its parts once, each with what it needs of the others, and
// keeps them for the page's life. A further module of the page is one line among `modules`.

import { setupAccounts } from './accounts/account-ui.js';
import { attachCalendar } from './app/calendar-ui.js';
import { routeClicks } from './app/clicks.js';
import { createCoach } from './app/coach.js';
import { createEditor } from './app/editor.js';
import { wireFixedControls } from './app/fixed-controls.js';
import { createHeldEdits } from './app/held-edits.js';
import { createInvitations } from './app/invitations.js';
import type { PageModules } from './app/modules.js';
import { installProfiles } from './app/navigation.js';
import { createOrganizations } from './app/organizations.js';
import { installHooks } from './app/page-hooks.js';
import { keepInStep } from './app/rhythm.js';
import { createSections } from './app/sections.js';
import { createStatusLine } from './app/status-line.js';
import { createTemplateActions } from './app/template-actions.js';
import { makeTemplateLibrary } from './documents/template-library.js';
import type { AccountApi, Page } from './ui/page.js';
import * as deviceChannel from './workspace/device-channel-client.js';
import { ensureRealtime } from './workspace/realtime-client.js';
import { createQuietMoments } from './workspace/store/quiet-moments.js';
import { createPageStore, STORE_KEY } from './workspace/store.js';
import { createSyncStatusArea } from './workspace/sync/status-area.js';
import { createSync } from './workspace/sync.js';

installProfiles();

const toast = createStatusLine();
const { saveLater } = createQuietMoments();
const store = createPageStore({ storage: localStorage, notify: toast, saveLater });
let account: AccountApi | null = null;

const page: Page = {
  actor: store.actor,
  account: () => account,
  workspace: store.workspace,
  role: () => account?.organizations.find(({ id }) => id === store.workspace()?.id)?.role ?? '',
  append(change, workspace) {
    const target = workspace ?? store.workspace();
    if (target) store.append(target, [change]);
  },
  persist: store.persist,
  render: () => sections.render(),
  refresh: () => sections.refresh(),
  setPage: (key) => sections.setPage(key),
  toast,
  syncNow: () => sync.syncNow(),
};

const sync = createSync({
  workspace: store.workspace,
  persist: store.persist,
  account: page.account,
  redraw: page.refresh,
  status: createSyncStatusArea(),
  onRefused: () => void account?.checkMemberships(),
  channels: { ensureRealtime, ...deviceChannel },
});

const modules: PageModules = {
  templateLibrary: makeTemplateLibrary(),
  coach: createCoach(page),
};

const editor = createEditor(page, modules);
const templates = createTemplateActions(page, modules, editor);
const organizations = createOrganizations(page, { store, modules, sections: () => sections });
const sections = createSections(page, { ...templates, ...organizations, modules });

wireFixedControls(page, modules);
createInvitations(page);
routeClicks(page, {
  modules,
  sections,
  editor,
  templates,
  reviewHeldEdits: createHeldEdits(page, sync.catchUp),
});
attachCalendar({ setPage: page.setPage, openItem: editor.openItem });
addEventListener('storage', ({ key, newValue }) => {
  if (key !== STORE_KEY) return;
  store.joinOtherWindow(newValue);
  page.refresh();
});
installHooks(page);

account = setupAccounts({ ...organizations, workspace: store.workspace, notify: toast });
page.render();
keepInStep(page, modules, sections);
