// The open records of a workspace that the manager may put up for an internal review, newest first.

import type { Fields } from '../../../public/common/fields.js';
import { isFinished } from '../../../public/common/finished.js';
import { is } from '../../../public/common/shapes.js';
import { compareTexts, cutText, textOf } from '../../../public/common/text.js';
import { TEMPLATES } from '../../../public/documents/wovent-templates/templates.js';
import type { StandingOf } from '../../../public/log/authorship.js';
import { historyOf, itemsByType, type OperationLog } from '../../../public/log/core.js';
import { timeOfClock } from '../../../public/log/edit-clocks.js';
import type { ByOpId, VerifiedWriter } from '../../workspace/organization-loader.js';
import { withoutAccents } from '../work-basis/organization-work-context/benign-text.js';
import { isInFirstRow } from '../work-basis/organization-work-context/sheet-sample.js';
import {
  cleanText,
  isInScope,
  isSharedClassification,
  knownValues,
  SOURCE_TYPES,
  type SourceType,
} from '../work-basis/organization-work-context/source-records.js';
import { isManagersOwn } from '../work-basis/organization-work-context.js';

const REVIEW_PHRASES: Readonly<Record<SourceType, string>> = {
  task: 'task deliverables, responsible owner, deadline and acceptance evidence',
  project: 'project milestones, dependencies, owners, deliverables and progress',
  note: 'document completeness, approved references, version and next steps',
  sheet: 'spreadsheet formulas, headings, assumptions, totals and errors',
  form: 'form completeness, required information and reviewer instructions',
  event: 'calendar date, time, coordinator, agenda and participant preparation',
  decision: 'decision rationale, available evidence, alternatives and review owner',
  file: 'controlled-document metadata, version, approval status and available sources',
};

/**
 * What stands in an order for characters that could pass for the end of the title or for markup. The
 * words around them stay as they are.
 */
