// Which records of the workforce somebody in charge stands behind. The node counts only these, and the
// pages call only these approved or verified.

import type { Answer, StandingOf } from '../log/authorship.js';
import { itemsByType, type MaterializedRecord, type OperationLog } from '../log/core.js';
import { isActive, isVESK } from './named-employees.js';

type Fields = MaterializedRecord['values'];

/** What the approval of a lesson or of a piece of knowledge is about. */
const SOURCE_FIELDS = [
  'employeeId',
  'title',
  'content',
  'sourceSha256',
  'kind',
  'provenance',
  'scopeOrganizationId',
  'classification',
  'dataClassification',
];

/** What a worklog's card says, and the receipt that it rests on. */
const WORK_FIELDS = [
  'organizationId',
  'employeeId',
  'employeeName',
  'question',
  'response',
  'repeatsDraft',
  'model',
  'modelCpuOnly',
  'workerId',
  'citationStatus',
  'sourceHashes',
  'executionReceipt',
  'executionNodeSigned',
  'nodeReceipt',
  'nodeReceiptSignature',
  'nodeTaskId',
];

/** Whether an employee may learn from a source: it is approved, and still what was approved. */
export const isApprovedSource = (
  standing: StandingOf,
  { type, id, values }: MaterializedRecord,
): Answer =>
  values.reviewState === 'approved' && standing(type, id).isDecided('reviewState', SOURCE_FIELDS);

/** Whether a source waits for a review, also because nobody who may has given its approval. */
export const awaitsReview = (standing: StandingOf, source: MaterializedRecord): boolean =>
  source.values.reviewState === 'pending' ||
  (source.values.reviewState === 'approved' && isApprovedSource(standing, source) === false);

/**
 * The patch that approves a source. It repeats what its reviewer has seen, so that an edit which reaches
 * the node before the approval does not ride on it.
 */
export const approvalOf = (seen: Fields): Fields => ({
  ...Object.fromEntries(
    SOURCE_FIELDS.filter((name) => seen[name] !== undefined).map((name) => [name, seen[name]]),
  ),
  reviewState: 'approved',
});

/**
 * Those records that somebody in charge made, if there are any: an editor can make a second manager, and
 * it must not stand in for the first. Where nobody in charge made one, all of them count.
 */
export function foundedOnes(
  standing: StandingOf,
  records: readonly MaterializedRecord[],
): MaterializedRecord[] {
  const founded = records.filter(({ type, id }) => standing(type, id).isFounded());
  return founded.length > 0 ? founded : [...records];
}

/** The organization's manager, for the pages. */
export function findVESK(
  workspace: { readonly ops: OperationLog; readonly standing: StandingOf } | null | undefined,
): MaterializedRecord | undefined {
  if (!workspace) return undefined;
  const { ops, standing } = workspace;
  const present = itemsByType(ops, 'ai-employee').filter((each) => isVESK(each) && isActive(each));
  return foundedOnes(standing, present)[0];
}

/** Whether a worklog holds AI work as it was stored, and no member's own words. */
export const isGenuineWork = (standing: StandingOf, { type, id }: MaterializedRecord): Answer =>
  standing(type, id).isWritten(WORK_FIELDS);

/** Whether somebody in charge has approved a piece of genuine work. */
export const isApprovedWork = (standing: StandingOf, worklog: MaterializedRecord): Answer =>
  worklog.values.reviewState === 'approved' &&
  standing(worklog.type, worklog.id).isWritten([...WORK_FIELDS, 'reviewState']);
