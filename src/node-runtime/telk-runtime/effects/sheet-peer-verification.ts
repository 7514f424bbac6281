// A second analyst's check of a signed audit: the audit's own calculator must give the same again on
// the live sheet, and the independent engine must agree. It is stored only once it is signed.

import { type Fields, fieldsOf } from '../../../public/common/fields.js';
import { isUuidInAnyCase } from '../../../public/common/identifiers.js';
import { is } from '../../../public/common/shapes.js';
import { ANALYST_ROLES } from '../../../public/workforce/named-employees.js';
import { fileIdentity } from '../../common/files.js';
import type { WithLock } from '../../common/queue-lock.js';
import { refusalsOf } from '../../common/refusal.js';
import { hasStopMarker } from '../../common/stop-marker.js';
import { activeEmployee } from '../../workforce/employees.js';
import { resultDigest, withSignedJob } from '../../workforce/node-authority.js';
import type { LoadedOrganization } from '../../workspace/organization-loader.js';
import { verifyIndependentSheetAgainstPrimary } from '../sheets/independent-sheet-engine.js';
import { calculateVerifiedSheet } from '../sheets/verified-sheet-math.js';
import { taskFile } from './shared/evidence-files.js';
import { hasRole, mayOrder, mayReview } from './shared/present-rights.js';
import type { Wording } from './shared/sealed-file.js';
import { SEALED_STORES } from './shared/sealed-stores.js';
import { proveReceipt } from './shared/signed-work.js';
import { requireGrants, type TaskRequest } from './shared/skill.js';
import { type ProvenAudit, proveSheetAudit, type SheetServices } from './sheet-audit-effect.js';

const STORE = SEALED_STORES.peerReviews;
export const SHEET_PEER_SCHEMA = STORE.schema;

const refuse = refusalsOf('TELK_SHEET_PEER');

const CHANGED = 'peer evidence changed or signed node result mismatch';
const STORED: Wording = {
  refuse: (text) => refuse(422, text),
  identity: 'peer review organization or file identity mismatch',
  metadata: CHANGED,
  ciphertext: 'peer review ciphertext digest mismatch',
  authentication: 'peer review AES-GCM authentication failed',
  plaintext: 'peer review plaintext digest mismatch',
  content: CHANGED,
};

const StoredReview = is.object({
  schema: is.oneOf(SHEET_PEER_SCHEMA),
  reviewerEmployeeId: isUuidInAnyCase,
  originalEmployeeId: isUuidInAnyCase,
  externalActionsExecuted: is.oneOf(false),
});

/** The oldest reviews only replayed the audit and have none of this. */
const CrossChecked = is.object({
  independentProofSha256: is.digest,
  independentEngine: is.oneOf('independent-shunting-yard-ast-v1'),
  mathematicallyCrossChecked: is.oneOf(true),
});

const signedResult = (review: Fields) => ({
  schema: SHEET_PEER_SCHEMA,
  organizationId: review.organizationId,
  graphTaskId: review.graphTaskId,
  reviewerEmployeeId: review.reviewerEmployeeId,
  originalEmployeeId: review.originalEmployeeId,
  sourceSha256: review.sourceSha256,
  auditSha256: review.auditSha256,
  reportSha256: review.reportSha256,
  computedFormulaCount: review.computedFormulaCount,
  issuesNeedingHumanReview: review.issuesNeedingHumanReview,
  ...(CrossChecked(review) && {
    independentProofSha256: review.independentProofSha256,
    independentEngine: review.independentEngine,
    mathematicallyCrossChecked: true,
  }),
  technicalReplayMatched: true,
  effectsExecuted: true,
  externalActionsExecuted: false,
  professionalCompetenceCertified: false,
});

const isActiveAnalyst = (organization: LoadedOrganization, employeeId: string): boolean =>
  hasRole(activeEmployee(organization, employeeId), ANALYST_ROLES);

