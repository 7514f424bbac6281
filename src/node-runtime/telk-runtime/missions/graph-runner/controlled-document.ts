// A drafting step's answer goes into the document store, as a draft that waits for the owner. The
// effect host verifies each of its receipts before it answers.

import { cutText } from '../../../../public/common/text.js';
import { vouchedText } from '../../../../public/workforce/vouched.js';
import { hasStopMarker } from '../../../common/stop-marker.js';
import { qualifyCorraRealArtifact } from '../../effects/corra-real-artifact-qualification.js';
import type { StepResult } from '../../effects/skill-result.js';
import type { executeSourceBoundCorraReason } from '../../effects/source-bound-corra-draft.js';
import type { SpecialistEffectOutcome } from '../../effects/specialist-effect-host.js';
import { type Dispatch, type DraftOrder, skillOrder } from './dispatch.js';
import { runnerRefusal } from './services.js';
import type { FollowUp } from './step-report.js';

const WARNING =
  'UNAPPROVED AI-GENERATED DRAFT. Independent reviewer and owner approval are required before use.';

type GroundedResult = Awaited<ReturnType<typeof executeSourceBoundCorraReason>>;

const effectRequest = ({ claim, requester }: Dispatch, { source }: DraftOrder) => ({
  organizationId: claim.organizationId,
  employeeId: claim.employeeId,
  assignmentId: claim.assignmentId,
  actorUserId: requester.userId,
  sourceId: source.id,
  sourceSha256: source.values.sourceSha256,
  taskId: claim.taskId,
});

function draftTextOf({ citationStatus, response }: StepResult, isGrounded: boolean): string {
  const verified = isGrounded ? 'verified_trusted_source_bytes' : 'verified_indices';
  if (citationStatus !== verified || response.trim().length < 30) {
    throw runnerRefusal(
      422,
      'Corra response lacks source-verified draft content; document not written',
    );
  }
  return isGrounded ? response : cutText(`${WARNING}\n\n${response}`, 12_000);
}

/** Has the stored document checked against its source, and records the evidence of that. */
async function proveDocument(
  dispatch: Dispatch,
  draft: DraftOrder,
  reasonResult: GroundedResult,
  draftEffect: SpecialistEffectOutcome<'document.draft'>,
) {
  const request = effectRequest(dispatch, draft);
  const { sourceId, sourceSha256 } = request;
  const { documentId } = draftEffect.toolReceipt;
  const verificationEffect = await draft.effectHost.execute({
    ...request,
    capability: 'document.verify',
  });
  const { integrityPassed, versions, versionCount } = verificationEffect.toolReceipt;
  if (
    !integrityPassed ||
    !versions.some((version) => version.documentId === documentId && version.integrityPassed)
  ) {
    throw runnerRefusal(502, 'independent Corra controlled-document integrity verification failed');
  }
  const { evidenceSha256 } = await qualifyCorraRealArtifact({
    ...skillOrder(dispatch),
    documentId,
    sourceId,
    sourceSha256,
    reasonResult,
    draftEffect,
    verificationEffect,
  });
  return { signed: verificationEffect.nodeSignedReceipt, versionCount, evidenceSha256 };
}

/**
 * Stores a draft and has it checked. `grounded` is the step's result when it was built from the
 * source alone, without a model.
 */
export async function writeControlledDocument(
  dispatch: Dispatch,
  draft: DraftOrder,
  result: StepResult,
  grounded?: GroundedResult,
): Promise<FollowUp> {
  if (await hasStopMarker(dispatch.services.root)) {
    throw runnerRefusal(409, 'OWNER_STOP before Corra document write');
  }
  const request = effectRequest(dispatch, draft);
  const { organization, assignment } = dispatch;
  // The document is made in the name of whoever ordered it, and any editor can retitle the order.
  const title = vouchedText(organization.standing, assignment, 'title') || 'VESK controlled draft';
  const draftEffect = await draft.effectHost.execute({
    ...request,
    capability: 'document.draft',
    draftText: draftTextOf(result, draft.isGrounded),
    title: cutText(title.replace(/[\r\n]/g, ' '), 105),
  });
  const { documentId } = draftEffect.toolReceipt;
  if (draftEffect.task.taskId !== request.taskId || draftEffect.result.state !== 'draft-written') {
    throw runnerRefusal(502, 'Corra document effect missing verified controlled-draft receipt');
  }
  const proof = grounded && (await proveDocument(dispatch, draft, grounded, draftEffect));
  return {
    evidence: {
      signedReason: result.nodeSignedReceipt,
      signedEffect: draftEffect.nodeSignedReceipt,
      signedVerification: proof?.signed ?? null,
      technicalEvidenceSha256: proof?.evidenceSha256 ?? null,
      groundedSkillSha256: grounded?.groundedSkillReceipt.draftSha256 ?? null,
      verifiedDocumentId: documentId,
      sourceSha256: request.sourceSha256,
    },
    outputRef: documentId,
    report: {
      controlledDocumentId: documentId,
      controlledDocumentDraftWritten: true,
      ownerApprovalRequired: true,
      ...(proof && {
        controlledDocumentIntegrityVerified: true,
        verifiedVersionCount: proof.versionCount,
        technicalCapabilityPassed: true,
        technicalCapabilityEvidenceSha256: proof.evidenceSha256,
      }),
    },
  };
}
