// Shows both versions where two people have changed the same line, side by side. Whoever of them decides does so for
// everybody: their edit is made from both.
//
//   const reviewConflicts = createConflictReview(page);
//   reviewConflicts();

import { recordsOf } from '../log/core.js';
import { awaitReading } from '../ui/buttons.js';
import { hearOfOthers } from '../ui/conflict.js';
import { attempt, createDialog, lineWriter, type PageDialog } from '../ui/dialogs.js';
import { html, type Markup } from '../ui/markup.js';
import type { Change, LocalWorkspace, Page } from '../ui/page.js';
import { rememberMember } from '../ui/same-member.js';
import { describeWriter } from '../workspace/last-writer.js';
import { type Conflict, conflictsOf, writerIn } from '../workspace/versions.js';
import { titleOf } from './conflict-notice.js';
import { fieldOf } from './field-names.js';

/** Of long texts only the lines that the other one lacks; the rest is the same, whatever is chosen. */
function ownLines(text: string, other: string): string {
  const known = new Set(other.split('\n'));
  const lines = text.split('\n').filter((line) => !known.has(line));
  return lines.join('\n') || '(nothing)';
}

/** The edits that make one of the two texts the only one. What was deleted comes back with its text. */
export function decisionFor(
  { edit, by, field, text, present, parents }: Conflict,
  takes: boolean,
): readonly Change[] {
  const { entityType, entityId, patch = {} } = edit;
  const isSheet = by.entityType !== entityType;
  const deleted = { entityType: by.entityType, entityId: by.entityId };
  if (by.deleted && !takes) return [{ ...deleted, deleted: true, ...(!isSheet && { parents }) }];
  const { sheetId, address } = patch;
  const place = entityType === 'cell' ? { sheetId, address } : {};
  return [
    ...(isSheet ? [{ ...deleted, patch: {} }] : []),
    { entityType, entityId, patch: { ...place, [field]: takes ? text : present }, parents },
  ];
}

/** Makes the function that opens the review for the active workspace. */
export function createConflictReview(page: Page): () => void {
  let dialog: PageDialog | null = null;

  function entry(workspace: LocalWorkspace, replaced: Conflict, index: number): Markup {
    const { edit, by, field, text, present } = replaced;
    const { entityType: type, entityId: id } = edit;
    const { label } = fieldOf(
      { type, values: recordsOf(workspace.ops)(type, id)?.values ?? {} },
      field,
    );
    const version = (writer: string, lines: string, takes: string, button: string) =>
      html`<div class="stack tight">
        <p><span data-writer="${writer}">Somebody saved it</span>:</p>
        <div class="output" tabindex="0">${lines}</div>
        <button type="button" data-choice="${index}" data-takes="${takes}">${button}</button>
      </div>`;
    return html`<li class="row">
      <div class="stack tight">
        <b>${titleOf(workspace, replaced)} · ${label}</b>
        <div class="cluster">
          ${version(writerIn(workspace, edit), ownLines(text, present), 'yes', 'Use this')}
          ${
            by.deleted
              ? version(writerIn(workspace, by), '(deleted)', 'no', 'Leave it deleted')
              : version(writerIn(workspace, by), ownLines(present, text), 'no', 'Keep this')
          }
        </div>
      </div>
    </li>`;
  }

  return function reviewConflicts() {
    const [workspace, userId] = [page.workspace(), page.account().user?.id];
    if (!workspace || userId === undefined) return;
    const isSameMember = rememberMember(page);
    dialog ??= createDialog('conflictsDialog', { emptiesOnClose: true });
    const { element, part, fill, close, open } = dialog;

    async function decide(shown: Conflict, takes: boolean): Promise<void> {
      await hearOfOthers(page.catchUp);
      if (!isSameMember() || !workspace) throw new Error('Your identity or organization changed');
      const key = JSON.stringify(shown);
      const current = conflictsOf(workspace, userId ?? '');
      if (!current.some((each) => JSON.stringify(each) === key)) {
        draw();
        throw new Error('Somebody has changed this meanwhile. Please look at it again.');
      }
      if (await page.append(workspace, decisionFor(shown, takes)))
        page.toast('Saved on this device');
      page.render();
      draw();
    }

    function draw(): void {
      // The member may have closed it while an action waited.
      if (!workspace || !element.open) return;
      const texts = conflictsOf(workspace, userId ?? '');
      if (texts.length === 0) {
        close();
        return;
      }
      fill(
        'Written in two versions',
        html`
          <p class="muted">Two people changed the same line, and neither had seen the other’s. All else is kept.</p>
          <ul class="rows">${texts.map((each, index) => entry(workspace, each, index))}</ul>
          <div class="actions">
            <button type="button" data-dialog-action="close">Decide later</button>
            <p class="message error" role="alert"></p>
          </div>
        `,
      );
      for (const line of element.querySelectorAll<HTMLElement>('[data-writer]')) {
        void describeWriter(page.account(), workspace.id, line.dataset.writer ?? '').then((words) =>
          line.replaceChildren(words),
        );
      }
      const say = lineWriter(part('[role="alert"]', HTMLElement));
      const buttons = [...element.querySelectorAll<HTMLButtonElement>('[data-choice]')];
      for (const button of buttons) {
        const text = texts[Number(button.dataset.choice)];
        const takes = button.dataset.takes === 'yes';
        button.addEventListener(
          'click',
          () => void attempt(button, say, () => text && decide(text, takes)),
        );
      }
      awaitReading(buttons);
    }

    open();
    draw();
  };
}