function authorize(request: TaskRequest): void {
  if (!mayReview(request)) {
    throw refuse(403, 'authenticated organization review and node verifier required');
  }
}

/** Computes the live sheet with both engines and demands the audit's results. */
function replay({ audit, context: sourceContext }: ProvenAudit) {
  if (!sourceContext) {
    throw refuse(409, 'source sheet changed; a new independent audit is required');
  }
  const report = calculateVerifiedSheet({ sourceContext });
  if (
    report.evaluatedCellCount !== audit.evaluatedCellCount ||
    resultDigest(report.calculatedFormulas) !== resultDigest(audit.calculatedFormulas) ||
    resultDigest(report.unsupportedOrInvalid) !== resultDigest(audit.unsupportedOrInvalid)
  ) {
    throw refuse(422, 'peer replay disagrees with original encrypted audit');
  }
  const primary = { ...audit, formulaCount: report.formulaCount };
  const { proofSha256, engine } = verifyIndependentSheetAgainstPrimary({ sourceContext, primary });
  return {
    reportSha256: report.reportSha256,
    computedFormulaCount: report.calculatedFormulas.length,
    issuesNeedingHumanReview: report.unsupportedOrInvalid.length,
    independentProofSha256: proofSha256,
    independentEngine: engine,
  };
}

/**
 * Proves a stored review against the sheet as it is now. Its audit is proven as well, unless the
 * caller has done that already.
 */
export async function proveSheetPeerReview(
  request: TaskRequest & Pick<SheetServices, 'root'>,
  organization: LoadedOrganization,
  provenAudit?: ProvenAudit,
) {
  const { root, organizationId, graphTaskId } = request;
  const { file, record } = await taskFile(root, STORE, organization, graphTaskId).read(STORED);
  const proof = CrossChecked(record) ? record : null;
  if (
    !StoredReview(record) ||
    record.reviewerEmployeeId === record.originalEmployeeId ||
    (!proof && 'independentProofSha256' in record)
  ) {
    throw refuse(422, CHANGED);
  }
  const review: Fields = record;
  const { employeeId: reviewerEmployeeId, taskId } = await proveReceipt(
    request,
    file.signed,
    {
      result: { value: signedResult(review), differs: () => refuse(422, CHANGED) },
      otherJob: () => refuse(422, 'peer verifier receipt signature rejected'),
    },
    fieldsOf(fieldsOf(file.signed).receipt).taskId,
  );
  if (!isActiveAnalyst(organization, reviewerEmployeeId)) {
    throw refuse(409, 'peer specialist no longer active');
  }

  const proven = provenAudit ?? (await proveSheetAudit(request, organization));
  const { auditSha256, employeeId: originalEmployeeId, sourceSha256 } = proven.audit;
  if (
    review.auditSha256 !== auditSha256 ||
    review.originalEmployeeId !== originalEmployeeId ||
    review.sourceSha256 !== sourceSha256
  ) {
    throw refuse(422, 'peer evidence does not match original signed audit');
  }
  const now = replay(proven);
  if (
    review.reportSha256 !== now.reportSha256 ||
    review.computedFormulaCount !== now.computedFormulaCount ||
    review.issuesNeedingHumanReview !== now.issuesNeedingHumanReview ||
    (proof && proof.independentProofSha256 !== now.independentProofSha256)
  ) {
    throw refuse(422, 'peer verification no longer matches independently replayed source');
  }
  return {
    schema: SHEET_PEER_SCHEMA,
    organizationId,
    graphTaskId,
    originalEmployeeId,
    reviewerEmployeeId,
    auditSha256,
    reportSha256: now.reportSha256,
    signedTaskId: taskId,
    computedFormulaCount: now.computedFormulaCount,
    issuesNeedingHumanReview: now.issuesNeedingHumanReview,
    sourceStillCurrent: true,
    technicalReplayMatched: true,
    mathematicallyCrossChecked: proof !== null,
    independentProofSha256: proof?.independentProofSha256 ?? null,
    independentEngine: proof?.independentEngine ?? null,
    peerSpecialistDistinct: true,
    humanReviewRequired: true,
    professionalCompetenceCertified: false,
    externalActionsExecuted: false,
  } as const;
}

