// A person's assessment of one real work product against a scenario's criteria: the document
// specialist's draft, or an analyst's spreadsheet audit. Both are one form.

import { fieldsOf, listOf } from '../../common/fields.js';
import { cutText, textOf } from '../../common/text.js';
import { html, type Markup, type MarkupValue } from '../../ui/markup.js';
import { show } from '../../ui/render.js';
import { questionAbout } from '../../ui/told-apart.js';
import type { Answer } from '../workbench/dialog-frame.js';
import {
  actions,
  type Choice,
  caution,
  checkField,
  choiceField,
  closeButton,
  entered,
  fold,
  form,
  identifier,
  submitButton,
  textField,
  warning,
} from '../workbench/markup.js';
import { isPending, type Worklog } from '../workbench/roster.js';
import type { WorkforcePage } from './page.js';
import {
  confirms,
  graphTaskOf,
  holds,
  holdsAudit,
  isSigned,
  requireWork,
  workName,
} from './signed-work.js';

const DOCUMENT_DRAFT = {
  route: 'telk/qualification/corra',
  /** The kind of draft that keeps what is typed. */
  draft: 'assessment',
  isEligible: (log: Worklog) => holds(log, 'draft') && isSigned(log) && isPending(log),
  /** What the node's inspection must have, and what its answer to the decision must have. */
  inspected: (graphTaskId: string): Answer => ({ graphTaskId, technicalCapabilityPassed: true }),
  recorded: { professionalCompetenceCertified: false } as Answer,
  evidence: ({ documentId, evidenceSha256 }: Answer): MarkupValue =>
    fold('Evidence', [
      identifier('Controlled document ID: ', documentId),
      identifier('Technical evidence SHA-256: ', evidenceSha256),
    ]),
  questionLength: 95,
  loadFailure: { prefix: 'Independent Corra artifact review unavailable: ', cut: 200 },
  failure: { prefix: 'Independent review refused: ', cut: 170 },
  labels: {
    title: 'Independent Corra technical assessment',
    waiting: 'Validating the original encrypted artifact and signed employee execution…',
    scenario: 'Assessment scenario',
    criteria: 'Review every role-specific criterion against the actual artifact:',
    decision: 'Independent reviewer decision',
    rejected: 'Reject / incomplete evidence',
    accepted: 'Accept technical criteria (not professional qualification)',
    notes: 'Evidence-based independent reviewer findings',
    caution:
      'This review concerns the actual encrypted draft, signed work and technical controls. It cannot certify Corra as an expert, authorize a professional act, or grant an external tool.',
    button: 'Record independent technical review',
  },
  notices: {
    notAllowed: 'An independently authenticated administrator is required',
    notEligible: 'A signed real Corra document artifact is required',
    mismatch: 'Current organization or real document assessment does not match',
    noScenario: 'No actual Corra assessment scenarios configured',
    changed: 'Organization changed; review cancelled',
    unticked: 'All role-specific criteria must be independently checked before acceptance',
    unverified: 'Unexpected independent qualification response',
    done: 'Signed real Corra technical evidence reviewed; professional qualification remains pending',
  },
};

type Assessment = typeof DOCUMENT_DRAFT;

const SHEET_AUDIT: Assessment = {
  route: 'telk/qualification/sheet',
  draft: 'sheet-assessment',
  isEligible: holdsAudit,
  inspected: () => ({ technicallyCrossChecked: true }),
  recorded: { realArtifactVerified: true, professionalCompetenceCertified: false },
  evidence: ({ sourceId, independentMathProofSha256, openIssuesNeedingHumanReview: issues }) => [
    fold('Evidence', [
      identifier('Original source: ', sourceId),
      identifier('Separate mathematical proof: ', independentMathProofSha256),
    ]),
    Number(issues) > 0 &&
      warning(
        `${textOf(issues)} unresolved sampled formula issues: technical acceptance is not permitted.`,
      ),
  ],
  questionLength: 80,
  loadFailure: { prefix: 'Independent analyst assessment unavailable: ', cut: 210 },
  failure: { prefix: 'Human analyst review rejected: ', cut: 170 },
  labels: {
    title: 'Independent analyst human assessment',
    waiting:
      'Verifying original signed sheet, independent mathematical reviewer and your separate human identity…',
    scenario: 'Role-specific assessment',
    criteria: 'Check each criterion against the actual encrypted audit and signed peer result:',
    decision: 'Assessment decision',
    rejected: 'Reject / insufficient technical evidence',
    accepted: 'Accept inspected technical criteria only',
    notes: 'Actual independent reviewer findings',
    caution:
      'This evaluates real source-bound work, not an employment license or professional credential. The human assessor must be different from the original requesting operator, and three different source sheets are required.',
    button: 'Record authenticated human assessment',
  },
  notices: {
    notAllowed:
      'Only an independently authenticated organization administrator may assess real analyst work.',
    notEligible: 'Real signed Data Analyst evidence required',
    mismatch: 'Current independent technical evidence is invalid',
    noScenario: 'Current independent technical evidence is invalid',
    changed: 'Organization authorization changed',
    unticked: 'All independent role criteria must pass before accepting this real artifact',
    unverified: 'Analyst human review was not independently verified',
    done: 'Real analyst technical work assessed and encrypted. Independent professional qualification remains pending.',
  },
};

