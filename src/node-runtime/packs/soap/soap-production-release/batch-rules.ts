// The rules for a batch as a whole. Masses that differ from the formula's and missing reviews block
// it.

import { type Infer, is } from '../../../../public/common/shapes.js';
import { sum } from '../../../../public/packs/soap/soap-formula/reading.js';
import type { SoapFormulaResult } from '../../../../public/packs/soap/soap-formula.js';
import type { Batch, ReleaseBlocker } from './batch.js';
import { isMass, type MaterialLine, type MaterialRole } from './material-lines.js';

/** Two milligrams, plus the rounding error of adding binary fractions. */
const MASS_TOLERANCE_GRAMS = 0.002 + 1e-9;
const LIMIT_TOLERANCE_PERCENT = 0.00000001;

type Role = Infer<typeof MaterialRole>;

const MASS_RULES: readonly (ReleaseBlocker & {
  readonly role: Role;
  readonly expected: (formula: SoapFormulaResult) => number;
})[] = [
  {
    code: 'OILS_BOM_MASS_MISMATCH',
    detail: 'Lot allocations must equal validated oil weights',
    role: 'oil',
    expected: ({ oilsGrams }) => oilsGrams,
  },
  {
    code: 'FRAGRANCE_BOM_MASS_MISMATCH',
    detail: 'Fragrance stock usage differs from exact formula',
    role: 'fragrance',
    expected: ({ fragranceGrams }) => fragranceGrams,
  },
  {
    code: 'ALKALI_BOM_MASS_MISMATCH',
    detail: 'Purchased alkali mass differs from checked formula',
    role: 'alkali',
    expected: ({ alkaliToWeighGrams }) => alkaliToWeighGrams,
  },
  {
    code: 'ADDITIVE_BOM_MASS_MISMATCH',
    detail: 'Other stock mass differs from checked formula',
    role: 'additive',
    expected: ({ botanicalGrams, otherAdditivesGrams }) => botanicalGrams + otherAdditivesGrams,
  },
];

function concentrationBlockers(
  fragrances: readonly MaterialLine[],
  curedGrams: unknown,
): ReleaseBlocker[] {
  if (!isMass(curedGrams)) {
    const detail = 'Real product batch must be weighed after cure';
    return [{ code: 'MEASURED_CURED_PRODUCT_MASS_MISSING', detail }];
  }
  return fragrances.flatMap(({ inventoryId, grams, limit }) => {
    const percent = (grams * 100) / curedGrams;
    if (limit === null || percent <= limit + LIMIT_TOLERANCE_PERCENT) return [];
    const detail = `${inventoryId} ${percent.toFixed(5)}% > ${limit}%`;
    return { code: 'IFRA_FINISHED_CONCENTRATION_EXCEEDED', detail };
  });
}

export function massBlockers(
  { physicalBatch }: Batch,
  lines: readonly MaterialLine[],
  formula: SoapFormulaResult,
): ReleaseBlocker[] {
  const linesOf = (role: Role) => lines.filter(({ stock, given }) => stock && given.role === role);
  const weighed = (role: Role): number => sum(linesOf(role).map(({ grams }) => grams));
  return [
    ...MASS_RULES.filter(
      ({ role, expected }) => Math.abs(weighed(role) - expected(formula)) > MASS_TOLERANCE_GRAMS,
    ),
    ...concentrationBlockers(linesOf('fragrance'), physicalBatch.curedMassGrams),
  ];
}

const allTrue = (...flags: readonly unknown[]): boolean => flags.every((flag) => flag === true);
const allGiven = (...receipts: readonly unknown[]): boolean => receipts.every(Boolean);
const NEEDS_QA_EVIDENCE = 'Requires signed independent batch/QA evidence';

const REVIEW_RULES: readonly (ReleaseBlocker & { readonly isMet: (batch: Batch) => boolean })[] = [
  {
    code: 'PHYSICAL_MANUFACTURING_EVIDENCE_MISSING',
    detail: 'No signed real completed batch record',
    isMet: ({ physicalBatch }) =>
      allTrue(physicalBatch.performed) && is.number()(physicalBatch.curedMassGrams),
  },
  {
    code: 'PHYSICAL_QUALITY_TESTS_MISSING',
    detail: NEEDS_QA_EVIDENCE,
    isMet: ({ quality }) => allTrue(quality.passedLabTests),
  },
  {
    code: 'LOT_TRACEABILITY_MISSING',
    detail: NEEDS_QA_EVIDENCE,
    isMet: ({ quality }) => allTrue(quality.lotTraceability),
  },
  {
    code: 'CURE_RELEASE_PROOF_MISSING',
    detail: NEEDS_QA_EVIDENCE,
    isMet: ({ quality }) => allTrue(quality.cureVerified),
  },
  {
    code: 'CANADIAN_INCI_ALLERGEN_LABEL_REVIEW_MISSING',
    detail: 'Current 2026 Canadian label review required',
    isMet: ({ labels }) =>
      allTrue(
        labels.inciReviewed,
        labels.fragranceAllergensReviewed,
        labels.canadianLabelRequirementsReviewed,
      ),
  },
  {
    code: 'PRODUCT_SAFETY_COMPLIANCE_MISSING',
    detail: 'Signed current product-specific compliance review required',
    isMet: ({ compliance }) =>
      allTrue(compliance.canadianHotlistReviewed, compliance.cumulativeIFRAReviewed),
  },
  {
    code: 'COSMETIC_NOTIFICATION_OWNER_MISSING',
    detail: 'Canadian CNF owner and deadline tracking required',
    isMet: ({ compliance }) => allTrue(compliance.cnfAccountableOwnerAssigned),
  },
  {
    code: 'SIGNED_HUMAN_EVIDENCE_INCOMPLETE',
    detail: 'Actual accountable source receipts required',
    isMet: ({ quality, physicalBatch, labels, compliance }) =>
      allGiven(
        quality.signedBatchRecord,
        quality.signedTestReport,
        physicalBatch.signedProductionRecord,
        labels.signedReview,
        compliance.signedReview,
        compliance.signedNotificationPlan,
      ),
  },
  {
    code: 'INDEPENDENT_MANUFACTURER_QA_APPROVALS_MISSING',
    detail: 'Two separately authenticated human signoffs required before release',
    isMet: ({ approvals }) => allGiven(approvals.manufacturer, approvals.qualityManager),
  },
];

export const reviewBlockers = (batch: Batch): ReleaseBlocker[] =>
  REVIEW_RULES.filter(({ isMet }) => !isMet(batch));