const STAND_INS = [
  [/(?!’)[\p{Pi}\p{Pf}"＂„‚`〝〞〟]/gu, "'"],
  [/[\\＼]/gu, '/'],
  [/(?!（)[\p{Ps}<＜]/gu, '('],
  [/(?!）)[\p{Pe}>＞]/gu, ')'],
  // Control characters and marks that nobody sees. Emoji and some scripts need these two joiners.
  [/[^\p{L}\p{M}\p{N}\p{P}\p{S}\s\u200C\u200D]/gu, ''],
] as const;
const LETTER_OR_DIGIT = /[\p{L}\p{N}]/u;
const RESTRICTED_WORD =
  /\b(?:secret|confidential|personal|protected|credential|password|payroll|salary|medical|patient|child.?s private|bank account|credit card|SIN|social insurance|passport)\b/i;

/** The key by which an assignment's source record is looked up. */
export const recordKeyOf = (sourceType: unknown, sourceId: unknown): string =>
  `${textOf(sourceType)}/${textOf(sourceId)}`;

const instructionFor = (type: SourceType): string =>
  `Examine ${REVIEW_PHRASES[type]}. Return improvements and missing steps for the responsible human to approve.`;

/**
 * An objective without the fixed phrase of a record's review. The word "evidence" in it would
 * assign every task and decision to researchers, who have no checklist for them.
 */
export function withoutFixedEvidence(objective: string): string {
  const instruction = SOURCE_TYPES.map(instructionFor).find((each) => objective.endsWith(each));
  if (!instruction) return objective;
  return objective.slice(0, -instruction.length) + instruction.replace(' evidence', '');
}

const quotable = (title: string): string =>
  STAND_INS.reduce((text, [characters, standIn]) => text.replace(characters, standIn), title);

const timeOf = (value: unknown): number => (typeof value === 'string' && Date.parse(value)) || 0;

function isOpenAndShared(values: Fields, organizationId: string) {
  return (
    isInScope(values.scopeOrganizationId, organizationId) &&
    ![values.deleted, values.private, values.protected].includes(true) &&
    isSharedClassification(values.classification) &&
    !isFinished(values.status || values.state)
  );
}

const TEMPLATE_TEXTS: ReadonlySet<unknown> = new Set(
  TEMPLATES.flatMap((template) => (template.kind === 'document' ? template.body : [])),
);

/**
 * Whether somebody has made a note from a template and written nothing into it yet. A record is reviewed
 * once, and the blank template would use that up.
 */
const isBlank = ({ body, originTemplateId, scoutsTemplateId }: Fields, edits: number): boolean =>
  TEMPLATE_TEXTS.has(body) || (edits === 1 && Boolean(originTemplateId || scoutsTemplateId));

interface Observation {
  readonly ops: OperationLog;
  readonly organizationId: string;
  /** When the owner switched monitoring on. */
  readonly enabledAt?: string | undefined;
  readonly verifiedWritersByOpId?: ByOpId<VerifiedWriter> | undefined;
  readonly standing: StandingOf;
  /** A sheet that changed after this moment is still being typed. */
  readonly quietSince?: number;
  /** Records that are observed again although they have assignments, once they are quiet. */
  readonly unbegun?: ReadonlySet<string>;
}

/** When somebody last typed into each sheet that holds something besides the headings of its template. */
function typedSheets({ ops, verifiedWritersByOpId }: Observation): ReadonlyMap<string, number> {
  const history = historyOf(ops);
  const fromTemplate = new Set(
    itemsByType(ops, 'sheet').flatMap(({ id, values }) => (values.templateId ? id : [])),
  );
  const sheets = new Map<string, { hasText: boolean; typedAt: number }>();
  for (const { id, values } of itemsByType(ops, 'cell')) {
    const sheetId = textOf(values.sheetId);
    const isTemplates =
      fromTemplate.has(sheetId) && isInFirstRow({ address: textOf(values.address) });
    const { hasText = false, typedAt = 0 } = sheets.get(sheetId) ?? {};
    const writer = verifiedWritersByOpId?.get(history('cell', id).at(-1)?.opId ?? '');
    sheets.set(sheetId, {
      hasText: hasText || (!isTemplates && cleanText(values.value) !== ''),
      typedAt: Math.max(typedAt, timeOf(writer?.receivedAt)),
    });
  }
  return new Map(
    [...sheets].flatMap(([id, { hasText, typedAt }]) => (hasText ? [[id, typedAt]] : [])),
  );
}

/** The newest open records, as many as the limit allows. */
export function collectVESKObservedWork({
  limit = 200,
  ...observation
}: Observation & { readonly limit?: number }) {
  return is.integer({ min: 1, max: 500 })(limit) ? observeWork(observation).slice(0, limit) : [];
}

/** All of them, the newest first. */
export function observeWork(observation: Observation) {
  const { ops, standing, organizationId, enabledAt, verifiedWritersByOpId } = observation;
  const { quietSince = Number.POSITIVE_INFINITY, unbegun } = observation;
  const monitoredSince = timeOf(enabledAt);
  const history = historyOf(ops);
  const assigned = new Set(
    itemsByType(ops, 'ai-assignment')
      .filter(({ values }) => values.scopeOrganizationId === organizationId)
      .filter((assignment) => isManagersOwn(standing, assignment))
      .map(({ values }) => recordKeyOf(values.managerSourceType, values.managerSourceId)),
  );
  let sheets: ReadonlyMap<string, number> | undefined;

  const observed = [];
  for (const sourceType of SOURCE_TYPES) {
    for (const { id, values } of itemsByType(ops, sourceType)) {
      const key = recordKeyOf(sourceType, id);
      const isRepeated = unbegun?.has(key) === true;
      if (assigned.has(key) && !isRepeated) continue;
      if (!isOpenAndShared(knownValues(sourceType, values), organizationId)) continue;
      // A confirmation is the owner's edit. As new work, each confirmed meeting would be proposed again.
      if (values.veskCalendarDraftSchema) continue;
      const edits = history(sourceType, id);
      if (isBlank(values, edits.length)) continue;
      const { opId = '', clock = 0 } = edits.at(-1) ?? {};
      const writer = verifiedWritersByOpId?.get(opId);
      const receivedAt = timeOf(writer?.receivedAt);
      const editorId = (receivedAt !== 0 && writer?.userId) || null;
      let changedAt = receivedAt;
      if (sourceType === 'sheet') {
        sheets ??= typedSheets(observation);
        const typedAt = sheets.get(id);
        if (typedAt === undefined) continue;
        changedAt = Math.max(receivedAt, typedAt);
      }
      if ((sourceType === 'sheet' || isRepeated) && changedAt > quietSince) continue;
      const stamp = timeOf(values.veskContextUpdatedAt);
      // The stamp is by the device's own clock, which may be wrong by hours.
      const writtenAt = Math.max(stamp, timeOfClock(clock));
      const isNew =
        monitoredSince !== 0 &&
        editorId !== null &&
        changedAt > monitoredSince &&
        (!stamp || writtenAt > monitoredSince);
      // Open tasks and projects are work however old they are; other records only once they change.
      if (!isNew && sourceType !== 'task' && sourceType !== 'project') continue;
      const title = quotable(cutText(cleanText(values.title), 180));
      if (!LETTER_OR_DIGIT.test(title) || RESTRICTED_WORD.test(withoutAccents(title))) continue;
      observed.push({
        organizationId,
        sourceType,
        sourceId: id,
        createdOrUpdated: changedAt || stamp,
        objective: `VESK coordinate an internal review of ${sourceType} ${JSON.stringify(title)} in this organization. ${instructionFor(sourceType)}`,
        attributedEditorId: editorId,
        isAuthenticatedAuthor: editorId !== null,
        contentFromProtectedRecords: false,
      } as const);
    }
  }
  return observed.sort(
    (a, b) =>
      b.createdOrUpdated - a.createdOrUpdated ||
      compareTexts(a.sourceType, b.sourceType) ||
      compareTexts(a.sourceId, b.sourceId),
  );
}

export type ObservedWork = ReturnType<typeof observeWork>[number];
