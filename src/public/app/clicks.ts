// Routes each click by the marker of the nearest marked element. Controls come and go with what
// the view shows, so they have no listeners of their own.

import { isOwnerOrAdmin } from '../common/roles.js';
import { messageOf } from '../common/text.js';
import { type EntityType, getRecord } from '../log/core.js';
import { whileDisabled } from '../ui/buttons.js';
import { byId } from '../ui/elements.js';
import type { Page } from '../ui/page.js';
import { rememberMember } from '../ui/same-member.js';
import { creditsIn } from '../workforce/credit.js';
import { CONTROLLED_TYPES } from './cards.js';
import type { Editor } from './editor.js';
import type { PageModules } from './modules.js';
import type { Sections } from './sections.js';

interface ClickHandlers {
  readonly modules: PageModules;
  readonly sections: Sections;
  readonly editor: Editor;
}

export function routeClicks(page: Page, handlers: ClickHandlers): void {
  const { modules, sections, editor } = handlers;

  async function saveWork(type: string, id: string): Promise<void> {
    const workspace = page.workspace();
    if (!workspace || !page.account().user) {
      page.toast('Organization sign-in required', 'failure');
      return;
    }
    if (!CONTROLLED_TYPES.has(type) && type !== 'ai-worklog') return;
    const record = getRecord(workspace.ops, type as EntityType, id);
    if (!record) {
      page.toast('Save failed: work item no longer exists', 'failure');
      return;
    }
    const isSameMember = rememberMember(page);
    const documentControl = await modules.load('documentControl');
    // The record would be stored for whoever is signed in now, among the active organization's documents.
    if (!isSameMember()) throw new Error('Active organization has changed');
    // The copy has no receipt that would tell whose an AI draft's text is.
    const title = creditsIn(workspace).titleOf(record);
    const values = title ? { ...record.values, title } : record.values;
    const { name, version } = await documentControl.saveRecord(type, { id, values });
    page.toast(`Saved ${name || 'work'} to Document Control v${version}`);
    page.setPage('documents');
  }

  function uploadLogo(): void {
    if (isOwnerOrAdmin(page.role())) page.account().uploadOrganizationLogo();
    else page.toast('An organization owner or administrator must upload its logo', 'failure');
  }

  const homeActions: ReadonlyMap<string, () => unknown> = new Map<string, () => unknown>([
    ['new-workspace', () => page.account().openOrg('create')],
    ['switch-workspace', () => page.account().switchOrg()],
    ['join-workspace', () => page.account().openOrg('join')],
    ['members', () => page.account().managePeople()],
    ['upload-logo', uploadLogo],
    [
      'sync',
      () => {
        void page.syncNow();
        page.toast('Checking workspace synchronization');
      },
    ],
    ['review-rekey-edits', async () => (await modules.load('reviewHeldEdits'))()],
  ]);

  const openPage = (key: string): void => {
    sections.setPage(key);
    // The keyboard goes on from the page that was opened.
    byId('view', HTMLElement).focus({ preventScroll: true });
    // Without an organization every page only says that one is needed, and has no button for it.
    const { user, organizations, openOrg } = page.account();
    if (user && organizations.length === 0) openOrg();
  };

  const print = async (type: EntityType, id: string): Promise<void> =>
    (await modules.load('printing')).printItemRecord(page, type, id);

  const save = async (type: string, id: string, control: HTMLElement): Promise<void> => {
    if (control instanceof HTMLButtonElement) {
      await whileDisabled(control, () => saveWork(type, id));
    }
  };

  /**
   * The markers in the order in which they count, and what a click on each does. They count in the
   * whole document, also in dialogs, so no module may use one of these names for its own controls.
   */
  const routes: readonly (readonly [
    marker: string,
    handle: (value: string, id: string, control: HTMLElement) => unknown,
  ])[] = [
    ['data-print-record', (type, id) => print(type as EntityType, id)],
    ['data-print-template', (id) => modules.templateActions?.printTemplate(id)],
    ['data-save-work', save],
    ['data-home', (action) => homeActions.get(action)?.()],
    ['data-template', (id) => modules.templateActions?.openTemplate(id)],
    ['data-export', (id) => modules.templateActions?.exportTemplate(id)],
    ['data-page', openPage],
    ['data-add', (type) => editor.openItem(type)],
    ['data-edit', (type, id) => editor.openItem(type, id)],
  ];

  async function route(event: MouseEvent): Promise<void> {
    const { target } = event;
    if (!(target instanceof Element)) return;
    if (sections.current() === 'messenger' && modules.messenger?.click(event)) return;
    if (modules.vault?.click(event)) return;
    for (const [marker, handle] of routes) {
      const control = target.closest<HTMLElement>(`[${marker}]`);
      if (!control) continue;
      await handle(control.getAttribute(marker) ?? '', control.dataset.id ?? '', control);
      return;
    }
  }

  document.addEventListener('click', (event) => {
    route(event).catch((error: unknown) => page.toast(messageOf(error), 'failure'));
  });
}
