// What people teach an employee from its own signed work, and the list of those lessons. The node
// keeps them in a ledger of its own; nothing is written to the workspace.

import { fieldsOf, listOf } from '../../common/fields.js';
import { bothEnds, textOf } from '../../common/text.js';
import { localTime } from '../../ui/device-time.js';
import { html, type Markup } from '../../ui/markup.js';
import { REVIEWED_EXPERIENCE } from '../workbench/cited-sources.js';
import type { Answer } from '../workbench/dialog-frame.js';
import {
  actions,
  askedLine,
  badge,
  caution,
  choiceField,
  closeButton,
  deliveredText,
  entered,
  fold,
  footnote,
  form,
  identifier,
  MESSAGE_LINE,
  pressButton,
  submitButton,
  textField,
} from '../workbench/markup.js';
import { nameOf, type Roster, withId } from '../workbench/roster.js';
import { taughtFrom } from '../workbench/taught-knowledge.js';
import type { NodeStateReader } from './node-state.js';
import type { WorkforcePage } from './page.js';
import { awaitsExperienceReview, confirms, requireWork } from './signed-work.js';

const ROUTE = 'telk/experience';
const LATEST_REVIEWS = 50;

/** The node takes one review of each result. Whoever writes a second one must not learn so afterwards. */
const REVIEWED =
  'This was reviewed before. To review it anew, first revoke that under “View or revoke reviewed learning”.';

export function reviewVESKExperience(
  page: WorkforcePage,
  worklogId: string,
  node: NodeStateReader,
): void {
  page.requireManager('Signed-in owner or administrator review is required');
  const log = requireWork(
    page,
    worklogId,
    awaitsExperienceReview,
    'An independently signed VESK work product is required',
  );
  const isReviewed = (): boolean =>
    node.of(textOf(log.values.organizationId))?.reviewed.has(worklogId) === true;
  if (isReviewed()) throw new Error(REVIEWED);
  const { values } = log;
  const { employee, subject } = page.roster().creditOf(log);
  const name = employee || 'Specialist';
  const dialog = page.shell(`Teach VESK from verified work · ${name}`);
  dialog.show(
    form(
      subject && html`<h3>${subject}</h3>`,
      askedLine(values.question),
      deliveredText(values.response, 'No generated text'),
      fold(`Signed employee work · ${name}`, identifier('Signed task ', values.nodeTaskId)),
      choiceField(
        'Reviewer decision',
        'verdict',
        [
          ['corrected', 'Correct and teach the employee'],
          ['accepted', 'Accept internal process guidance (not professional certification)'],
          ['rejected', 'Reject the outcome; record what was wrong'],
        ],
        { required: true },
      ),
      textField('Reviewer-written lesson or correction', 'lesson', {
        required: true,
        min: 30,
        max: 1400,
        rows: 4,
      }),
      textField('Approved source reference (optional)', 'sourceReference', { max: 350 }),
      footnote(
        'Do not enter passwords, private youth/medical/personnel records, or other restricted information.',
      ),
      caution(
        'This model output is not independently accepted. Your correction is encrypted separately and will be made available only to the same employee in this organization, whose answers may quote it to all members. It never certifies expert competence, trains model weights, or grants tools.',
      ),
      actions(closeButton('Cancel'), submitButton('Record verified human feedback')),
    ),
  );
  dialog.keepDraft(`review/${worklogId}`);

  /** A colleague may have reviewed it since the page has asked the node. */
  async function lookAgain(): Promise<void> {
    await node.refresh();
    if (isReviewed() && dialog.isShown()) dialog.say(REVIEWED);
  }
  void lookAgain();
  dialog.onSubmit(
    async (data) => {
      if (!page.canManage() || !dialog.isAtHome()) {
        return dialog.refuse('Organization changed; feedback cancelled');
      }
      const answer = await dialog.call(ROUTE, {
        action: 'review',
        worklogId,
        verdict: entered(data, 'verdict'),
        lesson: entered(data, 'lesson'),
        sourceReference: entered(data, 'sourceReference'),
      });
      if (!confirms(dialog, answer))
        throw new Error('VESK feedback organization response mismatch');
      node.invalidate();
      page.conclude(
        dialog,
        'VESK retained the independently reviewed employee feedback in encrypted organization memory',
      );
    },
    { prefix: 'VESK learning not recorded: ', cut: 180 },
  );
}

