// The templates page, and what its cards offer: start a record, take the text or sheet along, print.

import { SCOUT_GROUP_ORGANIZATION } from '../common/feature-organizations.js';
import { isWriter } from '../common/roles.js';
import {
  asCsv,
  findTemplate,
  type SheetTemplate,
  type StarterTemplate,
} from '../documents/wovent-templates.js';
import { itemsByType } from '../log/core.js';
import {
  isScoutsWorkspace,
  SCOUTS_FORM_LIBRARY,
  type ScoutsResource,
  scoutsTemplateById,
} from '../packs/scouts/scouts-form-library.js';
import { filterScoutsCards, renderScoutsTemplates } from '../packs/scouts/scouts-templates-ui.js';
import { offerDownload } from '../ui/downloads.js';
import type { Page } from '../ui/page.js';
import { rememberMember } from '../ui/same-member.js';
import { previewText } from './editor/printing.js';
import type { Editor } from './editor.js';
import type { ModuleTypes, PageModules } from './modules.js';

const DOWNLOAD_KEPT_MS = 5000;

type Template = StarterTemplate | ScoutsResource;
type Worksheet = ScoutsResource & { readonly body: string };

const isWorksheet = (resource: ScoutsResource): resource is Worksheet =>
  resource.mode === 'draft' && Boolean(resource.body);

export function createTemplateActions(
  page: Page,
  modules: PageModules,
  editor: Editor,
): ModuleTypes['templateActions'] {
  const find = (id: string): Template | null =>
    (isScoutsWorkspace(page.workspace()) && scoutsTemplateById(id)) || findTemplate(id);

  /** A sheet with the records that the workspace already has of its type. */
  const csvOf = (template: SheetTemplate): string =>
    asCsv(template, itemsByType(page.workspace()?.ops, template.type));

  /** Adds a record, shows it among the notes and confirms it when it is on the disk. */
  function addRecord(
    type: StarterTemplate['type'],
    patch: Readonly<Record<string, unknown>>,
    confirmation: string,
  ): string {
    const entityId = crypto.randomUUID();
    const workspace = page.workspace();
    if (workspace) {
      void page
        .append(workspace, { entityType: type, entityId, patch })
        .then((isSaved) => isSaved && page.toast(confirmation));
    }
    page.setPage('notes');
    return entityId;
  }

  function openWorksheet(resource: ScoutsResource): void {
    if (!isWriter(page.role())) {
      page.toast('A registered Scouts editor is required to create drafts', 'failure');
      return;
    }
    if (!isWorksheet(resource)) {
      page.toast('Use the official source for this prescribed or protected form', 'failure');
      return;
    }
    const patch = {
      title: `DRAFT · ${resource.title}`,
      body: resource.body,
      owner: '',
      status: 'open',
      scoutsTemplateId: resource.id,
      scoutsSourceUrl: resource.sourceUrl,
      scopes: SCOUT_GROUP_ORGANIZATION.name,
      classification: 'general-shared-no-sensitive-data',
      corraReview: 'pending',
      templateSource: 'wovent-original-preparation',
    };
    const confirmation = 'Scouts preparation draft created — complete and save for adult review';
    editor.openItem('note', addRecord('note', patch, confirmation));
  }

  async function openTemplate(id: string): Promise<void> {
    const template = page.workspace() && find(id);
    if (!template) return;
    if (template.kind === 'scouts') openWorksheet(template);
    else if (template.kind === 'document') {
      const { type, label, body } = template;
      addRecord(
        type,
        { title: label, body, owner: '', status: 'open' },
        'Template created locally and queued for synchronization',
      );
    } else {
      const isSameMember = rememberMember(page);
      const workTools = await modules.load('workTools');
      if (isSameMember()) workTools.createTemplateSheet(template);
    }
  }

  async function copy(text: string): Promise<void> {
    try {
      await navigator.clipboard.writeText(text);
      page.toast('Template copied');
    } catch {
      page.toast('Clipboard unavailable; create the template and copy its text.', 'failure');
    }
  }

  async function exportTemplate(id: string): Promise<void> {
    const template = find(id);
    if (!template) return;
    if (template.kind === 'sheet') {
      const date = new Date().toISOString().slice(0, 10);
      offerDownload({
        // Without this mark, spreadsheet programs read accents in the machine's old encoding.
        content: `\ufeff${csvOf(template)}`,
        name: `Wovent-${template.id}-${date}.csv`,
        type: 'text/csv;charset=utf-8',
        keptMs: DOWNLOAD_KEPT_MS,
      });
      page.toast('Spreadsheet exported as CSV');
    } else if (template.kind === 'document' || isWorksheet(template)) await copy(template.body);
    else page.toast('Restricted or official forms may only be opened from their source', 'failure');
  }

  function printTemplate(id: string): void {
    if (!page.workspace() || !page.account().user) {
      page.toast('Organization sign-in required', 'failure');
      return;
    }
    const template = find(id);
    if (!template) {
      page.toast('Template not found in this organization', 'failure');
      return;
    }
    const isScouts = template.kind === 'scouts';
    if (isScouts && template.mode !== 'draft') {
      page.toast('Open this prescribed or protected form at its official source', 'failure');
      return;
    }
    const content = template.kind === 'sheet' ? csvOf(template) : template.body;
    if (!content) {
      page.toast('This template cannot be printed directly', 'failure');
      return;
    }
    previewText(page, {
      title: isScouts ? template.title : template.label,
      content,
      revision: template.kind === 'sheet' ? 'With present records' : 'Blank reusable template',
      classification: isScouts
        ? 'Scouts preparation — not an official national form'
        : 'Wovent template',
      note: isScouts
        ? 'Use an original Scouts Canada form when required. Authorized adult review is mandatory.'
        : '',
    });
  }

  for (const kind of ['input', 'change']) {
    document.addEventListener(kind, ({ target }) => {
      const isSearch =
        target instanceof Element &&
        target.matches('#scoutsTemplateQuery, #scoutsTemplateCategory');
      if (isSearch) filterScoutsCards(document);
    });
  }

  return {
    render: (workspace) =>
      isScoutsWorkspace(workspace) ? renderScoutsTemplates(SCOUTS_FORM_LIBRARY) : [],
    openTemplate,
    exportTemplate,
    printTemplate,
  };
}
