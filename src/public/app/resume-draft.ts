// Opens again what a member was writing when the page ended, once they are back in its organization.

import { hearOfOthers } from '../ui/conflict.js';
import { dropDraftsOf, findDrafts, latestDraft } from '../ui/drafts.js';
import { isInDialog } from '../ui/occupied.js';
import type { Page } from '../ui/page.js';
import { rememberMember } from '../ui/same-member.js';
import { type Editor, NOT_SAVED_YET } from './editor.js';
import type { PageModules } from './modules.js';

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

  /** By the kind of dialog with which a draft's place begins. */
  const openers: Readonly<
    Record<string, (...about: [string, string, string]) => Promise<() => void | Promise<void>>>
  > = {
    item: async (type, id, date) => () =>
      editor.openItem(type, id || undefined, date === '' ? {} : { date }),
    async form(templateId, id) {
      const { openForm } = await modules.load('workTools');
      return () => openForm(templateId, id);
    },
    async template() {
      const { openNewTemplate } = await modules.load('templateLibrary');
      return openNewTemplate;
    },
    async lesson(employeeId) {
      const { openTraining } = await modules.load('workforce');
      return () => openTraining(employeeId);
    },
    async assignment(employeeId) {
      const { openAssignment } = await modules.load('workforce');
      return () => openAssignment(employeeId);
    },
    async reference(employeeId) {
      const { openReference } = await modules.load('workforce');
      return () => openReference(employeeId);
    },
    async hiring(profileId) {
      const { openHiring } = await modules.load('workforce');
      return () => openHiring(profileId);
    },
    async employee(employeeId) {
      const { openEmployee } = await modules.load('workforce');
      return () => openEmployee(employeeId);
    },
    async review(worklogId) {
      const { openReview } = await modules.load('workforce');
      return () => openReview(worklogId);
    },
    async assessment(worklogId) {
      const { openAssessment } = await modules.load('workforce');
      return () => openAssessment(worklogId);
    },
    async 'sheet-assessment'(worklogId) {
      const { openSheetAssessment } = await modules.load('workforce');
      return () => openSheetAssessment(worklogId);
    },
    async question(employeeId) {
      const { openQuestion } = await modules.load('livePanel');
      return () => openQuestion(employeeId);
    },
    async handoff(worklogId) {
      const { openHandoff } = await modules.load('livePanel');
      return () => openHandoff(worklogId);
    },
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
    dropDraftsOf(new Set(workspace.ops.map(({ entityId }) => entityId)));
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
