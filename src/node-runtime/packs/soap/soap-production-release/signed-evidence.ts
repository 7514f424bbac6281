// Has every signed receipt of a batch verified, and looks for two different people's sign-offs.

import { fieldsOf } from '../../../../public/common/fields.js';
import { isUuidInAnyCase } from '../../../../public/common/identifiers.js';
import { is } from '../../../../public/common/shapes.js';
import { textOf } from '../../../../public/common/text.js';
import {
  type BatchIds,
  EVIDENCE_KINDS,
  type EvidenceKind,
  type EvidenceQuestion,
} from '../production-records.js';
import type { Batch, ReleaseBlocker } from './batch.js';

export type VerifyEvidence = (asked: EvidenceQuestion) => Promise<unknown>;

const MANUFACTURER = 'manufacturer';
const QUALITY_MANAGER = 'quality-manager';

function questionsOf(batch: Batch): EvidenceQuestion[] {
  const { ids, materials, physicalBatch, quality, labels, compliance, approvals } = batch;
  const ask = (
    receipt: unknown,
    expectedKind: EvidenceKind,
    particulars: Omit<EvidenceQuestion, keyof BatchIds | 'receipt' | 'expectedKind'> = {},
  ): EvidenceQuestion => ({
    ...ids,
    expectedKind,
    expectedSignerRole: null,
    inventoryId: null,
    ...particulars,
    receipt,
  });
  return [
    ...materials.flatMap(({ inventoryId, evidence }) => {
      const { stockLot, sourceIdentity, supplierCompliance } = fieldsOf(evidence);
      return [
        ask(stockLot, 'stock-lot', { inventoryId }),
        ask(sourceIdentity, 'source-identity', { inventoryId }),
        ask(supplierCompliance, 'supplier-compliance', { inventoryId }),
      ];
    }),
    ask(physicalBatch.signedProductionRecord, 'batch-execution'),
    ask(quality.signedTestReport, 'quality-control'),
    ask(quality.signedBatchRecord, 'finished-weight'),
    ask(labels.signedReview, 'label-regulatory'),
    ask(compliance.signedNotificationPlan, 'sales-notification-plan'),
    ask(compliance.signedReview, 'supplier-compliance'),
    ask(approvals.manufacturer, 'quality-control', { expectedSignerRole: MANUFACTURER }),
    ask(approvals.qualityManager, 'quality-control', { expectedSignerRole: QUALITY_MANAGER }),
  ].filter(({ receipt }) => receipt);
}

/**
 * The verdict if it accepts exactly this evidence, else null. A verifier that throws counts as a
 * refusal.
 */
async function attest(asked: EvidenceQuestion, verify: VerifyEvidence) {
  const Accepted = is.object({
    valid: is.oneOf(true),
    organizationId: is.oneOf(asked.organizationId),
    batchId: is.oneOf(asked.batchId),
    kind: is.oneOf(asked.expectedKind),
    signerId: isUuidInAnyCase,
    signerRole: asked.expectedSignerRole ? is.oneOf(asked.expectedSignerRole) : is.anything,
    documentSha256: is.digest,
  });
  try {
    const verdict = await verify(asked);
    return Accepted(verdict) ? verdict : null;
  } catch {
    return null;
  }
}

export async function checkSignedEvidence(batch: Batch, verify: VerifyEvidence) {
  const blockers: ReleaseBlocker[] = [];
  const attested: NonNullable<Awaited<ReturnType<typeof attest>>>[] = [];
  for (const asked of questionsOf(batch)) {
    const verdict = await attest(asked, verify);
    const detail = `${asked.expectedKind} ${textOf(asked.inventoryId)}`.trim();
    if (verdict) attested.push(verdict);
    else blockers.push({ code: 'UNVERIFIED_PRODUCTION_EVIDENCE', detail });
  }

  function signerOf(approval: unknown, role: string): string | undefined {
    const { record, documentSha256 } = fieldsOf(approval);
    const digest = fieldsOf(record).documentSha256 ?? documentSha256;
    return attested
      .find((entry) => entry.documentSha256 === digest && entry.signerRole === role)
      ?.signerId.toLowerCase();
  }
  const manufacturer = signerOf(batch.approvals.manufacturer, MANUFACTURER);
  const qualityManager = signerOf(batch.approvals.qualityManager, QUALITY_MANAGER);
  if (!manufacturer || !qualityManager || manufacturer === qualityManager) {
    blockers.push({
      code: 'DUAL_INDEPENDENT_HUMAN_SIGNOFF_NOT_VERIFIED',
      detail: 'Manufacturer and quality manager need different verified identities',
    });
  }
  if (!EVIDENCE_KINDS.every((kind) => attested.some((entry) => entry.kind === kind))) {
    blockers.push({
      code: 'PRODUCTION_EVIDENCE_TYPES_INCOMPLETE',
      detail: 'Every required manufacturing evidence class must have trusted receipts',
    });
  }
  return { blockers, attestedCount: attested.length };
}
