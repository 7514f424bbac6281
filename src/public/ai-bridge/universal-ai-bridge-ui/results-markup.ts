// What providers have answered, and the ways to keep it.

import { cutText, textOf } from '../../common/text.js';
import type { MaterializedRecord } from '../../log/core.js';
import { html, type Markup } from '../../ui/markup.js';
import type { LocalWorkspace } from '../../ui/page.js';
import { toldApart } from '../../ui/told-apart.js';
import type { BridgeWorkReceipt, ProviderProposal } from '../bridge-answers.js';
import { adviceOn } from './advice.js';
import { EMPLOYEE_FIELD } from './entries.js';
import { learnersOf } from './saving.js';
import { type Coordination, combinedDraftOf, type Speech } from './state.js';

/**
 * Draws what providers have answered: a briefing from several through VESK, or the receipt of a
 * single one, each with the buttons for keeping it. Both show the answers through output() and
 * mark those that were cut off. The buttons name an action, and the values around them, such as a
 * proposal's index and the chosen employee, are what the saving code later works from. Controls
 * for saving depend on canSave, which the caller derives from the role.
 */
const shortId = (id: string): string => id.slice(0, 8);

/** It scrolls, so the keyboard has to be able to reach it. */
const output = (text: string): Markup => html`<div class="output" tabindex="0">${text}</div>`;

/** Below an answer whose end is missing, which often can't be seen from its words. */
const CUT_OFF = html`<p class="muted" data-icon="warning"> The AI service stopped before the end of this answer.</p>`;

/** Nothing keeps what a provider has answered, and phones load a page again that was out of sight for a while. */
const PASSING = 'This answer isn’t kept. Save or copy it.';
/**
 * Stands with the buttons that create drafts, tasks and lessons for others to review, since saving
 * alone tells no one.
 */
const NOBODY_ASKED = 'Nobody is notified: tell them yourself.';

/**
 * The mark for a missing end is inside the fold, right after the text it belongs to, so it is seen
 * only once the fold is open.
 */
const fold = (summary: string, text: string, isCutOff = false): Markup =>
  html`<details class="fold"><summary>${summary}</summary>${output(text)}${isCutOff && CUT_OFF}</details>`;

export function briefingMarkup(
  coordination: Coordination,
  speech: Speech | null,
  canSave: boolean,
): Markup {
  const { coordinationId, voiceText, providers, failures } = coordination;
  // Without a combined draft its fold, the button for saving it and the remark about notifying
  // others are all left out. The button and the remark also need canSave.
  const draft = combinedDraftOf(coordination);
  // Two failures read like "A: timed out; B: refused". With none the text is empty, and the error
  // message isn't drawn.
  const failed = failures.map(({ label, error }) => `${label}: ${error}`).join('; ');
  // The speech has three stages. Null means silence; isHeard false means the voice is being
  // prepared, with a progress bar; true means it is reading, and only then does the stop button
  // stand out. The bar compares with false exactly, since a missing speech gives undefined and
  // must not show it. The status line stays in place even when empty, so that changes to it can be
  // announced.
  return html`<div class="stack tight bridge-part" data-key="${coordinationId}">
    <h3>VESK · Unified provider briefing</h3>
    ${output(voiceText)}
    ${failed && html`<p class="message error">Incomplete provider work: ${failed}</p>`}
    ${adviceOn(failures).map((advice) => html`<p class="message">${advice}</p>`)}
    <div class="stack tight">
      ${providers.map(({ label, model, purpose, receiptId, text, textIsCutOff }) =>
        fold(
          `${label} / ${model} · ${purpose} · ${shortId(receiptId)}`,
          text || 'Provider returned only a review proposal.',
          textIsCutOff,
        ),
      )}
      ${draft && fold('Corra preparation draft · unverified', draft)}
    </div>
    <div class="cluster">
      <button type="button" data-icon="play" data-bridge-action="hear-vesk">Hear VESK briefing</button>
      <button type="button" class="${!speech?.isHeard && 'quiet'}" data-icon="stop" data-bridge-action="stop-vesk">Stop VESK audio</button>
      ${draft && canSave && html`<button type="button" data-bridge-action="corra-review-draft">Save draft for Corra review</button>`}
    </div>
    <small class="muted">${PASSING} ${draft && canSave && NOBODY_ASKED}</small>
    <p class="message" role="status">${speech && (speech.isHeard ? 'VESK is reading out this briefing.' : 'Preparing VESK’s voice…')}</p>
    ${speech?.isHeard === false && html`<progress aria-label="Preparing VESK’s voice"></progress>`}
    <small class="muted">No provider voice impersonation. All provider conclusions remain unverified until reviewed.</small>
  </div>`;
}

