// Lessons and their review, knowledge references and assignments.

import { sha256Of } from '../../common/sha256.js';
import { cutText, textOf } from '../../common/text.js';
import { localTime } from '../../ui/device-time.js';
import { html, type Markup } from '../../ui/markup.js';
import { shownAs } from '../../ui/reveal.js';
import { validateTrainingSubmission } from '../ai-directory.js';
import {
  ALL_CAN_READ,
  CREDENTIAL_WARNING,
  LONGEST_LESSON_TEXT,
  looksLikeCredential,
  ONLY_START_OF_LESSON,
  withoutGaps,
} from '../read-text.js';
import { approvalOf } from '../vouched.js';
import { BEGINS_LATER } from '../why-not-asked.js';
import {
  actions,
  badge,
  type Choice,
  caution,
  choiceField,
  closeButton,
  entered,
  form,
  pressButton,
  submitButton,
  textField,
  warning,
} from '../workbench/markup.js';
import { employeeOf, isPending, nameOf, withId } from '../workbench/roster.js';
import { wantsToDecide } from '../workbench/second-opinion.js';
import { required } from '../workbench.js';
import { findOutdated } from './outdated-sources.js';
import { rolePlan, shownEmployees, type WorkforcePage } from './page.js';
import { KNOWLEDGE_AND_ASSIGNMENTS, REVIEW_QUEUE } from './review-sections.js';

const NOT_ALLOWED = 'Administrator access required';

const KINDS: readonly Choice[] = [
  ['lesson', 'Guidance / lesson'],
  ['worked-example', 'Worked example'],
  ['process', 'Operating procedure'],
  ['correction', 'Correction / feedback'],
  ['document-reference', 'Document excerpt / reference'],
  ['evaluation', 'Assessment evidence'],
];

const lessonForm = (tracks: readonly Choice[]): Markup =>
  form(
    html`<p class="muted">Teach company procedures, approved examples and corrections. Every submission stays pending until reviewed.</p>`,
    html`<div class="field-columns">
      ${choiceField('Training track', 'moduleId', tracks)}
      ${choiceField('Teaching material type', 'kind', KINDS)}
    </div>`,
    textField('Title', 'title', { required: true, max: 160, autofocus: true }),
    textField('Teach this employee', 'content', {
      required: true,
      min: 12,
      max: 12_000,
      hint: 'All members can read this.',
      rows: 7,
      placeholder:
        'Explain how the employee should perform work for this organization, with steps, constraints, examples or a correction.',
    }),
    textField('Supporting source / document ID (optional)', 'sourceRef', { max: 1200 }),
    actions(closeButton('Cancel'), submitButton('Submit training')),
  );

/** What the employee doesn't get to read of a lesson with these texts; empty when it reads everything. */
function whatIsNotRead(texts: readonly string[]): string {
  if (texts.some(looksLikeCredential)) return CREDENTIAL_WARNING;
  return texts.some((text) => text.length > LONGEST_LESSON_TEXT) ? ONLY_START_OF_LESSON : '';
}

/** @param said what the member wants the employee to know, if they have said it already */
export function trainingDialog(
  page: WorkforcePage,
  employeeId: string | undefined,
  said = '',
): void {
  page.requireManager(NOT_ALLOWED);
  const employee = required(withId(page.roster().employees, employeeId), 'Employee not found');
  const tracks = rolePlan(employee).map(
    ({ moduleId, title }): Choice => [textOf(moduleId), textOf(title)],
  );
  if (tracks.length === 0) throw new Error('Role curriculum missing');
  const shown = withId(shownEmployees(page.roster().employees), employee.id);
  const dialog = page.shell(`Train ${nameOf(shown)}`);
  dialog.show(lessonForm(tracks));
  const { recordId: lessonId } = dialog.keepDraft(`lesson/${employee.id}`);
  const read = [
    dialog.part('input[name="title"]', HTMLInputElement),
    dialog.part('textarea', HTMLTextAreaElement),
  ];
  for (const field of read) {
    field.addEventListener('input', () => {
      dialog.say(whatIsNotRead(read.map(({ value }) => value)));
    });
  }
  const [, content] = read;
  if (said !== '' && content?.value === '') {
    content.value = said;
    content.dispatchEvent(new Event('input', { bubbles: true }));
  }
  dialog.onSubmit(async (data) => {
    page.requireManager('Administrator required');
    const submission = validateTrainingSubmission(Object.fromEntries(data));
    const lesson = {
      ...submission,
      employeeId: employee.id,
      employeeName: nameOf(employee),
      scopeOrganizationId: dialog.organization.id,
      sourceSha256: await sha256Of(submission.content),
      directoryVersion: employee.values.directoryVersion ?? 'legacy',
      submittedAt: new Date().toISOString(),
    };
    const notice = 'Training submitted to organization review queue';
    return page.save(dialog, ['ai-training', lessonId, lesson], notice, REVIEW_QUEUE);
  });
}

