// Lists the documents that a scent plan still lacks before a qualified person can review it. It
// never certifies or approves anything.

import { type Fields, fieldsOf } from '../../common/fields.js';
import { isSha256HexInAnyCase } from '../../common/identifiers.js';
import { is } from '../../common/shapes.js';
import {
  evaluateSoapScentRun,
  SCENT_CONCEPT_TRIPLE,
  type ScentMaterialTotal,
  type ScentResearchResult,
} from './scent-run.js';
import {
  OIL_GRAMS_PER_BATCH,
  SCENT_GRAMS_PER_BATCH,
  SCENT_TOLERANCE_GRAMS,
} from './soap-formula/company-limits.js';
import { numberOf, trimmed } from './soap-formula/reading.js';

/**
 * Written into the schema field of every result, so that a stored audit tells which format it
 * follows.
 */
export const IFRA_REVIEW_VERSION = 'fernwick.ifra-evidence-readiness.20261119.v1';

/**
 * At least three characters must remain after trimming: 'A12' counts, 'AB ' does not.
 */
const isProvided = (value: unknown): boolean => trimmed(value).length >= 3;

/**
 * All five conditions must hold. The comparison with true is strict, so a text such as 'yes' or
 * the number 1 doesn't count as a verification.
 */
const isPurchased = (record: Fields): boolean =>
  isProvided(record.supplierId) &&
  isProvided(record.productId) &&
  isProvided(record.purchasedLotId) &&
  isSha256HexInAnyCase(record.purchaseReceiptSha256) &&
  record.actualStockVerification === true;

/** What proves a material's fragrance limits depends on what kind of material it is. */
const LIMIT_EVIDENCE: ReadonlyMap<unknown, (record: Fields) => boolean> = new Map([
  [
    'fragrance-mixture',
    (record: Fields) =>
      isProvided(record.ifraIssuer) &&
      isProvided(record.ifraDocumentPath) &&
      isProvided(record.ifraAmendment) &&
      isSha256HexInAnyCase(record.ifraDocumentSha256) &&
      record.ifraDocumentVerifiedByHuman === true &&
      record.usesCategory9 === true,
  ],
  [
    'essential-oil-raw-material',
    (record: Fields) =>
      isProvided(record.rawMaterialRestrictionSource) &&
      isSha256HexInAnyCase(record.rawMaterialRestrictionSha256) &&
      record.rawMaterialRestrictionVerifiedByHuman === true,
  ],
]);

/**
 * An empty list passes, since a supplier may declare that there are no allergens. A list that is
 * absent does not.
 */
const hasAllergenDeclaration = (record: Fields): boolean =>
  Array.isArray(record.allergens) &&
  isSha256HexInAnyCase(record.allergenDeclarationSha256) &&
  record.allergenDeclarationVerifiedByHuman === true;

/**
 * The evidence that the run as a whole needs. One reviewed record of the right kind is enough for
 * each.
 */
const RUN_EVIDENCE = [
  {
    collection: 'manufacturing',
    kind: 'actual-cured-finished-mass',
    // A mass that can't be read counts as 0 and so fails, just like a zero or negative one.
    proves: ({ grams }: Fields) => (numberOf(grams) ?? 0) > 0,
    missing:
      'No measured cured finished-product mass; fragrance and allergen finished-product concentrations cannot be certified',
  },
  {
    collection: 'manufacturing',
    kind: 'batch-qualification',
    proves: ({ qualifiedReleaseEvidence }: Fields) => qualifiedReleaseEvidence === true,
    missing: 'No physical batch/QA/cure and authorized release evidence',
  },
  {
    collection: 'regulatory',
    kind: 'finished-canadian-label',
    proves: ({ labelAllergensReviewed }: Fields) => labelAllergensReviewed === true,
    missing: 'No human-reviewed Canadian INCI / fragrance-allergen finished-product label',
  },
  {
    collection: 'regulatory',
    kind: 'cosmetic-notification-plan',
    proves: ({ firstSaleDate }: Fields) => isProvided(firstSaleDate),
    missing: 'No actual first-sale date and accountable Canadian CNF compliance plan',
  },
] as const;

/**
 * Checks the shape at run time and also narrows the type, which lets readPlan return the totals
 * without a cast.
 */
const MaterialTotals = is.list(is.object({ material: is.text(), totalGrams: is.number() }));

/**
 * The figures of a plan, which is evaluated first if it wasn't yet. Those of an evaluated plan are
 * checked again, because it may have been stored and changed in the meantime.
 */
function readPlan(scentPlan: unknown) {
  const given = fieldsOf(scentPlan);
  // The absence of scentProfiles marks a plan that was not evaluated yet. Every field is typed as
  // optional and unknown, so none can be used before the checks below have passed.
  const plan: { readonly [Field in keyof ScentResearchResult]?: unknown } =
    given.scentProfiles === undefined ? evaluateSoapScentRun(given) : given;
  const { batchCount, oilGramsTotal, fragranceTotalGrams, fragranceCapGrams, totalComponents } =
    plan;
  // The batch count comes first because the later checks multiply by it: a plan for 3 batches must
  // state exactly three times the oil of one. Naming the three values also narrows the type. The
  // scent total is tested by a negated comparison so that NaN, which is a number to typeof, is
  // refused too.
  if (
    (batchCount !== 1 && batchCount !== 2 && batchCount !== 3) ||
    oilGramsTotal !== OIL_GRAMS_PER_BATCH * batchCount ||
    fragranceCapGrams !== SCENT_GRAMS_PER_BATCH * batchCount ||
    typeof fragranceTotalGrams !== 'number' ||
    !(fragranceTotalGrams <= fragranceCapGrams + SCENT_TOLERANCE_GRAMS) ||
    !MaterialTotals(totalComponents)
  ) {
    throw new Error('Invalid single/double/triple batch or scent mass balance');
  }
  // Passes on only the five checked fields.
  return { batchCount, oilGramsTotal, fragranceTotalGrams, fragranceCapGrams, totalComponents };
}

