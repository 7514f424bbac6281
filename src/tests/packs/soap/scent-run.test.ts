import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  evaluateSoapScentRun,
  evaluateThreeBatchScents,
  SCENT_CONCEPT_TRIPLE,
  type ScentRunInput,
} from '../../../public/packs/soap/scent-run.js';

const batch = (id: string, ...components: (readonly [name: string, grams: unknown])[]) => ({
  id,
  name: `Scent ${id}`,
  components: components.map(([name, grams]) => ({ name, grams, supplierSource: 'unverified' })),
});

test('the sample run uses the whole allowance on three batches of one recipe', () => {
  const result = evaluateSoapScentRun();
  assert.deepEqual(
    result.totalComponents.map(({ material, totalGrams }) => `${material} ${totalGrams}`),
    [
      'Cedar accord 23',
      'Fir accord 8',
      'Herbal accord 13',
      'Lavender accord 19',
      'Sweet orange accord 12',
    ],
  );
  assert.equal(result.fragranceTotalGrams, 75);
  assert.equal(result.remainingFragranceAllowanceGrams, 0);
  assert.equal(result.fragranceOilBasisPercent, 2.5);
  for (const profile of result.scentProfiles) {
    assert.equal(profile.naohAssumedPurityWeighGrams, 142.9407);
    assert.equal(profile.waterAtCommercialMassBasisGrams, 290.213);
    assert.equal(profile.preCureMassIncludingFragranceGrams, 1458.1537);
  }
  const { combinedSoapCalculation: combined } = result;
  assert.deepEqual(
    [combined.oilsGrams, combined.alkaliToWeighGrams, combined.theoreticalPreCureGrams],
    [3000, 428.8222, 4374.4611],
  );
  assert.match(result.caution[0] ?? '', /^75g is .* across 3 1000g-oil/);
  assert.deepEqual(evaluateThreeBatchScents(), result);
  assert.equal(Object.isFrozen(SCENT_CONCEPT_TRIPLE.scentBatches[0]?.components[0]), true);
});

test('the texts of results keep their order, since digests are taken over them', () => {
  const result = evaluateSoapScentRun({ scentBatches: [batch('ONE', ['Rose', 10])] });
  assert.equal(
    Object.keys(result).join(' '),
    'schema companyClassification businessName batchCount oilGramsTotal oilGramsPerBatch ' +
      'fragranceTotalGrams fragranceCapGrams remainingFragranceAllowanceGrams ' +
      'fragranceOilBasisPercent fragranceFinishedProductPercent totalComponents scentProfiles ' +
      'combinedSoapCalculation validation caution',
  );
  assert.equal(
    JSON.stringify(result.scentProfiles),
    '[{"id":"ONE","name":"Scent ONE","components":[{"material":"Rose","grams":10,' +
      '"supplierSource":"unverified","supplierCertificateVerified":false,' +
      '"finalProductINCIRequiresReview":true}],"componentsCount":1,"scentTotalGrams":10,' +
      '"scentPctOfOils":1,"oilGrams":1000,"naohAssumedPurityWeighGrams":142.9407,' +
      '"waterAtCommercialMassBasisGrams":290.213,"preCureMassIncludingFragranceGrams":1443.1537,' +
      '"supplierIFRAVerified":false,"allergenDisclosureReviewed":false,' +
      '"authorizedToManufacture":false}]',
  );
});

test('a material is added up across batches however it is written', () => {
  const result = evaluateSoapScentRun({
    batchCount: '2',
    scentBatches: [
      batch('ONE', ['Rose', '10.5'], ['Mint', 4.25]),
      batch('TWO', ['rose ', 3], ['Clove', 1.125]),
    ],
  });
  assert.deepEqual(result.totalComponents, [
    { material: 'Clove', totalGrams: 1.125 },
    { material: 'Mint', totalGrams: 4.25 },
    { material: 'rose', totalGrams: 13.5 },
  ]);
  assert.equal(result.fragranceTotalGrams, 18.875);
  assert.equal(result.remainingFragranceAllowanceGrams, 31.125);
  assert.equal(result.fragranceOilBasisPercent, 0.94375);
  assert.equal(result.combinedSoapCalculation.alkaliToWeighGrams, 285.8814);
});

test('the first thing wrong with a run is what is reported', () => {
  const one = batch('ONE', ['Rose', 10]);
  const count = 'Fernwick requires exactly 1, 2, or 3 distinct 1000g-oil scent batches';
  const distinct = 'Each scent batch needs a distinct ID and descriptive name';
  const sample = SCENT_CONCEPT_TRIPLE.scentBatches;
  // Each part loses less than half a millionth of a gram to rounding; sixty of them lose too much.
  const dust = ['AA', 'BB', 'CC'].map((id) =>
    batch(id, ...Array.from({ length: 20 }, (_, index) => [`${id} ${index}`, 1.0000004] as const)),
  );
  const cases: readonly (readonly [ScentRunInput, string])[] = [
    [{ batchCount: 2, scentBatches: sample }, count],
    [{ scentBatches: [] }, count],
    [{}, count],
    [
      { oils: [{ ...SCENT_CONCEPT_TRIPLE.oils[0], grams: 900 }], scentBatches: [null] },
      'Fernwick soap batch mass mismatch: use 1000g oils per batch or exactly 1000g × batchCount for run-total',
    ],
    [{ scentBatches: [one, { ...one, id: 'one' }] }, distinct],
    [{ scentBatches: [batch('ONE')] }, 'Scent ONE must have 1–20 component lines'],
    [
      { scentBatches: [batch('ONE', ['Rose', 1], ['ROSE', 1])] },
      'Missing or duplicate scent material within ONE',
    ],
    [{ scentBatches: [batch('ONE', ['Rose', 0])] }, 'Invalid material grams'],
    [{ scentBatches: [batch('ONE', ['Rose', 76])] }, 'Invalid material grams'],
    [
      { scentBatches: [{ ...one, components: [{ name: 'Rose', grams: 1, supplierSource: '?' }] }] },
      'Document scent supplier status, even if unverified',
    ],
    [
      { scentBatches: [batch('ONE', ['Rose', 20], ['Mint', 5.1])] },
      'A single 1000g-oil batch exceeds the Fernwick 25g scent limit: ONE',
    ],
    [{ scentBatches: dust }, 'Fragrance component totals do not reconcile'],
  ];
  for (const [input, message] of cases) {
    assert.throws(() => evaluateSoapScentRun(input), { message });
  }
  for (const input of [
    { scentBatches: sample.slice(1) },
    { scentBatches: sample, batchCount: 2 },
  ]) {
    assert.throws(() => evaluateThreeBatchScents(input), /^Error: Expected exactly three soap/);
  }
});
