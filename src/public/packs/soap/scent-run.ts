// The node runs this module too.

// Plans the scents of one soap run as research: each batch's own scent on the same 1000 g of oils,
// the company's scent limit, and what the whole run needs. Digests are taken over the result's text,
// so the order of its fields is fixed.

import { fieldsOf } from '../../common/fields.js';
import { deepFreeze } from '../../common/frozen.js';
import { compareTexts } from '../../common/text.js';
import { readScentBatch, type ScentBatch } from './scent-run/batches.js';
import { SCENT_CONCEPT_TRIPLE } from './scent-run/sample-run.js';
import {
  OIL_GRAMS_PER_BATCH,
  SCENT_GRAMS_PER_BATCH,
  SCENT_TOLERANCE_GRAMS,
} from './soap-formula/company-limits.js';
import { numberOf, sum } from './soap-formula/reading.js';
import {
  calculateSoapFormula,
  type SoapFormulaInput,
  type SoapFormulaResult,
} from './soap-formula.js';

export { SCENT_CONCEPT_TRIPLE };

export const FERNWICK_SCENT_RULES = deepFreeze({
  schema: 'fernwick.scent-research.v1',
  scope: 'Fernwick (soap/cosmetics business)',
  batchCount: 3,
  oilGramsPerBatch: OIL_GRAMS_PER_BATCH,
  maxScentPerBatchGrams: SCENT_GRAMS_PER_BATCH,
  maxScentAcrossThreeBatchesGrams: 3 * SCENT_GRAMS_PER_BATCH,
  maxOilWeightFragrancePercent: 2.5,
  categoryReference:
    'Rinse-off bar soap; independently confirm applicable IFRA Category 9 for the actual product',
  approval: 'RESEARCH-ONLY',
} as const);

/** A run as a form or a request gives it: numbers may be text, and every field is checked. */
export interface ScentRunInput {
  /** One to three; as many as there are scent batches when it is left out. */
  readonly batchCount?: unknown;
  readonly scentBatches?: unknown;
  /** The oils of one 1000 g batch; the sample's when they are left out. */
  readonly oils?: unknown;
  readonly superfatPercent?: unknown;
  readonly lyePurityPercent?: unknown;
  readonly lyeConcentrationPercent?: unknown;
}

export interface ScentMaterialTotal {
  readonly material: string;
  readonly totalGrams: number;
}

/** Only the arithmetic was checked; everything else needs real evidence and people. */
const VALIDATION = {
  arithmeticReconciled: true,
  companyScentCapRespected: true,
  supplierSAPCertificatesVerified: false,
  alkaliCOAVerified: false,
  fragranceIFRACertificatesVerified: false,
  finishedMassMeasured: false,
  fragranceAllergensReviewed: false,
  canadianLabelAccepted: false,
  physicalBatchTested: false,
  manufacturingApproved: false,
  safetyApproval: 'BLOCKED-UNTIL-REAL-EVIDENCE',
} as const;

const round6 = (value: number): number => Math.round((value + Number.EPSILON) * 1e6) / 1e6;

/** The entries of the run's batches, as many as the batch count says. */
function readBatchList(fields: ScentRunInput): readonly unknown[] {
  const given = fields.scentBatches;
  const batches: readonly unknown[] = Array.isArray(given) ? given : [];
  const count = numberOf(fields.batchCount ?? batches.length);
  if (batches.length === 0 || batches.length > 3 || batches.length !== count) {
    throw new Error('Fernwick requires exactly 1, 2, or 3 distinct 1000g-oil scent batches');
  }
  return batches;
}

function scentProfile(batch: ScentBatch, soap: SoapFormulaResult) {
  return {
    id: batch.id,
    name: batch.name,
    components: batch.components.map(({ material, grams, supplierSource }) => ({
      material,
      grams: round6(grams),
      supplierSource,
      supplierCertificateVerified: false as const,
      finalProductINCIRequiresReview: true as const,
    })),
    componentsCount: batch.components.length,
    scentTotalGrams: round6(batch.scentGrams),
    scentPctOfOils: round6((batch.scentGrams / OIL_GRAMS_PER_BATCH) * 100),
    oilGrams: OIL_GRAMS_PER_BATCH,
    naohAssumedPurityWeighGrams: soap.alkaliToWeighGrams,
    waterAtCommercialMassBasisGrams: soap.waterToWeighGrams,
    preCureMassIncludingFragranceGrams: soap.theoreticalPreCureGrams,
    supplierIFRAVerified: false,
    allergenDisclosureReviewed: false,
    authorizedToManufacture: false,
  } as const;
}

/**
 * How much of each material the run needs. When batches spell a material's name differently, the
 * last spelling is used.
 */
function materialTotals(batches: readonly ScentBatch[]): ScentMaterialTotal[] {
  const totals = new Map<string, ScentMaterialTotal>();
  for (const { material, grams } of batches.flatMap(({ components }) => components)) {
    const key = material.toLowerCase();
    totals.set(key, { material, totalGrams: (totals.get(key)?.totalGrams ?? 0) + grams });
  }
  return [...totals.values()]
    .map(({ material, totalGrams }) => ({ material, totalGrams: round6(totalGrams) }))
    .sort((a, b) => compareTexts(a.material, b.material));
}