/** A rejection is chosen from the start, and nobody can take back a review. */
const DOUBTFUL =
  'You have ticked every criterion, and the decision is to reject this work. Do you want to record the rejection? It can’t be taken back.';

const criteriaOf = (scenarios: readonly Answer[], id: unknown): readonly unknown[] =>
  listOf(scenarios.find((scenario) => scenario.id === id)?.criteria);

const criteriaBoxes = (criteria: readonly unknown[]): Markup =>
  html`${criteria.map((criterion, place) => checkField(textOf(criterion), 'passed', String(place)))}`;

function assessmentForm(
  kind: Assessment,
  name: string,
  inspection: Answer,
  scenarios: readonly Answer[],
): Markup {
  const { labels } = kind;
  const choices = scenarios.map(
    ({ id, question }): Choice => [
      textOf(id),
      `${textOf(id)} — ${cutText(textOf(question), kind.questionLength)}`,
    ],
  );
  return form(
    name && html`<h3>${name}</h3>`,
    kind.evidence(inspection),
    choiceField(labels.scenario, 'scenarioId', choices, { required: true }),
    html`<fieldset>
      <legend>${labels.criteria}</legend>
      <div data-criteria>${criteriaBoxes(listOf(scenarios[0]?.criteria))}</div>
    </fieldset>`,
    choiceField(labels.decision, 'decision', [
      ['rejected', labels.rejected],
      ['accepted', labels.accepted],
    ]),
    textField(labels.notes, 'notes', { required: true, min: 60, max: 1200, rows: 4 }),
    caution(labels.caution),
    actions(closeButton('Cancel'), submitButton(labels.button)),
  );
}

function assess(page: WorkforcePage, worklogId: string, kind: Assessment): Promise<void> {
  const { route, labels, notices } = kind;
  page.requireManager(notices.notAllowed);
  const log = requireWork(page, worklogId, kind.isEligible, notices.notEligible);
  const subject = { employeeId: textOf(log.values.employeeId), graphTaskId: graphTaskOf(log) };
  const name = workName(page, log);
  const dialog = page.shell(labels.title);

  async function record(data: FormData, evidenceSha256: unknown, scenarios: readonly Answer[]) {
    if (!page.canManage() || !dialog.isAtHome()) return dialog.refuse(notices.changed);
    const [scenarioId, decision] = [data.get('scenarioId'), data.get('decision')];
    const passed = data.getAll('passed');
    const criterionDecisions = criteriaOf(scenarios, scenarioId).map((criterion, place) => ({
      criterion,
      decision: passed.includes(String(place)) ? 'pass' : 'not-observed',
    }));
    const isEachTicked = passed.length === criterionDecisions.length;
    if (decision === 'accepted' && !isEachTicked) return dialog.refuse(notices.unticked);
    if (decision === 'rejected' && isEachTicked && !confirm(questionAbout(DOUBTFUL, name)))
      return false;
    const notes = entered(data, 'notes');
    const answer = await dialog.call(route, {
      ...subject,
      evidenceSha256,
      scenarioId,
      decision,
      notes,
      criterionDecisions,
    });
    if (!confirms(dialog, answer, kind.recorded)) throw new Error(notices.unverified);
    page.conclude(dialog, notices.done);
  }

  return dialog.load(labels.waiting, kind.loadFailure, async () => {
    const inspection = await dialog.call(`${route}?${new URLSearchParams(subject).toString()}`);
    const expected = { employeeId: subject.employeeId, ...kind.inspected(subject.graphTaskId) };
    if (!confirms(dialog, inspection, expected)) throw new Error(notices.mismatch);
    const scenarios = listOf(inspection.scenarios).map(fieldsOf);
    if (scenarios.length === 0) throw new Error(notices.noScenario);
    if (!dialog.isShown()) return;
    dialog.show(assessmentForm(kind, name, inspection, scenarios));
    const choice = dialog.part('[name="scenarioId"]', HTMLSelectElement);
    const list = dialog.part('[data-criteria]', HTMLElement);
    choice.addEventListener('change', () =>
      show(list, criteriaBoxes(criteriaOf(scenarios, choice.value))),
    );
    dialog.keepDraft(`${kind.draft}/${worklogId}`);
    dialog.onSubmit((data) => record(data, inspection.evidenceSha256, scenarios), kind.failure);
  });
}

export const reviewCorraRealArtifact = (page: WorkforcePage, worklogId: string): Promise<void> =>
  assess(page, worklogId, DOCUMENT_DRAFT);

export const reviewRealSheetQualification = (
  page: WorkforcePage,
  worklogId: string,
): Promise<void> => assess(page, worklogId, SHEET_AUDIT);