function readCollection(records: unknown): Fields[] {
  // Anything but an array is an error and not an empty collection, which would be reported as
  // missing evidence. Null ends here as well, since the defaults of the audit replace only
  // undefined.
  if (!Array.isArray(records)) throw new Error('Evidence collections must be arrays');
  return records.map(fieldsOf);
}

/**
 * Used on both sides of the comparison, so capitals and outer spaces don't separate a record from
 * its material.
 */
const materialKey = (name: unknown): string => trimmed(name).toLowerCase();

function reviewMaterial({ material, totalGrams }: ScentMaterialTotal, records: readonly Fields[]) {
  // The rest of the matches is kept to detect duplicates. With two records for one material
  // nothing tells which lot is meant, so that is treated like having none.
  const [record, ...others] = records.filter(
    (candidate) => materialKey(candidate.material) === materialKey(material),
  );
  const statusOf = (
    sourceIdentified: boolean,
    ifraVerified: boolean,
    allergenVerified: boolean,
  ) => ({ material, grams: totalGrams, sourceIdentified, ifraVerified, allergenVerified });
  // Stops with a single message, because the detailed ones below would need one definite record.
  if (record === undefined || others.length > 0) {
    return {
      status: statusOf(false, false, false),
      missing: [`${material}: actual supplier+SKU+lot match is missing or ambiguous`],
    };
  }

  const purchased = isPurchased(record);
  // An unknown material type finds no check, which leaves ifraVerified false. Such a material gets
  // both the request to classify it and the one for limit evidence.
  const hasLimitEvidence = LIMIT_EVIDENCE.get(record.materialType);
  // Documents prove nothing about a material that nobody is known to have bought.
  const ifraVerified = purchased && hasLimitEvidence?.(record) === true;
  const allergenVerified = purchased && hasAllergenDeclaration(record);
  // The gaps add up instead of ending at the first. A record with perfect documents but no proof
  // of purchase yields three messages: the purchase itself, the limits and the allergens, as both
  // verifications depend on it.
  const missing: string[] = [];
  if (!purchased) {
    missing.push(`${material}: no independently evidenced purchased inventory lot/receipt`);
  }
  if (hasLimitEvidence === undefined) {
    missing.push(`${material}: classify supplier material as mixture vs raw essential oil`);
  }
  if (!ifraVerified) {
    missing.push(
      `${material}: missing correct vendor IFRA mixture certificate or raw-material restriction evidence`,
    );
  }
  if (!allergenVerified) {
    missing.push(`${material}: missing verified supplier constituent/allergen declaration`);
  }
  return { status: statusOf(purchased, ifraVerified, allergenVerified), missing };
}

/** The plan is a run, evaluated or not; the sample when it is left out. */
export function auditSoapScentEvidence({
  scentPlan = SCENT_CONCEPT_TRIPLE,
  materialRecords = [],
  manufacturingRecords = [],
  regulatoryRecords = [],
}: Fields = {}) {
  // Throws on a bad plan before any evidence is looked at, so there is never a partial report.
  const plan = readPlan(scentPlan);
  const materials = readCollection(materialRecords);
  // The keys have to match the collection names in RUN_EVIDENCE, which are used to look the
  // records up.
  const runRecords = {
    manufacturing: readCollection(manufacturingRecords),
    regulatory: readCollection(regulatoryRecords),
  };
  // Goes by the plan's totals, so a record for a material that the plan doesn't use has no effect.
  const reviews = plan.totalComponents.map((total) => reviewMaterial(total, materials));
  // Keeps the requirements that no record meets. One and the same record must satisfy all four
  // conditions; a reviewed record without a digest and an unreviewed one with it don't add up to
  // evidence.
  const missingForRun = RUN_EVIDENCE.filter(
    ({ collection, kind, proves }) =>
      !runRecords[collection].some(
        (record) =>
          record.kind === kind &&
          record.humanReviewed === true &&
          isSha256HexInAnyCase(record.recordSha256) &&
          proves(record),
      ),
  );
  // A plan with two materials and no records at all gives six entries: one for each material, then
  // the four for the run.
  const missingEvidence = [
    ...reviews.flatMap(({ missing }) => missing),
    ...missingForRun.map(({ missing }) => missing),
  ];
  // Readiness says only that the list of gaps is empty. The certification and approval fields are
  // constants, so no input can turn them true, and the reviewer's decision stays required even
  // when nothing is missing.
  return {
    schema: IFRA_REVIEW_VERSION,
    company: 'Fernwick',
    companyType: 'Soap & Cosmetics Business',
    batchCount: plan.batchCount,
    oilGramsTotal: plan.oilGramsTotal,
    fragranceGrams: plan.fragranceTotalGrams,
    companyScentCapGrams: plan.fragranceCapGrams,
    materialsReviewed: reviews.length,
    sourceAndIFRADocumentStatus: reviews.map(({ status }) => status),
    missingEvidence,
    documentationReadyForHumanReview: missingEvidence.length === 0,
    IFRAComplianceCertified: false,
    manufacturingApproved: false,
    salesApproved: false,
    reviewerDecisionRequired: true,
  } as const;
}
