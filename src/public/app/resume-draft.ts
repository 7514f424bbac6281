// Opens again what a member was writing when the page ended, once they are back in its organization.

import { textOf } from '../common/text.js';
import type { WorkspaceOperation } from '../log/core.js';
import { dropSavedDrafts, findDrafts, type KeptDraft, latestDraft } from '../ui/drafts.js';
import { isInDialog } from '../ui/occupied.js';
import { hearOfOthers } from '../ui/open-edit.js';
import type { Page } from '../ui/page.js';
import { rememberMember } from '../ui/same-member.js';
import { type Editor, NOT_SAVED_YET } from './editor.js';
import type { ModuleName, ModuleTypes, PageModules } from './modules.js';

const linesOf = (text: unknown): readonly string[] =>
  textOf(text)
    .split('\n')
    .map((line) => line.trim());

/**
 * Whether an edit is what a member was writing in the editor of a record. It may have come together with lines of others
 * when it was saved.
 */
function isEditOf(draft: KeptDraft, { entityType, entityId, patch }: WorkspaceOperation): boolean {
  const { userId, about, typed, before, keptAt } = draft;
  return (
    about === `item/${entityType}/${entityId}` &&
    patch?.veskContextUserId === userId &&
    Date.parse(textOf(patch.veskContextUpdatedAt)) >= keptAt &&
    Object.entries(typed).every(([field, text]) => {
      const held = new Set([before[field], patch[field]].flatMap(linesOf));
      return field in patch && linesOf(text).every((line) => held.has(line));
    })
  );
}

/** Makes the function that is called whenever the member or the organization may have changed. */
export function createDraftResumption(
  page: Page,
  {
    modules,
    editor,
    ready,
  }: {
    readonly modules: PageModules;
    readonly editor: Editor;
    /** Completes when the device's records are there. */
    readonly ready: Promise<void>;
  },
): () => Promise<void> {
  let isSameMember = (): boolean => false;

  type Open<Result> = (id: string, more: string, date: string) => Result;
  /** A dialog of a module, which has to be loaded first. */
  const inModule =
    <Name extends ModuleName>(name: Name, find: (module: ModuleTypes[Name]) => Open<unknown>) =>
    async (...about: Parameters<Open<unknown>>) => {
      const open = find(await modules.load(name));
      return () => open(...about);
    };
  /** By the kind of dialog with which a draft's place begins. */
  const openers: Readonly<Record<string, Open<Promise<() => unknown>>>> = {
    item: async (type, id, date) => () =>
      editor.openItem(type, id || undefined, date === '' ? {} : { date }),
    form: inModule('workTools', ({ openForm }) => openForm),
    template: inModule('templateLibrary', ({ openNewTemplate }) => openNewTemplate),
    lesson: inModule('workforce', ({ openTraining }) => openTraining),
    assignment: inModule('workforce', ({ openAssignment }) => openAssignment),
    reference: inModule('workforce', ({ openReference }) => openReference),
    hiring: inModule('workforce', ({ openHiring }) => openHiring),
    employee: inModule('workforce', ({ openEmployee }) => openEmployee),
    review: inModule('workforce', ({ openReview }) => openReview),
    assessment: inModule('workforce', ({ openAssessment }) => openAssessment),
    'sheet-assessment': inModule('workforce', ({ openSheetAssessment }) => openSheetAssessment),
    question: inModule('livePanel', ({ openQuestion }) => openQuestion),
    handoff: inModule('livePanel', ({ openHandoff }) => openHandoff),
  };

  return async () => {
    if (isSameMember()) return;
    isSameMember = rememberMember(page);
    const isStillHere = isSameMember;
    await Promise.all([findDrafts(), ready]);
    const [userId, workspace] = [page.account().user?.id, page.workspace()];
    if (!isStillHere() || userId === undefined || !workspace || page.role() === 'viewer') return;
    if (latestDraft(userId, workspace.id) === undefined) return;
    // A killed browser forgets what it did last. Among that may be that it removed the draft of what was
    // saved, and even the record itself, which the node has.
    await hearOfOthers(page.catchUp);
    if (!isStillHere()) return;
    dropSavedDrafts((draft) =>
      workspace.ops.some((edit) => edit.entityId === draft.recordId || isEditOf(draft, edit)),
    );
    const about = latestDraft(userId, workspace.id)?.split('/') ?? [];
    const [kind = '', first = '', id = '', date = ''] = about;
    if (kind === 'dialog') {
      const title = about.slice(2).join('/');
      page.toast(`What you were writing in “${title}” is not saved yet. Open it to go on.`);
    }
    try {
      const open = await openers[kind]?.(first, id, date);
      // Whatever the member has opened meanwhile comes first; the draft waits in its own dialog.
      if (!open || !isStillHere() || isInDialog()) return;
      await open();
      // The editor of records says so itself.
      if (kind !== 'item') page.toast(NOT_SAVED_YET);
    } catch {
      // What it was about is gone, or no longer the member's to change.
    }
  };
}
