// The one editor of every shared record. It saves only what the member changed, as one operation.

import { messageOf } from '../common/text.js';
import { type EntityType, getRecord } from '../log/core.js';
import { whenClosed } from '../ui/dialogs.js';
import { byId } from '../ui/elements.js';
import type { Change, LocalWorkspace, Page } from '../ui/page.js';
import { rememberMember } from '../ui/same-member.js';
import { looksConfidential } from './editor/confidential.js';
import { createItemForm, type ItemValues, isSoundPurchase } from './editor/item-form.js';
import type { PageModules } from './modules.js';
import { isEditable, SINGULAR } from './pages.js';

const OBSERVED_AFTER_MS = 450;

interface Editing {
  /** Where the editor was opened; saving goes there, whatever has become active since. */
  readonly workspace: LocalWorkspace;
  readonly type: EntityType;
  readonly id: string | null;
  /**
   * What the filled form showed. Comparing with that, and not with the record, keeps a value that
   * the controls cannot show as it is.
   */
  readonly shown: ItemValues;
  /** Whether its member is still at work where it was opened. */
  readonly isAtHome: () => boolean;
}

export interface Editor {
  /** Opens on a record, or on a new one with the given values. */
  openItem(type: string, id?: string, values?: Readonly<Record<string, unknown>>): void;
}

export function createEditor(page: Page, modules: PageModules): Editor {
  const dialog = byId('itemDialog', HTMLDialogElement);
  const form = createItemForm();
  let editing: Editing | null = null;
  let observing: ReturnType<typeof setTimeout> | undefined;

  async function observe(source: Readonly<Record<string, unknown>>, revision: string, id?: string) {
    const [observed, wasOpen] = [editing, dialog.open];
    // Without its coach the editor works as well.
    const coach = modules.coach ?? (await modules.load('coach').catch(() => null));
    // Advice on an editor that was left while the coach loaded would come too late.
    if (!editing || editing !== observed || dialog.open !== wasOpen) return;
    if (!editing.isAtHome()) return;
    coach?.observe({
      activity: editing.type === 'note' ? 'document' : editing.type,
      source,
      recordId: id ?? editing.id,
      revision,
    });
  }

  function openItem(
    type: string,
    id: string | null = null,
    values: Readonly<Record<string, unknown>> = {},
  ): void {
    const workspace = page.workspace();
    if (!workspace || !isEditable(type)) return;
    const known = id === null ? values : (getRecord(workspace.ops, type, id)?.values ?? {});
    byId('itemDialogTitle', HTMLElement).textContent =
      `${id === null ? 'New' : 'Edit'} ${SINGULAR.get(type)}`;
    byId('itemType', HTMLInputElement).value = type;
    byId('itemId', HTMLInputElement).value = id ?? '';
    byId('itemDelete', HTMLButtonElement).hidden = id === null;
    form.fill(type, known);
    editing = { workspace, type, id, shown: form.read(), isAtHome: rememberMember(page) };
    if (!dialog.open) dialog.showModal();
    if (id === null) byId('itemTitle', HTMLInputElement).focus();
    const { title = '', body = '' } = known;
    void observe({ ...known, title, body }, id === null ? `new-${type}` : `record-${id}`);
  }

  /** What the member changed, or null when something has to be put right first. */
  function changesOf({ id, shown }: Editing, values: ItemValues): ItemValues | null {
    const { title = '', body = '' } = values;
    if (!isSoundPurchase(values))
      page.toast('Enter a valid nonnegative quantity and cost.', 'failure');
    else if (title === '') page.toast('A title is required.', 'failure');
    else if (looksConfidential(`${title} ${body}`)) {
      page.toast(
        'Sensitive details belong in 🔒 Protected Records, not the shared workspace',
        'failure',
      );
    } else if (id === null) return values;
    else {
      return Object.fromEntries(
        Object.entries(values).filter(([name, value]) => value !== shown[name]),
      );
    }
    return null;
  }

  /** Whether the account still belongs to the organization that the editor was opened in. */
  function mayWrite({ workspace }: Editing): boolean {
    const belongs = page.account().organizations.some(({ id }) => id === workspace.id);
    if (!belongs) page.toast('Organization sign-in required', 'failure');
    return belongs;
  }

  /** Shows a change at once, and confirms it when it is on the disk. */
  function write(workspace: LocalWorkspace, change: Change, confirmation: string): void {
    void page.append(workspace, change).then((isSaved) => isSaved && page.toast(confirmation));
    dialog.close();
    page.render();
  }

  function saveItem(): void {
    if (!editing) return;
    const { workspace, type, id } = editing;
    const values = form.read();
    const changes = changesOf(editing, values);
    if (!changes) return;
    if (Object.keys(changes).length === 0) {
      dialog.close();
      return;
    }
    if (!mayWrite(editing)) return;
    const savedAt = new Date().toISOString();
    const entityId = id ?? crypto.randomUUID();
    const patch = {
      ...changes,
      veskContextUpdatedAt: savedAt,
      veskContextUserId: page.account().user?.id ?? null,
    };
    write(workspace, { entityType: type, entityId, patch }, 'Saved on this device');
    void observe(values, savedAt, entityId);
  }

  function deleteItem(): void {
    if (!editing || editing.id === null || !mayWrite(editing)) return;
    const { workspace, type, id } = editing;
    if (!confirm('Delete this item for everyone in the shared workspace?')) return;
    write(workspace, { entityType: type, entityId: id, deleted: true }, 'Item deleted locally');
  }

  async function printEditorDraft(): Promise<void> {
    if (!editing || !page.workspace() || !page.account().user) {
      page.toast('Sign in to your organization to print', 'failure');
      return;
    }
    const values = form.readTyped();
    const title = values.title?.trim() ?? '';
    if (title === '') {
      page.toast('Enter a document title before printing', 'failure');
      return;
    }
    const { type, isAtHome } = editing;
    const { printDraft } = await modules.load('printing');
    if (isAtHome()) printDraft(page, type, title, values);
  }

  byId('itemForm', HTMLFormElement).addEventListener('submit', (event) => {
    event.preventDefault();
    saveItem();
  });
  for (const id of ['itemClose', 'itemCancel']) {
    byId(id, HTMLButtonElement).addEventListener('click', () => dialog.close());
  }
  byId('itemDelete', HTMLButtonElement).addEventListener('click', deleteItem);
  byId('itemPrint', HTMLButtonElement).addEventListener('click', () => {
    printEditorDraft().catch((error: unknown) => page.toast(messageOf(error), 'failure'));
  });
  // A record must not stay in the document for whoever signs in next.
  whenClosed(dialog, () => form.fill('', {}));
  dialog.addEventListener('input', () => {
    clearTimeout(observing);
    observing = setTimeout(() => {
      if (!dialog.open) return;
      const { title, body, date, time, owner } = form.readTyped();
      void observe({ title, body, date, time, owner }, 'live-editor');
    }, OBSERVED_AFTER_MS);
  });

  return { openItem };
}
