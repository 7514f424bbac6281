// Shows what is missing since a text was replaced by somebody who had not seen it. The member puts it
// back, or leaves it as it is.
//
//   const reviewReplacedTexts = createReplacedTextsReview(page, replaced);
//   reviewReplacedTexts();

import { textOf } from '../common/text.js';
import { historyOf, recordsOf } from '../log/core.js';
import { awaitReading } from '../ui/buttons.js';
import { hearOfOthers } from '../ui/conflict.js';
import { attempt, createDialog, lineWriter, type PageDialog } from '../ui/dialogs.js';
import { html, type Markup } from '../ui/markup.js';
import type { LocalWorkspace, Page } from '../ui/page.js';
import { rememberMember } from '../ui/same-member.js';
import { describeWriter } from '../workspace/last-writer.js';
import {
  deletedSheetOf,
  linesOf,
  missingLines,
  placeOfCell,
  type ReplacedText,
  type ReplacedTexts,
} from '../workspace/replaced-texts.js';
import { fieldOf } from './field-names.js';
import { titleOf } from './replaced-notice.js';

function describeField(
  { ops }: LocalWorkspace,
  { entityType: type, entityId, field }: ReplacedText,
) {
  const find = recordsOf(ops);
  const values =
    type === 'cell' ? { ...placeOfCell(find, entityId) } : (find(type, entityId)?.values ?? {});
  return fieldOf({ type, values }, field);
}

/**
 * A short field takes one text. Each that was replaced there is offered by itself, and whole: a cell can hold
 * several lines, of which the other version may have had some.
 */
function textsApart(
  workspace: LocalWorkspace,
  findHistory: ReturnType<typeof historyOf>,
  text: ReplacedText,
): readonly ReplacedText[] {
  if (describeField(workspace, text).isLong) return [text];
  const { entityType, entityId, field } = text;
  const written = findHistory(entityType, entityId).map(({ patch }) => linesOf(patch?.[field]));
  // A review may have left a text out, so that no edit shows which lines belong together.
  const isLeftOut = (line: string): boolean => !written.some((lines) => lines.includes(line));
  const texts: ReplacedText[] = [];
  for (const line of text.lines) {
    if (texts.some(({ lines }) => lines.includes(line))) continue;
    const leftOut = entityType === 'cell' ? text.lines.filter(isLeftOut) : [line];
    texts.push({ ...text, lines: written.findLast((lines) => lines.includes(line)) ?? leftOut });
  }
  return texts;
}

/** What stands in a text's place, as far as it shows. */
function presentOf({ ops }: LocalWorkspace, text: ReplacedText): string {
  const find = recordsOf(ops);
  const record = find(text.entityType, text.entityId);
  const isShown = record && !record.deleted && !deletedSheetOf(find, text);
  return isShown ? textOf(record.values[text.field]) : '';
}

/** A missing text with what stands in its place. */
interface Entry {
  readonly text: ReplacedText;
  readonly present: string;
}

/**
 * What has come into the place of a text since its entry was drawn, or comes back with a deleted record. The
 * member hasn't seen it.
 */
function unseenIn({ ops, writerOf }: LocalWorkspace, { text, present }: Entry): ReplacedText[] {
  const { entityType, entityId, field } = text;
  const last = historyOf(ops)(entityType, entityId).findLast(({ patch = {} }) =>
    Object.hasOwn(patch, field),
  );
  const value = textOf(last?.patch?.[field]);
  return last && value !== present
    ? [{ entityType, entityId, field, userId: writerOf(last.opId), lines: linesOf(value) }]
    : [];
}

