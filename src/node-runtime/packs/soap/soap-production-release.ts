// Decides whether one real batch may be released for manufacturing, and records the release that an
// authenticated person makes. It approves nothing by itself, and takes every trusted fact (stock,
// signers, approver) from its collaborators, none from the request.

import { isUuidInAnyCase } from '../../../public/common/identifiers.js';
import { OWNERS_AND_ADMINS } from '../../../public/common/roles.js';
import { areFunctions, is } from '../../../public/common/shapes.js';
import { messageOf } from '../../../public/common/text.js';
import {
  calculateSoapFormula,
  type SoapFormulaResult,
} from '../../../public/packs/soap/soap-formula.js';
import { demand, refusal } from '../../common/refusal.js';
import {
  digestOf,
  PRODUCTION_RELEASE_SCHEMA,
  type ProductionReleaseRecord,
  RELEASE_DECISION,
} from './production-records.js';
import { type Batch, type ReleaseBlocker, screenBatch } from './soap-production-release/batch.js';
import { massBlockers, reviewBlockers } from './soap-production-release/batch-rules.js';
import {
  lineBlockers,
  ProductionSourceRegister,
  readMaterialLines,
} from './soap-production-release/material-lines.js';
import {
  checkSignedEvidence,
  type VerifyEvidence,
} from './soap-production-release/signed-evidence.js';

export { PRODUCTION_RELEASE_SCHEMA, type ReleaseBlocker };

interface ReleaseCollaborators {
  readonly sourceRegister: unknown;
  readonly verifyQualifiedEvidence: VerifyEvidence;
  readonly authenticateHumanApprover: (asked: {
    readonly requester: unknown;
    readonly organizationId: string;
    readonly batchId: string;
    readonly privilege: 'manufacturing.release';
  }) => Promise<unknown>;
  readonly persistProductionRelease: (record: ProductionReleaseRecord) => Promise<unknown>;
}

function calculate({ formula }: Batch) {
  try {
    return { formula: calculateSoapFormula(formula), blockers: [] };
  } catch (error) {
    const blockers = [
      { code: 'FORMULA_INVALID', detail: messageOf(error) },
      { code: 'FORMULA_NOT_VALIDATED', detail: 'No internally consistent checked formulation' },
    ];
    return { formula: null, blockers };
  }
}

const mathOf = (formula: SoapFormulaResult) => ({
  batchCount: formula.batchCount,
  oilsGrams: formula.oilsGrams,
  targetPureLyeGrams: formula.targetPureLyeGrams,
  alkaliToWeighGrams: formula.alkaliToWeighGrams,
  waterToWeighGrams: formula.waterToWeighGrams,
  fragranceGrams: formula.fragranceGrams,
  fragranceCapGrams: formula.fragranceCapGrams,
});

const distinct = (blockers: readonly ReleaseBlocker[]): ReleaseBlocker[] => [
  ...new Map(blockers.map(({ code, detail }) => [`${code} ${detail}`, { code, detail }])).values(),
];

export function createSoapProductionReleaseController(collaborators: ReleaseCollaborators) {
  const { verifyQualifiedEvidence, authenticateHumanApprover, persistProductionRelease } =
    collaborators;
  const untrusted =
    'True source register and independently trusted production evidence services required';
  const register = demand(ProductionSourceRegister, collaborators.sourceRegister, 403, untrusted);
  if (!areFunctions(verifyQualifiedEvidence, authenticateHumanApprover, persistProductionRelease)) {
    throw refusal(403, untrusted);
  }

  async function assess(given: unknown) {
    const batch = screenBatch(given, register.organizationId);
    const { formula, blockers: formulaBlockers } = calculate(batch);
    const lines = readMaterialLines(batch.materials, register);
    const evidence = await checkSignedEvidence(batch, verifyQualifiedEvidence);
    const blockers = distinct([
      ...formulaBlockers,
      ...lines.flatMap(lineBlockers),
      ...(formula ? massBlockers(batch, lines, formula) : []),
      ...reviewBlockers(batch),
      ...evidence.blockers,
    ]);
    return {
      schema: PRODUCTION_RELEASE_SCHEMA,
      ...batch.ids,
      decision: blockers.length === 0 ? 'RELEASE_ELIGIBLE' : 'PRODUCTION_HOLD',
      evidenceCompleteness: blockers.length === 0,
      productionApproved: false,
      blockers,
      actualEvidenceCount: evidence.attestedCount,
      sourceRegisterSha256: digestOf(register.sourceHashes),
      actualVerifiedSupplierPdfFiles: register.vendorDocuments.length,
      math: formula && mathOf(formula),
    } as const;
  }

  async function release(given: unknown, requester: unknown) {
    // A copy, so that the batch whose digest is recorded is the one that was assessed.
    const batch: unknown = structuredClone(given);
    const assessment = await assess(batch);
    const { organizationId, productId, batchId, blockers } = assessment;
    if (assessment.decision !== 'RELEASE_ELIGIBLE') {
      const codes = blockers.map(({ code }) => code).join(', ');
      throw refusal(409, `Manufacturing release refused: ${codes}`);
    }

    const Approver = is.object({
      authorized: is.oneOf(true),
      userId: isUuidInAnyCase,
      organizationId: is.oneOf(organizationId),
      organizationRole: is.oneOf(...OWNERS_AND_ADMINS),
    });
    const privilege = 'manufacturing.release';
    const approver = demand(
      Approver,
      await authenticateHumanApprover({ requester, organizationId, batchId, privilege }),
      403,
      'Verified authorized manufacturing approver required',
    );

    const record: ProductionReleaseRecord = {
      schema: PRODUCTION_RELEASE_SCHEMA,
      organizationId,
      productId,
      batchId,
      decision: RELEASE_DECISION,
      approvedBy: approver.userId,
      approvedAt: new Date().toISOString(),
      evidenceSha256: digestOf(batch),
      sourceRegisterSha256: assessment.sourceRegisterSha256,
      actualVerifiedSupplierPdfFiles: assessment.actualVerifiedSupplierPdfFiles,
      softwareProducedReceiptOnly: true,
      productSafetyEvidenceValidated: true,
    };
    const Saved = is.object({
      saved: is.oneOf(true),
      batchId: is.oneOf(batchId),
      evidenceSha256: is.oneOf(record.evidenceSha256),
      receiptId: is.anything,
    });
    const { receiptId } = demand(
      Saved,
      await persistProductionRelease(record),
      502,
      'Trusted immutable manufacturing release journal unavailable',
    );
    return {
      ...record,
      receiptId,
      productionApproved: true,
      realManufacturingAuthorizedByHuman: true,
    } as const;
  }

  return { assess, release };
}