/** Rounded parts must still add up to the whole. */
function reconcile(parts: readonly number[], whole: number, message: string): void {
  if (Math.abs(sum(parts) - whole) > 0.00001) throw new Error(message);
}

/** Evaluates a run of one to three scented batches, or fails with the first thing wrong with it. */
export function evaluateSoapScentRun(input: ScentRunInput = SCENT_CONCEPT_TRIPLE) {
  const fields: ScentRunInput = fieldsOf(input);
  const given = readBatchList(fields);
  const batchCount = given.length;
  const recipe: SoapFormulaInput = {
    oils: fields.oils === undefined ? SCENT_CONCEPT_TRIPLE.oils : fields.oils,
    lyeType: 'NaOH',
    superfatPercent: fields.superfatPercent ?? SCENT_CONCEPT_TRIPLE.superfatPercent,
    lyePurityPercent: fields.lyePurityPercent ?? SCENT_CONCEPT_TRIPLE.lyePurityPercent,
    lyeConcentrationPercent:
      fields.lyeConcentrationPercent ?? SCENT_CONCEPT_TRIPLE.lyeConcentrationPercent,
    lyeSolutionConcentrationBasis: 'commercial-as-supplied',
  };
  // Checks the recipe first, so that its errors are reported before those of the scents.
  calculateSoapFormula(recipe);

  const takenIds = new Set<string>();
  const evaluated = given.map((entry) => {
    const batch = readScentBatch(entry, takenIds);
    const soap = calculateSoapFormula({
      ...recipe,
      fragrancePercent: (batch.scentGrams / OIL_GRAMS_PER_BATCH) * 100,
      fragranceAbsoluteCapGrams: SCENT_GRAMS_PER_BATCH,
    });
    return { batch, profile: scentProfile(batch, soap) };
  });
  const batches = evaluated.map(({ batch }) => batch);
  const scentProfiles = evaluated.map(({ profile }) => profile);

  const oilGramsTotal = OIL_GRAMS_PER_BATCH * batchCount;
  const capGrams = SCENT_GRAMS_PER_BATCH * batchCount;
  const scentGrams = sum(batches.map((batch) => batch.scentGrams));
  if (scentGrams > capGrams + SCENT_TOLERANCE_GRAMS) {
    throw new Error(`Fernwick scent cap: ${capGrams}g total across ${batchCount} batch(es)`);
  }
  const scentPercent = (scentGrams / oilGramsTotal) * 100;
  const combinedSoapCalculation = calculateSoapFormula({
    ...recipe,
    oilMassBasis: 'per-batch',
    batchCount,
    fragrancePercent: scentPercent,
    fragranceAbsoluteCapGrams: capGrams,
  });

  const totalComponents = materialTotals(batches);
  reconcile(
    totalComponents.map(({ totalGrams }) => totalGrams),
    scentGrams,
    'Fragrance component totals do not reconcile',
  );
  reconcile(
    scentProfiles.map(({ scentTotalGrams }) => scentTotalGrams),
    scentGrams,
    'Scent batch allocation total mismatch',
  );

  return {
    schema: FERNWICK_SCENT_RULES.schema,
    companyClassification: 'Soap and cosmetics business',
    businessName: 'Fernwick',
    batchCount,
    oilGramsTotal,
    oilGramsPerBatch: OIL_GRAMS_PER_BATCH,
    fragranceTotalGrams: round6(scentGrams),
    fragranceCapGrams: capGrams,
    remainingFragranceAllowanceGrams: round6(Math.max(0, capGrams - scentGrams)),
    fragranceOilBasisPercent: round6(scentPercent),
    fragranceFinishedProductPercent: null,
    totalComponents,
    scentProfiles,
    combinedSoapCalculation,
    validation: { ...VALIDATION },
    caution: [
      `${capGrams}g is the combined absolute ceiling across ${batchCount} 1000g-oil batch(es), not an automatic dosage recommendation.`,
      'Multiple component accords are conceptual; they do NOT have verified supplier identity, IFRA restrictions, allergen composition or Canadian cosmetic-label clearance.',
      'Before real manufacturing, calculate true finished-product concentrations and supplier-specific cumulative ingredient/IFRA limits; a lower safe limit overrides 75g.',
      'Use genuine lot-level SAP and NaOH purity, qualified trained operator and controlled Thistlewood Soap Studio process; no physical batch has been made.',
    ],
  } as const;
}

export type ScentResearchResult = ReturnType<typeof evaluateSoapScentRun>;

/** The same for a run that must have exactly three batches. */
export function evaluateThreeBatchScents(
  input: ScentRunInput = SCENT_CONCEPT_TRIPLE,
): ScentResearchResult {
  const fields: ScentRunInput = fieldsOf(input);
  const { scentBatches, batchCount } = fields;
  if (
    !Array.isArray(scentBatches) ||
    scentBatches.length !== 3 ||
    numberOf(batchCount ?? 3) !== 3
  ) {
    throw new Error('Expected exactly three soap scent batches');
  }
  return evaluateSoapScentRun({ ...fields, batchCount: 3 });
}
