// The node runs this module too.

// The soap client's research arithmetic for bar soap (NaOH) and liquid soap (KOH). Its results are
// estimates that never approve manufacturing. Page and node compare their grams and take digests of
// the result's text, so the order of the arithmetic and of the result's fields is fixed.

import { fieldsOf } from '../../common/fields.js';
import { type AlkaliSettings, alkaliSolution } from './soap-formula/alkali.js';
import {
  OIL_GRAMS_PER_BATCH,
  SCENT_GRAMS_PER_BATCH,
  SCENT_TOLERANCE_GRAMS,
} from './soap-formula/company-limits.js';
import { type RunPrices, runCost } from './soap-formula/costs.js';
import { type MassBasis, oilMassBasis, readOils } from './soap-formula/oils.js';
import { readChoice, readNumber, readOptionalNumber, round, sum } from './soap-formula/reading.js';

export { calculateExtractionRequirement } from './soap-formula/extraction.js';
export { assessFragranceUse } from './soap-formula/fragrance-use.js';
export { planMRP } from './soap-formula/material-plan.js';

export const SOAP_MATH_VERSION = 'fernwick.soap-math.2026-11-19.v1';

type LyeType = 'NaOH' | 'KOH';

/** A formula as a form or a request gives it: numbers may be text, and every field is checked. */
export interface SoapFormulaInput extends AlkaliSettings, RunPrices {
  readonly oils?: unknown;
  readonly lyeType?: unknown;
  readonly batchCount?: unknown;
  readonly oilMassBasis?: unknown;
  /** Percent of the oils' weight, not of the finished soap. */
  readonly fragrancePercent?: unknown;
  /** May lower the company's cap for the run, never raise it. */
  readonly fragranceAbsoluteCapGrams?: unknown;
  readonly additionsMassBasis?: unknown;
  readonly botanicalGrams?: unknown;
  readonly otherAdditivesGrams?: unknown;
  /** Saleable units of the whole run. */
  readonly plannedUnits?: unknown;
}

function readBatchCount(value: unknown): number {
  const batchCount = readNumber(value ?? 1, 'Batch count', 1, 3);
  if (!Number.isInteger(batchCount)) {
    throw new Error('Batch count must be 1 (single), 2 (double), or 3 (triple)');
  }
  return batchCount;
}

function readFragrance(input: SoapFormulaInput, oilGrams: number, batchCount: number) {
  const percent = readNumber(input.fragrancePercent ?? 0, 'Fragrance % of oil weight', 0, 20);
  const grams = (oilGrams * percent) / 100;
  const companyCap = SCENT_GRAMS_PER_BATCH * batchCount;
  const ownCap = readOptionalNumber(
    input.fragranceAbsoluteCapGrams,
    'Additional scent cap grams',
    0,
    1_000_000,
  );
  const capGrams = Math.min(companyCap, ownCap ?? companyCap);
  if (grams > capGrams + SCENT_TOLERANCE_GRAMS) {
    throw new Error(
      `Fernwick scent cap exceeded: maximum ${companyCap} g total across ${batchCount} batch(es), 25g per 1000g oils`,
    );
  }
  return { grams, capGrams };
}

function readAdditions(input: SoapFormulaInput, oilBasis: MassBasis, batchCount: number) {
  const basis = readChoice<MassBasis>(
    input.additionsMassBasis,
    ['per-batch', 'run-total'],
    oilBasis,
    'Addition weight basis must be per-batch or run-total',
  );
  const scale = basis === 'per-batch' ? batchCount : 1;
  const read = (value: unknown, label: string) =>
    (readOptionalNumber(value, label, 0, 1_000_000) ?? 0) * scale;
  return {
    basis,
    botanicalGrams: read(input.botanicalGrams, 'Botanical addition grams'),
    otherGrams: read(input.otherAdditivesGrams, 'Other addition grams'),
  };
}

function readPlannedUnits(value: unknown): number | null {
  const units = readOptionalNumber(value, 'Planned units', 1, 1_000_000);
  if (units !== null && !Number.isInteger(units)) {
    throw new Error('Planned units must be an integer');
  }
  return units;
}

function reviewWarnings(batchCount: number, hasFragrance: boolean, costsComplete: boolean) {
  const warnings = [
    'Verify every oil SAP value, lye type and purity against current supplier information and the controlled Thistlewood Formulator. SAP data varies by oil and supplier; not production-approved.',
    'Alkali is corrosive. PPE, ventilation, correct lye-to-water procedure, trained operator and qualified human recipe review are mandatory.',
    "At less than 100% alkali purity, concentration calculated on commercial-as-supplied mass differs from active pure-alkali concentration. Check the controlled Thistlewood formula's exact solution basis before using any weigh sheet.",
    'Calculated pre-cure mass is not final cured sellable yield; validate mass loss, cure, QA and lot genealogy in the controlled Soap Studio.',
  ];
  if (hasFragrance) {
    warnings.push(
      'Fragrance rate is percent of oils, NOT proof of IFRA finished-product compliance. Independently verify the correct category, product basis, supplier limits and allergen labels.',
    );
  }
  warnings.push(
    `Company rule: ${SCENT_GRAMS_PER_BATCH * batchCount} g maximum fragrance across ${batchCount} batch(es) (25g per 1000g oils). Lower supplier/IFRA/product limits always take precedence.`,
  );
  if (!costsComplete) {
    warnings.push(
      'Some costs are missing; no total batch or per-unit cost was represented as complete.',
    );
  }
  return warnings;
}