export async function reviewTraining(
  page: WorkforcePage,
  recordId: string | undefined,
): Promise<void> {
  page.requireManager(NOT_ALLOWED);
  const { training, employees } = page.roster();
  const lesson = required(withId(training, recordId), 'Training record missing');
  const { id, values } = lesson;
  const dialog = page.shell(`Review ${textOf(values.title)}`);
  const outdated = await findOutdated(page, lesson);
  // Of two lessons with the same title, the older one is mostly the one to reject.
  const taughtAt = localTime(textOf(values.submittedAt));
  const unread = whatIsNotRead([textOf(values.title), textOf(values.content)]);
  dialog.show(html`
    <p class="muted"><b class="ink">${employeeOf(lesson, shownEmployees(employees))}</b> · ${textOf(values.kind)} · ${badge(textOf(values.reviewState))}${taughtAt && ` · ${taughtAt}`}</p>
    <div class="output" tabindex="0">${withoutGaps(textOf(values.content))}</div>
    <p class="muted">Source: ${textOf(values.sourceRef) || 'No source provided'}</p>
    ${unread && warning(unread)}
    ${outdated.markup}
    ${caution('Approving a learning record does not train model weights, verify professional competence or grant access. It makes this source eligible for future scoped VESK ingestion.')}
    ${actions(pressButton('reject', 'Reject', 'danger'), pressButton('approve', 'Approve teaching record', 'primary'))}
  `);

  if (!dialog.isShown()) return;
  const rejectedWith = outdated.follow(dialog);

  async function decide(isApproved: boolean): Promise<void> {
    page.requireManager(NOT_ALLOWED);
    dialog.requireAtHome();
    const decision = isApproved ? 'approved' : 'rejected';
    if (!wantsToDecide(lesson, page.roster().training, decision)) return;
    const others = rejectedWith(isApproved ? 'approve' : 'reject');
    const reviewedAt = new Date().toISOString();
    const rejection = { reviewState: 'rejected', reviewedAt };
    await Promise.all([
      dialog.commit('ai-training', id, {
        ...(isApproved ? approvalOf(values) : rejection),
        reviewedAt,
        ...(isApproved && { reviewerRole: page.getRole() }),
      }),
      ...others.map((other) => dialog.commit(other.type, other.id, rejection)),
    ]);
    // Leads on to the review queue while something waits there. After that it leads to the
    // employee, whose card shows the next step.
    const isDone = !page.roster().training.some(isPending);
    const employeeId = textOf(values.employeeId);
    if (isDone) page.uncover(employeeId);
    page.conclude(dialog, false, [isDone ? shownAs(employeeId) : REVIEW_QUEUE]);
  }
  dialog.onPress('reject', () => decide(false));
  dialog.onPress('approve', () => decide(true));
}

/** A form that makes one record for an employee of the member's choice. */
function employeeRecordDialog(
  page: WorkforcePage,
  chosen: string | undefined,
  kind: {
    readonly title: string;
    readonly fields: readonly Markup[];
    readonly button: string;
    readonly type: 'ai-knowledge' | 'ai-assignment';
    readonly values: (data: FormData) => object;
    readonly notice: string;
    /** The kind of draft that keeps what is typed. */
    readonly draft: string;
  },
): void {
  page.requireManager(NOT_ALLOWED);
  const { employees } = page.roster();
  if (employees.length === 0) throw new Error('Create an employee first');
  const choices = shownEmployees(employees).map((each): Choice => [each.id, nameOf(each)]);
  const dialog = page.shell(kind.title);
  dialog.show(
    form(
      choiceField('Employee', 'employeeId', choices, { chosen, isGiven: true }),
      kind.fields,
      actions(submitButton(kind.button)),
    ),
  );
  const { recordId } = dialog.keepDraft(`${kind.draft}/${chosen ?? ''}`);
  dialog.onSubmit(async (data) => {
    page.requireManager(NOT_ALLOWED);
    const employee = required(withId(employees, data.get('employeeId')), 'Unknown AI employee');
    const values = {
      employeeId: employee.id,
      employeeName: nameOf(employee),
      ...kind.values(data),
    };
    return page.save(dialog, [kind.type, recordId, values], kind.notice, KNOWLEDGE_AND_ASSIGNMENTS);
  });
}

export const addReference = (page: WorkforcePage, employeeId: string | undefined): void =>
  employeeRecordDialog(page, employeeId, {
    title: 'Add an organizational knowledge reference',
    fields: [
      textField('Source title', 'title', { required: true, max: 180, autofocus: true }),
      textField('Wovent document ID / approved path / source URL', 'reference', {
        required: true,
        max: 1400,
      }),
      html`<p class="muted">AI employees can’t open sources. Teach them with “Train”.</p>`,
    ],
    button: 'Submit for review',
    type: 'ai-knowledge',
    values(data) {
      const title = cutText(entered(data, 'title'), 180);
      const reference = cutText(entered(data, 'reference'), 1400);
      if (!title || !reference) throw new Error('Title and source are required');
      return { title, reference, reviewState: 'pending', addedAt: new Date().toISOString() };
    },
    notice: 'Knowledge reference submitted for review',
    draft: 'reference',
  });

export const assign = (page: WorkforcePage, employeeId: string | undefined): void =>
  employeeRecordDialog(page, employeeId, {
    title: 'Assign AI work',
    fields: [
      textField('Assignment', 'title', { required: true, max: 180, autofocus: true }),
      textField('Deliverables and acceptance criteria', 'description', {
        required: true,
        min: 12,
        max: 5000,
        hint: ALL_CAN_READ,
        rows: 6,
      }),
    ],
    button: 'Create assignment',
    type: 'ai-assignment',
    values: (data) => ({
      title: cutText(entered(data, 'title'), 180),
      description: cutText(entered(data, 'description'), 5000),
      state: 'awaiting-executor',
      createdAt: new Date().toISOString(),
    }),
    notice: `Assignment synchronized; execution node must be connected. ${BEGINS_LATER}`,
    draft: 'assignment',
  });