/**
 * The index is the proposal's place in the receipt, and saveProposal() looks it up there again, so
 * proposals must not be sorted or filtered before they are drawn. The button's value carries the
 * kind, which save() compares with the proposal it finds. Only the excerpt is cut to 450; saving
 * starts from the full content.
 */
const proposalMarkup = ({ kind, title, content }: ProviderProposal, index: number): Markup =>
  html`<article class="stack tight bridge-part" data-id="${index}">
    <h3>${kind}: ${title}</h3>
    <p class="muted bridge-excerpt">${cutText(content, 450)}</p>
    <div class="cluster">
      <button type="button" data-bridge-action="save-proposal" value="${kind}">Review and save this ${kind} draft</button>
    </div>
  </article>`;

function saveMarkup(learners: readonly MaterializedRecord[]): Markup {
  // Names are made from the whole list, so that employees with the same name and role can be told
  // apart. save() reads the option's text back from the page to name the employee in its question.
  const nameFor = toldApart(
    learners,
    ({ values }) => `${textOf(values.name)} · ${textOf(values.role)}`,
  );
  // With nobody to teach, the only option has an empty value, which lessonOf() refuses. The choice
  // matters for lessons alone; documents and tasks ignore it.
  return html`<div class="stack bridge-part">
    <label class="field">
      <span>Target AI employee (for proposed training only)</span>
      <select id="${EMPLOYEE_FIELD}">
        ${learners.length === 0 && html`<option value="">No AI employee to teach yet</option>`}
        ${learners.map((learner) => html`<option value="${learner.id}">${nameFor(learner)}</option>`)}
      </select>
    </label>
    <div class="cluster">
      <button type="button" data-bridge-action="save-document">Save to Document Control as draft</button>
      <button type="button" data-bridge-action="save-task">Create review task</button>
      <button type="button" data-bridge-action="save-training">Submit lesson for review</button>
    </div>
    <small class="muted">${NOBODY_ASKED}</small>
  </div>`;
}

/**
 * The tabindex of -1 lets a script move the focus to the result without adding a stop for the Tab
 * key. A model may answer with proposals only, so an empty text is replaced by a remark. Members
 * who can't edit still get to read everything, with a message in place of the general save
 * buttons.
 */
export const receiptMarkup = (
  { receiptId, provider, model, text, textIsCutOff, proposals }: BridgeWorkReceipt,
  workspace: LocalWorkspace,
  canSave: boolean,
): Markup =>
  html`<section class="panel stack" id="bridgeResult" tabindex="-1">
    <header class="section-heading">
      <h2>External AI work result — review required</h2>
      <p class="muted">Provider ${provider} · ${model} · receipt ${shortId(receiptId)} · no tools executed automatically</p>
    </header>
    ${output(text || 'Model returned a tool proposal without standalone prose.')}
    ${textIsCutOff && CUT_OFF}
    <small class="muted">${PASSING}</small>
    ${proposals.map(proposalMarkup)}
    ${canSave ? saveMarkup(learnersOf(workspace)) : html`<p class="message">Editing access is required to save reviewed model work.</p>`}
  </section>`;
