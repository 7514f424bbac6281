import assert from 'node:assert/strict';
import { test } from 'node:test';
import { auditSoapScentEvidence } from '../../../public/packs/soap/scent-evidence.js';
import { evaluateSoapScentRun } from '../../../public/packs/soap/scent-run.js';

const DIGEST = 'Ab'.repeat(32);
const ALLERGENS = {
  allergens: [],
  allergenDeclarationSha256: DIGEST,
  allergenDeclarationVerifiedByHuman: true,
};
const PURCHASE = {
  supplierId: 'SUP-1',
  productId: 'SKU-1',
  purchasedLotId: 'LOT-1',
  purchaseReceiptSha256: DIGEST,
  actualStockVerification: true,
};
const MIXTURE = {
  material: 'Cedar accord',
  ...PURCHASE,
  materialType: 'fragrance-mixture',
  ifraIssuer: 'Supplier',
  ifraDocumentPath: 'certificates/cedar.pdf',
  ifraAmendment: '51st',
  ifraDocumentSha256: DIGEST,
  ifraDocumentVerifiedByHuman: true,
  usesCategory9: true,
  ...ALLERGENS,
};
const ESSENTIAL_OIL = {
  material: ' LAVENDER oil',
  ...PURCHASE,
  materialType: 'essential-oil-raw-material',
  rawMaterialRestrictionSource: 'Supplier statement',
  rawMaterialRestrictionSha256: DIGEST,
  rawMaterialRestrictionVerifiedByHuman: true,
  ...ALLERGENS,
};
/** The complete records of the run, with a change made to each. */
function runRecords(change: object = {}) {
  const record = (kind: string, fields: object) => ({
    kind,
    humanReviewed: true,
    recordSha256: DIGEST,
    ...fields,
    ...change,
  });
  return {
    manufacturingRecords: [
      record('actual-cured-finished-mass', { grams: '1310.5' }),
      record('batch-qualification', { qualifiedReleaseEvidence: true }),
    ],
    regulatoryRecords: [
      record('finished-canadian-label', { labelAllergensReviewed: true }),
      record('cosmetic-notification-plan', { firstSaleDate: '2027-05-01' }),
    ],
  };
}
const supplierSource = 'see the supplier file';
const COMPLETE = {
  scentPlan: {
    scentBatches: [
      {
        id: 'ONE',
        name: 'Cedar and Lavender',
        components: [
          { name: 'Cedar accord', grams: 10, supplierSource },
          { name: 'Lavender oil', grams: 5, supplierSource },
        ],
      },
    ],
  },
  materialRecords: [MIXTURE, ESSENTIAL_OIL],
  ...runRecords(),
};

test('without evidence, every material and every record of the run is missing', () => {
  const audit = auditSoapScentEvidence();
  assert.equal(audit.materialsReviewed, 5);
  assert.equal(audit.missingEvidence.length, 9);
  assert.equal(
    audit.missingEvidence[4],
    'Sweet orange accord: actual supplier+SKU+lot match is missing or ambiguous',
  );
  assert.match(audit.missingEvidence[5] ?? '', /^No measured cured finished-product mass/);
  assert.equal(audit.documentationReadyForHumanReview, false);
});

test('complete evidence is ready for people to review, and approves nothing', () => {
  const audit = auditSoapScentEvidence(COMPLETE);
  assert.deepEqual(audit.missingEvidence, []);
  assert.equal(audit.documentationReadyForHumanReview, true);
  assert.equal(audit.IFRAComplianceCertified, false);
  assert.equal(audit.manufacturingApproved, false);
  assert.equal(audit.salesApproved, false);
  assert.equal(audit.reviewerDecisionRequired, true);
});

test('each gap in a material’s evidence is named', () => {
  const ambiguous = ['Cedar accord: actual supplier+SKU+lot match is missing or ambiguous'];
  const receipt = 'Cedar accord: no independently evidenced purchased inventory lot/receipt';
  const kind = 'Cedar accord: classify supplier material as mixture vs raw essential oil';
  const limits =
    'Cedar accord: missing correct vendor IFRA mixture certificate or raw-material restriction evidence';
  const allergens = 'Cedar accord: missing verified supplier constituent/allergen declaration';
  const cases: readonly (readonly [records: readonly object[], missing: readonly string[]])[] = [
    [[MIXTURE, { ...MIXTURE, material: 'cedar accord ' }], ambiguous],
    [[{ ...MIXTURE, usesCategory9: false }], [limits]],
    [[{ ...MIXTURE, materialType: 'constructor' }], [kind, limits]],
    [[{ ...MIXTURE, allergenDeclarationVerifiedByHuman: 'true' }], [allergens]],
    [[{ ...MIXTURE, purchaseReceiptSha256: DIGEST.slice(1) }], [receipt, limits, allergens]],
  ];
  for (const [records, missing] of cases) {
    const materialRecords = [...records, ESSENTIAL_OIL];
    const audit = auditSoapScentEvidence({ ...COMPLETE, materialRecords });
    assert.deepEqual(audit.missingEvidence, missing);
  }
});

test('a run record counts only when a person reviewed it and it shows what it is for', () => {
  const missing = (change: object) =>
    auditSoapScentEvidence({ ...COMPLETE, ...runRecords(change) }).missingEvidence.length;
  assert.equal(missing({ humanReviewed: 1 }), 4);
  assert.equal(missing({ recordSha256: '' }), 4);
  assert.equal(
    missing({
      grams: 0,
      qualifiedReleaseEvidence: false,
      labelAllergensReviewed: 'yes',
      firstSaleDate: ' ',
    }),
    4,
  );
});

test('a plan whose masses do not agree is refused', () => {
  const plan = evaluateSoapScentRun();
  assert.equal(auditSoapScentEvidence({ scentPlan: plan }).fragranceGrams, 75);
  for (const change of [
    { fragranceCapGrams: 80 },
    { fragranceTotalGrams: 75.1 },
    { batchCount: 2 },
    { totalComponents: null },
  ]) {
    assert.throws(() => auditSoapScentEvidence({ scentPlan: { ...plan, ...change } }), {
      message: 'Invalid single/double/triple batch or scent mass balance',
    });
  }
  assert.throws(() => auditSoapScentEvidence({ materialRecords: {} }), {
    message: 'Evidence collections must be arrays',
  });
});
