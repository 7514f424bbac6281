// How a pack is installed: build its plan, show it, build it again, and commit what was shown.

import { lineWriter } from '../ui/dialogs.js';
import { html, type Markup } from '../ui/markup.js';
import type { LocalWorkspace } from '../ui/page.js';
import type { WorkforcePage } from '../workforce/ai-workforce/page.js';
import { actions, closeButton, pressButton } from '../workforce/workbench/markup.js';
import type { PlannedChange } from './pack-planner.js';

export interface PackImport<Plan> {
  /**
   * Whether the active organization is the one that the pack is for. Whether the member is an owner
   * or admin is checked separately.
   */
  readonly isItsOrganization: (page: WorkforcePage) => boolean;
  readonly build: (workspace: LocalWorkspace) => Promise<Plan>;
  readonly summary: (plan: Plan) => Markup;
  readonly texts: {
    readonly notAllowed: string;
    readonly title: string;
    readonly preparing: string;
    readonly noBatchCommit: string;
    readonly organizationChanged: string;
    readonly ready?: (count: number) => string;
    readonly nothingNew: string;
    readonly button: string;
    readonly noLongerAllowed: string;
    readonly saving?: string;
    readonly planChanged: string;
    readonly failurePrefix: string;
    readonly saved: (plan: Plan) => string;
  };
}

export async function openPackImport<Plan extends { readonly changes: readonly PlannedChange[] }>(
  page: WorkforcePage,
  { isItsOrganization, build, summary, texts }: PackImport<Plan>,
): Promise<void> {
  const isAllowed = (): boolean => page.canManage() && isItsOrganization(page);
  if (!isAllowed()) return page.notify(texts.notAllowed, 'failure');
  const dialog = page.shell(texts.title);
  const isStillAllowed = (): boolean => dialog.isAtHome() && isAllowed();

  async function save(plan: Plan, showStatus: (text: string) => void): Promise<void> {
    if (!isStillAllowed()) return dialog.refuse(texts.noLongerAllowed);
    showStatus(texts.saving ?? '');
    try {
      await page.refreshRole();
      // Another admin may have imported the pack while this computer slept. What is there twice can only
      // be deleted one by one.
      await page.catchUp();
      const current = await build(dialog.organization);
      // Closing the dialog cancels the import. The member may have started a second one that waits
      // for the same slow node, and both would write.
      if (!dialog.isShown()) return;
      // The batch goes to whichever organization is active, and all that took a while.
      if (!isStillAllowed()) return dialog.refuse(texts.noLongerAllowed);
      if (current.changes.length !== plan.changes.length) throw new Error(texts.planChanged);
      const isStored = await page.commitBatch(plan.changes);
      page.conclude(dialog, isStored && texts.saved(plan));
    } finally {
      showStatus('');
    }
  }

  await dialog.load(texts.preparing, {}, async () => {
    if (typeof page.commitBatch !== 'function') throw new Error(texts.noBatchCommit);
    const plan = await build(dialog.organization);
    if (!dialog.isAtHome()) throw new Error(texts.organizationChanged);
    if (!dialog.isShown()) return;
    const count = plan.changes.length;
    dialog.show(html`${summary(plan)}
      <p class="message" role="status">${count > 0 ? texts.ready?.(count) : texts.nothingNew}</p>
      ${actions(closeButton('Close'), count > 0 && pressButton('import', texts.button, 'primary'))}`);
    const showStatus = lineWriter(dialog.part('[role="status"]', HTMLElement));
    const wording = { prefix: texts.failurePrefix, quiet: true };
    dialog.onPress('import', () => save(plan, showStatus), wording);
  });
}

/** A collapsed list of whom a plan covers. */
export const staffList = (title: string, lines: readonly string[]): Markup =>
  html`<details class="fold">
    <summary>${title}</summary>
    <ul class="rows">${lines.map((line) => html`<li class="row"><span>${line}</span></li>`)}</ul>
  </details>`;