/** Whose work a lesson is about, and what that was. */
function subjectOf({ employeeId, worklogId }: Answer, { employees, logs, creditOf }: Roster) {
  const log = withId(logs, worklogId);
  const work = log && (creditOf(log).subject || textOf(log.values.question));
  return [nameOf(withId(employees, employeeId)), bothEnds(work ?? '', 90)]
    .filter(Boolean)
    .join(' · ');
}

/** One that has to be copied is shown whole. */
function lessonIn({ lesson, unusedLesson }: Answer): Markup | false {
  const [used, unused] = [textOf(lesson), textOf(unusedLesson)];
  return unused === ''
    ? used !== '' && html`<small class="muted">“${used}”</small>`
    : html`<p class="muted">Not used any more, since whoever wrote it is no longer owner or admin, or the work is gone: “${unused}” To keep it, copy it, revoke it here and teach it again.</p>`;
}

const reviewRow = (review: Answer, roster: Roster): Markup =>
  html`<li class="row" data-id="${textOf(review.experienceId)}">
    <span>
      <b>${subjectOf(review, roster)}</b>
      <small class="muted">${badge(textOf(review.verdict))} · ${localTime(textOf(review.reviewedAt))} · <span class="identifier">${textOf(review.worklogId)}</span>${review.revoked === true && ' · revoked'}</small>
      ${lessonIn(review)}
    </span>
    ${review.revoked !== true && pressButton('revoke', 'Revoke experience', 'danger', subjectOf(review, roster))}
  </li>`;

export function veskExperienceHistory(
  page: WorkforcePage,
  node: Pick<NodeStateReader, 'invalidate'>,
): Promise<void> {
  page.requireManager('Organization administrator required');
  const dialog = page.shell('VESK · reviewed organization experience');
  let earlier: readonly Answer[] = [];

  async function revoke(id: string): Promise<void> {
    if (!page.canManage() || !dialog.isAtHome()) return dialog.refuse('Organization changed');
    await dialog.call(ROUTE, { action: 'revoke', experienceId: id });
    node.invalidate();
    await load(earlier.some(({ experienceId }) => experienceId === id));
    const isTaughtOn = taughtFrom(page.roster().knowledge, [REVIEWED_EXPERIENCE + id]).length > 0;
    page.notify(
      `Reviewer knowledge revoked for this organization${isTaughtOn ? '. VESK was taught an answer that rests on it: reject its receipt as well' : ''}`,
    );
  }

  async function draw(isFoldOpen: boolean): Promise<void> {
    const status = await dialog.call(ROUTE);
    if (!confirms(dialog, status)) throw new Error('Organization changed during memory review');
    const reviews = listOf(status.reviewed).toReversed().map(fieldsOf);
    earlier = reviews.slice(LATEST_REVIEWS);
    const roster = page.roster();
    const rows = (shown: readonly Answer[]): Markup =>
      html`<ul class="rows">${shown.map((review) => reviewRow(review, roster))}</ul>`;
    dialog.show(html`
      <p class="muted">${textOf(status.active)} active feedback records · ${textOf(status.rejected)} rejected · employee expertise remains unqualified.</p>
      ${reviews.length > 0 ? rows(reviews.slice(0, LATEST_REVIEWS)) : html`<p class="empty">No reviewed employee experiences yet.</p>`}
      ${
        earlier.length > 0 &&
        html`<details class="fold rest" ${isFoldOpen && html`open`}>
          <summary>${earlier.length} earlier reviews</summary>
          ${rows(earlier)}
        </details>`
      }
      ${MESSAGE_LINE}
    `);
    dialog.onPress('revoke', revoke, { prefix: 'Revocation failed: ' });
  }

  const load = (isFoldOpen = false): Promise<void> =>
    dialog.load(
      'Verifying signed and encrypted reviewer history…',
      { prefix: 'VESK reviewed experience unavailable: ' },
      () => draw(isFoldOpen),
    );
  return load();
}