/** Computes a run of one to three batches, or fails with the first thing that is wrong with it. */
export function calculateSoapFormula(input: SoapFormulaInput) {
  const fields: SoapFormulaInput = fieldsOf(input);
  const lines = fields.oils;
  if (!Array.isArray(lines) || lines.length === 0 || lines.length > 40) {
    throw new Error('Provide 1–40 oil lines with verified SAP values');
  }
  const lyeType = readChoice<LyeType>(
    typeof fields.lyeType === 'string' ? fields.lyeType.trim() : fields.lyeType,
    ['NaOH', 'KOH'],
    'NaOH',
    'Only single-alkali NaOH or KOH estimates are supported; mixed-alkali recipes require the controlled studio',
  );
  const entered = readOils(lines, lyeType);
  const batchCount = readBatchCount(fields.batchCount);
  const oilBasis = oilMassBasis(fields.oilMassBasis, entered, batchCount);
  const scale = oilBasis === 'per-batch' ? batchCount : 1;
  const oils = entered.map((oil) => ({ ...oil, grams: oil.grams * scale }));
  const oilGrams = sum(oils.map(({ grams }) => grams));

  const theoreticalGrams = sum(oils.map(({ grams, sapGramsPerGram }) => grams * sapGramsPerGram));
  const alkali = alkaliSolution(fields, theoreticalGrams);
  const fragrance = readFragrance(fields, oilGrams, batchCount);
  const additions = readAdditions(fields, oilBasis, batchCount);
  const preCureGrams = sum([
    oilGrams,
    alkali.commercialGrams,
    alkali.waterGrams,
    fragrance.grams,
    additions.botanicalGrams,
    additions.otherGrams,
  ]);
  const plannedUnits = readPlannedUnits(fields.plannedUnits);
  const cost = runCost(fields, {
    oils,
    alkaliGrams: alkali.commercialGrams,
    fragranceGrams: fragrance.grams,
    botanicalGrams: additions.botanicalGrams,
    additiveGrams: additions.otherGrams,
    plannedUnits,
  });

  return {
    schema: SOAP_MATH_VERSION,
    status: 'research-estimate-only',
    lyeType,
    inputsVerifiedByOperator: false,
    manufacturingApproved: false,
    oils: oils.map(({ name, grams, sapGramsPerGram, sapSource }) => ({
      name,
      grams: round(grams),
      sapGramsPerGram,
      sapSource,
    })),
    oilsGrams: round(oilGrams),
    batchCount,
    oilGramsPerBatch: OIL_GRAMS_PER_BATCH,
    expectedOilGramsTotal: OIL_GRAMS_PER_BATCH * batchCount,
    oilMassBasis: oilBasis,
    inputOilGrams: round(sum(entered.map(({ grams }) => grams))),
    additionsMassBasis: additions.basis,
    plannedUnitsBasis: 'run-total',
    superfatPercent: alkali.superfatPercent,
    lyePurityPercent: alkali.purityPercent,
    fragranceCapGrams: round(fragrance.capGrams),
    fragranceRateBasis: 'percent-of-total-oil-weight-not-finished-soap',
    alkaliConcentrationBasis: alkali.basis,
    lyeConcentrationPercent: alkali.concentrationPercent,
    lyeSolutionConcentrationBasis: alkali.basis,
    actualActiveAlkaliConcentrationPercent: round(alkali.activePercent),
    actualCommercialMassConcentrationPercent: round(alkali.commercialPercent),
    theoreticalPureLyeGrams: round(theoreticalGrams),
    targetPureLyeGrams: round(alkali.targetGrams),
    alkaliToWeighGrams: round(alkali.commercialGrams),
    waterToWeighGrams: round(alkali.waterGrams),
    fragranceGrams: round(fragrance.grams),
    botanicalGrams: round(additions.botanicalGrams),
    otherAdditivesGrams: round(additions.otherGrams),
    theoreticalPreCureGrams: round(preCureGrams),
    batchCostCAD: cost === null ? null : round(cost, 2),
    costPerPlannedUnitCAD:
      cost === null || plannedUnits === null ? null : round(cost / plannedUnits, 2),
    plannedUnits,
    costsComplete: cost !== null,
    reviewWarnings: reviewWarnings(batchCount, fragrance.grams > 0, cost !== null),
  } as const;
}

export type SoapFormulaResult = ReturnType<typeof calculateSoapFormula>;
