// What an AI employee may learn from: knowledge and lessons that somebody approved, and that nobody
// has changed since.

import { is } from '../../../public/common/shapes.js';
import { cutText, textOf } from '../../../public/common/text.js';
import {
  itemsByType,
  type MaterializedRecord,
  type OperationLog,
} from '../../../public/log/core.js';
import { TRAINING_KINDS } from '../../../public/workforce/ai-directory/training.js';
import {
  awaitsReview,
  EVERYBODYS_PROVENANCE,
  isApprovedSource,
} from '../../../public/workforce/vouched.js';
import { sha256Hex } from '../../common/digests.js';
import type { LoadedOrganization } from '../../workspace/organization-loader.js';
import { redactForAIEvidence } from '../ca-compliance.js';
import {
  type EvidenceItem,
  LESSON_LABEL,
  LONGEST_SENT_LESSON,
  TRAINING_SOURCE,
} from '../reasoning.js';

const KnowledgeText = is.text({ min: 1, max: 1200 });
const LessonText = is.text({ min: 12, max: 12_000 });
const LessonKind = is.oneOf(...TRAINING_KINDS);

interface Sources {
  readonly knowledge: readonly MaterializedRecord[];
  readonly lessons: readonly MaterializedRecord[];
}

/**
 * Kept for each log, because listing copies every record and the readiness check asks for hundreds
 * of employees.
 */
const sourcesOfLogs = new WeakMap<OperationLog, Sources>();

function sourcesOf(ops: OperationLog): Sources {
  const sources = sourcesOfLogs.get(ops) ?? {
    knowledge: itemsByType(ops, 'ai-knowledge'),
    lessons: itemsByType(ops, 'ai-training'),
  };
  sourcesOfLogs.set(ops, sources);
  return sources;
}

type Log = Pick<LoadedOrganization, 'orgId' | 'ops' | 'standing'>;

export const countPendingLessons = ({ ops, standing }: Log, employeeId: string): number =>
  sourcesOf(ops).lessons.filter(
    (lesson) => lesson.values.employeeId === employeeId && awaitsReview(standing, lesson),
  ).length;

/**
 * The answers of `isApproved`, for each loaded organization. Knowledge may be for everybody, and the
 * readiness check would otherwise read and hash all of it anew for each employee.
 */
const approvals = new WeakMap<Log['standing'], Map<MaterializedRecord, boolean>>();

/** Whether a source is approved, unchanged and fit for AI work in its organization. */
function isApproved({ orgId, standing }: Log, source: MaterializedRecord): boolean {
  const known = approvals.get(standing) ?? new Map<MaterializedRecord, boolean>();
  approvals.set(standing, known);
  const { scopeOrganizationId, sourceSha256, content } = source.values;
  const answer =
    known.get(source) ??
    (scopeOrganizationId === orgId &&
      isApprovedSource(standing, source) === true &&
      redactForAIEvidence(source.values) &&
      sourceSha256 === sha256Hex(textOf(content)));
  known.set(source, answer);
  return answer;
}

/** Knowledge first, then lessons, each the last changed first. */
export function approvedEvidence(log: Log, employeeId: string, max = 8): EvidenceItem[] {
  const { orgId, ops } = log;
  const { knowledge, lessons } = sourcesOf(ops);

  const rows: EvidenceItem[] = [];
  for (const source of knowledge) {
    if (rows.length >= max) return rows;
    const { id, values } = source;
    const { content } = values;
    if (values.employeeId !== employeeId && values.provenance !== EVERYBODYS_PROVENANCE) continue;
    if (!KnowledgeText(content) || !isApproved(log, source)) continue;
    const title = cutText(textOf(values.title) || 'Approved knowledge', 150);
    rows.push({ organizationId: orgId, id, title, content, approved: true });
  }
  for (const source of lessons) {
    if (rows.length >= max) return rows;
    const { id, values } = source;
    const { content } = values;
    if (values.employeeId !== employeeId || !LessonKind(values.kind)) continue;
    if (!LessonText(content) || !isApproved(log, source)) continue;
    rows.push({
      organizationId: orgId,
      id,
      title: LESSON_LABEL + cutText(textOf(values.title) || 'Reviewed lesson', 120),
      content: cutText(content, LONGEST_SENT_LESSON),
      approved: true,
      sourceType: TRAINING_SOURCE,
    });
  }
  return rows;
}