/** Makes the function that opens the review for the active workspace. */
export function createReplacedTextsReview(page: Page, replaced: ReplacedTexts): () => void {
  let dialog: PageDialog | null = null;

  function entry(workspace: LocalWorkspace, { text, present }: Entry, index: number): Markup {
    const { label, isLong } = describeField(workspace, text);
    const find = recordsOf(workspace.ops);
    const isSheetDeleted = deletedSheetOf(find, text) !== null;
    const isDeleted = isSheetDeleted || find(text.entityType, text.entityId)?.deleted === true;
    return html`<li class="row">
      <div class="stack tight">
        <b>${titleOf(find, text)}</b>
        <p>${label}, as <span data-writer="${text.userId}">somebody saved it</span>:</p>
        <div class="output" tabindex="0">${text.lines.join('\n')}</div>
        ${
          isDeleted &&
          html`<p>
            ${
              isSheetDeleted
                ? 'The spreadsheet has been deleted. It comes back with the text.'
                : 'This has been deleted. It comes back with the text.'
            }
          </p>`
        }
        ${!isLong && present !== '' && html`<p class="muted">Stands there now: ${present}</p>`}
      </div>
      <button type="button" class="quiet" data-put-back="${index}">
        ${isLong || present === '' ? 'Add it again' : 'Use this instead'}
      </button>
    </li>`;
  }

  async function nameWriter({ id }: LocalWorkspace, userId: string): Promise<void> {
    const words = await describeWriter(page.account(), id, userId);
    const lines = dialog?.element.querySelectorAll<HTMLElement>('[data-writer]') ?? [];
    for (const line of lines) if (line.dataset.writer === userId) line.replaceChildren(words);
  }

  /** Writes a text where it was; what stands there now stays where there is room for both. */
  async function putBack(workspace: LocalWorkspace, text: ReplacedText): Promise<boolean> {
    const { entityType, entityId, field } = text;
    const find = recordsOf(workspace.ops);
    const value = textOf(find(entityType, entityId)?.values[field]);
    // A deleted record still has its text, which only has to be written again.
    const shown = new Set(value.split('\n').map((line) => line.trimEnd()));
    const lines = missingLines(find, text).filter((line) => !shown.has(line));
    const isAdded = lines.length === 0 || describeField(workspace, text).isLong;
    const whole = isAdded ? [value, ...lines].filter((line) => line !== '') : text.lines;
    // By its sheet, an edit of a cell is found when somebody deletes that at the same time.
    const place = entityType === 'cell' ? placeOfCell(find, entityId) : {};
    const sheet = deletedSheetOf(find, text);
    return page.append(workspace, [
      ...(sheet
        ? [{ entityType: sheet.type, entityId: sheet.id, patch: { title: sheet.values.title } }]
        : []),
      { entityType, entityId, patch: { ...place, [field]: whole.join('\n') } },
    ]);
  }

  return function reviewReplacedTexts() {
    const [workspace, userId] = [page.workspace(), page.account().user?.id];
    if (!workspace || userId === undefined) return;
    const owner = { workspace, userId };
    const isSameMember = rememberMember(page);
    dialog ??= createDialog('replacedTextsDialog', { emptiesOnClose: true });
    const { element, part, fill, close, open } = dialog;

    async function act(action: () => unknown): Promise<void> {
      await hearOfOthers(page.catchUp);
      if (!isSameMember()) throw new Error('Your identity or organization changed');
      await action();
      page.render();
      draw();
      awaitReading(element.querySelectorAll<HTMLButtonElement>('[data-put-back], [data-leave]'));
    }

    function draw(): void {
      // The member may have closed it while an action waited.
      if (!workspace || !element.open) return;
      const missing = replaced.read(owner);
      const findHistory = historyOf(workspace.ops);
      const entries = missing
        .flatMap((text) => textsApart(workspace, findHistory, text))
        .map((text): Entry => ({ text, present: presentOf(workspace, text) }));
      if (entries.length === 0) {
        close();
        return;
      }
      fill(
        'Written in two versions',
        html`
          <p class="muted">
            Another version has replaced this, for example because a device was offline. What you leave as it is
            won’t be offered again.
          </p>
          <ul class="rows">${entries.map((each, index) => entry(workspace, each, index))}</ul>
          <div class="actions">
            <button type="button" class="quiet" data-leave>
              ${entries.length === 1 ? 'Leave it as it is' : 'Leave all as they are'}
            </button>
            <button type="button" data-dialog-action="close">Keep for later</button>
            <p class="message error" role="alert"></p>
          </div>
        `,
      );
      const writers = new Set(entries.map(({ text }) => text.userId));
      for (const writer of writers) void nameWriter(workspace, writer);
      const say = lineWriter(part('[role="alert"]', HTMLElement));
      const on = (button: HTMLButtonElement, action: () => unknown): void =>
        button.addEventListener('click', () => void attempt(button, say, () => act(action)));
      on(part('[data-leave]', HTMLButtonElement), () => replaced.settle(owner, missing));
      for (const button of element.querySelectorAll<HTMLButtonElement>('[data-put-back]')) {
        const each = entries[Number(button.dataset.putBack)];
        if (!each) continue;
        on(button, async () => {
          const unseen = unseenIn(workspace, each);
          const saving = putBack(workspace, each.text);
          replaced.keep(owner, unseen);
          if (!(await saving)) return;
          replaced.settle(owner, [each.text]);
          page.toast('Saved on this device');
        });
      }
    }

    open();
    draw();
  };
}