type SheetPeerReview = Awaited<ReturnType<typeof proveSheetPeerReview>>;

export async function verifyStoredSheetPeerReview(
  request: TaskRequest & SheetServices,
): Promise<SheetPeerReview> {
  authorize(request);
  return proveSheetPeerReview(request, await request.loadOrganization(request.organizationId));
}

async function writeReview(
  order: TaskRequest & SheetServices,
  organization: LoadedOrganization,
  reviewerEmployeeId: string,
): Promise<SheetPeerReview> {
  const { root, authority, organizationId, graphTaskId, requester } = order;
  if (await hasStopMarker(root)) {
    throw refuse(409, 'owner STOP prevents independent sheet verification');
  }
  const proven = await proveSheetAudit(order, organization);
  const { employeeId: originalEmployeeId, sourceSha256, auditSha256 } = proven.audit;
  if (reviewerEmployeeId === originalEmployeeId) {
    throw refuse(403, 'a specialist cannot independently review its own work');
  }
  if (!isActiveAnalyst(organization, reviewerEmployeeId)) {
    throw refuse(403, 'current second analytical specialist required');
  }
  const grant = await requireGrants(order, reviewerEmployeeId, 'sheet.verify', 'ai.reason');
  const review = {
    schema: SHEET_PEER_SCHEMA,
    organizationId,
    graphTaskId,
    reviewerEmployeeId,
    originalEmployeeId,
    sourceSha256,
    auditSha256,
    ...replay(proven),
    mathematicallyCrossChecked: true,
    technicalReplayMatched: true,
    reviewState: 'independent-technical-replay-human-review-required',
    professionalCompetenceCertified: false,
    externalActionsExecuted: false,
  };
  const task = resultDigest({ graphTaskId, auditSha256, reviewerEmployeeId });
  const { receipt, signature } = await withSignedJob(
    authority,
    {
      organizationId,
      employeeId: reviewerEmployeeId,
      requester,
      grant,
      task,
      mode: 'sheet-peer-verify',
    },
    async (job) => {
      // The lock keeps the sheet as it is, but not the grant.
      await requireGrants(order, reviewerEmployeeId, 'sheet.verify');
      return job.sign(signedResult(review));
    },
  );
  const signed = { receipt, signature };
  await taskFile(root, STORE, organization, graphTaskId).create(review, { signed });
  return proveSheetPeerReview(order, organization, proven);
}

/** An audit has one review: its reviewer gets it again, and any other is refused. */
export async function executeVerifiedSheetPeerReview(
  order: TaskRequest &
    SheetServices & { readonly withLock: WithLock; readonly reviewerEmployeeId: unknown },
): Promise<SheetPeerReview & { readonly idempotentReplay: boolean }> {
  const { root, organizationId, graphTaskId, reviewerEmployeeId } = order;
  authorize(order);
  if (!mayOrder(order) || !isUuidInAnyCase(reviewerEmployeeId)) {
    throw refuse(403, 'separate owner-authorized review specialist and node required');
  }
  return order.withLock(organizationId, async () => {
    const organization = await order.loadOrganization(organizationId);
    const { path } = taskFile(root, STORE, organization, graphTaskId);
    const idempotentReplay = (await fileIdentity(path)) !== null;
    const review = idempotentReplay
      ? await proveSheetPeerReview(order, organization)
      : await writeReview(order, organization, reviewerEmployeeId);
    if (review.reviewerEmployeeId !== reviewerEmployeeId) {
      throw refuse(409, 'audit already reviewed by a different specialist');
    }
    return { ...review, idempotentReplay };
  });
}
