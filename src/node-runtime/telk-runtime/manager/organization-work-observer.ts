// The open records of a workspace that the manager may put up for an internal review, newest first.

import type { Fields } from '../../../public/common/fields.js';
import { is } from '../../../public/common/shapes.js';
import { compareTexts, cutText, textOf } from '../../../public/common/text.js';
import type { StandingOf } from '../../../public/log/authorship.js';
import { historyOf, itemsByType, type OperationLog } from '../../../public/log/core.js';
import type { ByOpId, VerifiedWriter } from '../../workspace/organization-loader.js';
import {
  cleanText,
  isInScope,
  isSharedClassification,
  SOURCE_TYPES,
  type SourceType,
} from './organization-work-context/source-records.js';
import { isManagersOwn } from './organization-work-context.js';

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

const SAFE_TITLE = /^[\w\s.,:;!?'()&/+#@–—-]{5,}$/;
const RESTRICTED_WORD =
  /\b(?:secret|confidential|personal|protected|credential|password|payroll|salary|medical|patient|child.?s private|bank account|credit card|SIN|social insurance|passport)\b/i;
const CLOSED = new Set(['done', 'completed', 'cancelled', 'archived']);

export interface ObservedWork {
  readonly organizationId: string;
  readonly sourceType: SourceType;
  readonly sourceId: string;
  readonly createdOrUpdated: number;
  readonly objective: string;
  readonly attributedEditorId: string | null;
  readonly isAuthenticatedAuthor: boolean;
  readonly contentFromProtectedRecords: false;
}

const instructionFor = (type: SourceType): string =>
  `Examine ${REVIEW_PHRASES[type]}. Return improvements and missing steps for the responsible human to approve.`;

/**
 * An objective as it counts when roles are chosen. The "evidence" of a fixed review phrase would send
 * every task and decision to researchers, who may not coach them.
 */
export function withoutFixedEvidence(objective: string): string {
  const instruction = SOURCE_TYPES.map(instructionFor).find((each) => objective.endsWith(each));
  if (!instruction) return objective;
  return objective.slice(0, -instruction.length) + instruction.replace(' evidence', '');
}

const timeOf = (value: unknown): number => (typeof value === 'string' && Date.parse(value)) || 0;

function isOpenAndShared(values: Fields, organizationId: string) {
  return (
    isInScope(values.scopeOrganizationId, organizationId) &&
    ![values.deleted, values.private, values.protected].includes(true) &&
    isSharedClassification(values.classification) &&
    !CLOSED.has(textOf(values.status || values.state).toLowerCase())
  );
}

export function collectVESKObservedWork(options: {
  readonly ops: OperationLog;
  readonly organizationId: string;
  /** When the owner switched monitoring on. */
  readonly enabledAt?: string | undefined;
  readonly limit?: number;
  readonly verifiedWritersByOpId?: ByOpId<VerifiedWriter>;
  readonly standing: StandingOf;
}): ObservedWork[] {
  const { ops, organizationId, limit = 200, verifiedWritersByOpId, standing } = options;
  if (!is.integer({ min: 1, max: 500 })(limit)) return [];
  const monitoredSince = timeOf(options.enabledAt);
  const history = historyOf(ops);
  const assigned = new Set(
    itemsByType(ops, 'ai-assignment')
      .filter(({ values }) => values.scopeOrganizationId === organizationId)
      .filter((assignment) => isManagersOwn(standing, assignment))
      .map(({ values }) => `${textOf(values.managerSourceType)}/${textOf(values.managerSourceId)}`),
  );

  const observed: ObservedWork[] = [];
  for (const sourceType of SOURCE_TYPES) {
    for (const { id, values } of itemsByType(ops, sourceType)) {
      if (assigned.has(`${sourceType}/${id}`) || !isOpenAndShared(values, organizationId)) continue;
      // A confirmation is the owner's edit. As new work, each confirmed meeting would be proposed again.
      if (values.veskCalendarDraftSchema) continue;
      const writer = verifiedWritersByOpId?.get(history(sourceType, id).at(-1)?.opId ?? '');
      const receivedAt = timeOf(writer?.receivedAt);
      const editorId = (receivedAt !== 0 && writer?.userId) || null;
      const stamp = timeOf(values.veskContextUpdatedAt);
      const isNew =
        monitoredSince !== 0 && receivedAt > monitoredSince && (!stamp || stamp > monitoredSince);
      // Open tasks and projects are work however old they are; other records only once they change.
      if (!isNew && sourceType !== 'task' && sourceType !== 'project') continue;
      const title = cutText(cleanText(values.title), 180);
      if (!SAFE_TITLE.test(title) || RESTRICTED_WORD.test(title)) continue;
      observed.push({
        organizationId,
        sourceType,
        sourceId: id,
        createdOrUpdated: receivedAt || stamp,
        objective: `VESK coordinate an internal review of ${sourceType} ${JSON.stringify(title)} in this organization. ${instructionFor(sourceType)}`,
        attributedEditorId: editorId,
        isAuthenticatedAuthor: editorId !== null,
        contentFromProtectedRecords: false,
      });
    }
  }
  return observed
    .sort(
      (a, b) =>
        b.createdOrUpdated - a.createdOrUpdated ||
        compareTexts(a.sourceType, b.sourceType) ||
        compareTexts(a.sourceId, b.sourceId),
    )
    .slice(0, limit);
}
