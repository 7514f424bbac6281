import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  assessFragranceUse,
  calculateExtractionRequirement,
  calculateSoapFormula,
  planMRP,
  type SoapFormulaInput,
} from '../../../public/packs/soap/soap-formula.js';

const oil = (name: string, grams: unknown, sapGramsPerGram: unknown, costPerKg?: unknown) => ({
  name,
  grams,
  sapGramsPerGram,
  sapSource: 'Supplier sheet 7',
  costPerKg,
});
const OILS = [
  oil('Olive oil', 600, 0.135),
  oil('Coconut oil', 250, 0.183),
  oil('Shea butter', 150, 0.128),
];
const BAR: SoapFormulaInput = {
  oils: OILS,
  superfatPercent: 5,
  lyePurityPercent: 97,
  lyeConcentrationPercent: 33,
};

test('a bar soap formula gives its grams in a record whose text never changes', () => {
  const { reviewWarnings, ...result } = calculateSoapFormula({ ...BAR, fragrancePercent: '2.5' });
  const source = { sapSource: 'Supplier sheet 7' };
  const expected = {
    schema: 'fernwick.soap-math.2026-11-19.v1',
    status: 'research-estimate-only',
    lyeType: 'NaOH',
    inputsVerifiedByOperator: false,
    manufacturingApproved: false,
    oils: [
      { name: 'Olive oil', grams: 600, sapGramsPerGram: 0.135, ...source },
      { name: 'Coconut oil', grams: 250, sapGramsPerGram: 0.183, ...source },
      { name: 'Shea butter', grams: 150, sapGramsPerGram: 0.128, ...source },
    ],
    oilsGrams: 1000,
    batchCount: 1,
    oilGramsPerBatch: 1000,
    expectedOilGramsTotal: 1000,
    oilMassBasis: 'per-batch',
    inputOilGrams: 1000,
    additionsMassBasis: 'per-batch',
    plannedUnitsBasis: 'run-total',
    superfatPercent: 5,
    lyePurityPercent: 97,
    fragranceCapGrams: 25,
    fragranceRateBasis: 'percent-of-total-oil-weight-not-finished-soap',
    alkaliConcentrationBasis: 'commercial-as-supplied',
    lyeConcentrationPercent: 33,
    lyeSolutionConcentrationBasis: 'commercial-as-supplied',
    actualActiveAlkaliConcentrationPercent: 32.01,
    actualCommercialMassConcentrationPercent: 33,
    theoreticalPureLyeGrams: 145.95,
    targetPureLyeGrams: 138.6525,
    alkaliToWeighGrams: 142.9407,
    waterToWeighGrams: 290.213,
    fragranceGrams: 25,
    botanicalGrams: 0,
    otherAdditivesGrams: 0,
    theoreticalPreCureGrams: 1458.1537,
    batchCostCAD: null,
    costPerPlannedUnitCAD: null,
    plannedUnits: null,
    costsComplete: false,
  };
  assert.equal(JSON.stringify(result), JSON.stringify(expected));
  assert.equal(reviewWarnings.length, 7);
  assert.match(reviewWarnings[5] ?? '', /^Company rule: 25 g maximum fragrance across 1 batch/);
});

test('oils, additions and solutions are scaled to the basis they were entered on', () => {
  const cases: readonly (readonly [SoapFormulaInput, Readonly<Record<string, unknown>>])[] = [
    [
      { batchCount: 3, botanicalGrams: 10, otherAdditivesGrams: 5, fragrancePercent: 2.5 },
      {
        oilMassBasis: 'per-batch',
        inputOilGrams: 1000,
        oilsGrams: 3000,
        alkaliToWeighGrams: 428.8222,
        waterToWeighGrams: 870.6389,
        botanicalGrams: 30,
        otherAdditivesGrams: 15,
        theoreticalPreCureGrams: 4419.4611,
      },
    ],
    [
      {
        oils: OILS.map((line) => ({ ...line, grams: Number(line.grams) * 3 })),
        batchCount: '3',
        botanicalGrams: 10,
      },
      { oilMassBasis: 'run-total', alkaliToWeighGrams: 428.8222, botanicalGrams: 10 },
    ],
    [
      { lyeSolutionConcentrationBasis: 'active-alkali' },
      {
        waterToWeighGrams: 277.2184,
        actualActiveAlkaliConcentrationPercent: 33,
        actualCommercialMassConcentrationPercent: 34.0206,
      },
    ],
    [
      {
        lyeSolutionConcentrationBasis: 'active-alkali',
        lyeConcentrationPercent: 60,
        lyePurityPercent: 60,
      },
      { waterToWeighGrams: 0 },
    ],
    [
      { superfatPercent: ' ', lyePurityPercent: 100, lyeConcentrationPercent: '3e1' },
      { targetPureLyeGrams: 145.95, alkaliToWeighGrams: 145.95, waterToWeighGrams: 340.55 },
    ],
    [{ oils: [oil('Olive oil', 1000.0000005, 0.135)] }, { oilsGrams: 1000 }],
    [{ fragranceAbsoluteCapGrams: 20, fragrancePercent: 2 }, { fragranceCapGrams: 20 }],
  ];
  for (const [input, expected] of cases) {
    const result: Readonly<Record<string, unknown>> = {
      ...calculateSoapFormula({ ...BAR, ...input }),
    };
    const seen = Object.fromEntries(Object.keys(expected).map((key) => [key, result[key]]));
    assert.deepEqual(seen, expected);
  }
});

test('a run has a cost only when every price that it needs is known', () => {
  const priced: SoapFormulaInput = {
    ...BAR,
    oils: OILS.map((line, index) => ({ ...line, costPerKg: [10, 8, 20][index] })),
    batchCount: 2,
    fragrancePercent: 2,
    fragranceCostPerKg: 120,
    lyeCostPerKg: 6,
    plannedUnits: 16,
    packagingCostPerUnit: 0.5,
    labourCost: 40,
    overheadCost: 12,
  };
  const costs = (change: SoapFormulaInput) => {
    const result = calculateSoapFormula({ ...priced, ...change });
    return [result.batchCostCAD, result.costPerPlannedUnitCAD, result.costsComplete];
  };
  assert.deepEqual(costs({}), [88.52, 5.53, true]);
  assert.deepEqual(costs({ fragranceCostPerKg: '' }), [null, null, false]);
  assert.deepEqual(costs({ packagingCostPerUnit: null }), [null, null, false]);
  assert.deepEqual(costs({ fragrancePercent: 0, fragranceCostPerKg: 'unknown' })[2], true);
  assert.deepEqual(costs({ plannedUnits: '', packagingCostPerUnit: null }), [80.52, null, true]);
});

test('the first thing wrong with a formula is what is reported', () => {
  const mismatch =
    'Fernwick soap batch mass mismatch: use 1000g oils per batch or exactly 1000g × batchCount for run-total';
  const cap =
    'Fernwick scent cap exceeded: maximum 25 g total across 1 batch(es), 25g per 1000g oils';
  const cases: readonly (readonly [SoapFormulaInput, string])[] = [
    [{ oils: [], lyeType: 'mixed' }, 'Provide 1–40 oil lines with verified SAP values'],
    [
      { lyeType: 'naoh' },
      'Only single-alkali NaOH or KOH estimates are supported; mixed-alkali recipes require the controlled studio',
    ],
    [{ oils: [null] }, 'Oil 1 needs a recognizable name'],
    [
      { oils: [oil('Olive Oil', 500, 0.135), oil(' olive oil', '', 0.135)] },
      'Duplicate oil line: olive oil; check for accidental duplicate weights',
    ],
    [
      { oils: [oil('Olive oil', '0x3E8', 0.135)] },
      'Olive oil grams must be a finite number from 0.001 to 1000000',
    ],
    [
      { lyeType: ' KOH ', oils: [oil('Olive oil', 1000, 1.9)] },
      'Olive oil KOH SAP g/g must be a finite number from 0.001 to 1',
    ],
    [
      { oils: [{ ...OILS[0], sapSource: ' web ' }] },
      'Olive oil SAP requires a documented supplier/manual source',
    ],
    [{ batchCount: 1.5 }, 'Batch count must be 1 (single), 2 (double), or 3 (triple)'],
    [{ batchCount: 4 }, 'Batch count must be a finite number from 1 to 3'],
    [{ oils: [oil('Olive oil', 999.9, 0.135)] }, mismatch],
    [
      { oilMassBasis: 'run-total', batchCount: 2 },
      'Fernwick requires 1000g oils per single batch, 2000g double, or 3000g triple',
    ],
    [{ oilMassBasis: 'constructor' }, 'Oil weight basis must be per-batch or run-total'],
    [{ superfatPercent: null }, 'Superfat percentage must be a finite number from 0 to 30'],
    [
      {
        lyeSolutionConcentrationBasis: 'active-alkali',
        lyeConcentrationPercent: 60,
        lyePurityPercent: 50,
      },
      'Requested active alkali solution concentration exceeds supplied alkali purity; impossible without enrichment',
    ],
    [{ fragrancePercent: '' }, 'Fragrance % of oil weight must be a finite number from 0 to 20'],
    [{ fragrancePercent: 2.51 }, cap],
    [{ fragrancePercent: 2.1, fragranceAbsoluteCapGrams: 20 }, cap],
    [{ additionsMassBasis: 'auto' }, 'Addition weight basis must be per-batch or run-total'],
    [{ plannedUnits: 2.5 }, 'Planned units must be an integer'],
    // A wrong price is reported even when other prices are missing.
    [{ overheadCost: -1 }, 'Batch overhead CAD must be a finite number from 0 to 1000000'],
  ];
  for (const [input, message] of cases) {
    assert.throws(() => calculateSoapFormula({ ...BAR, ...input }), { message });
  }
});

test('fragrance is judged on the finished mass, and extraction losses raise the harvest', () => {
  const use = {
    fragranceGrams: 25,
    measuredFinishedProductGrams: 1300,
    maximumPermittedPercent: 1.9,
    certificateReference: 'Certificate 51-9',
    category: ' Category 9 ',
  };
  assert.deepEqual(assessFragranceUse(use), {
    schema: 'fernwick.fragrance-review.v1',
    category: 'Category 9',
    document: 'Certificate 51-9',
    actualPercent: 1.92308,
    maximumPermittedPercent: 1.9,
    withinEnteredLimit: false,
    approval: false,
    reviewState: 'requires-human-IFRA-and-label-verification',
  });
  assert.equal(assessFragranceUse({ ...use, fragranceGrams: 24.7 }).withinEnteredLimit, true);
  assert.throws(() => assessFragranceUse({ ...use, category: '9' }), /category is required/);

  const extraction = {
    requiredExtractGrams: 90,
    extractionYieldPercent: 2,
    processLossPercent: 10,
  };
  assert.equal(calculateExtractionRequirement(extraction).harvestedInputGrams, 5000);
});

test('stock is proposed first-expired-first-out, and only in amounts that can be weighed', () => {
  const needByDate = '2027-03-01';
  const plan = (requiredGrams: number, stock: readonly (readonly [number, string])[]) => {
    const lots = stock.map(([availableGrams, expiresAt], index) => ({
      materialId: 'lye',
      lotId: `L${index}`,
      availableGrams,
      expiresAt,
    }));
    const requirements = [{ materialId: ' lye ', requiredGrams }];
    const [row] = planMRP({ requirements, lots, needByDate }).requirements;
    return [row?.proposedFEFO.map((lot) => [lot.lotId, lot.proposedGrams]), row?.shortageGrams];
  };
  const later = '2027-06-01';
  assert.deepEqual(
    plan(100, [
      [60, later],
      [60, needByDate],
      [60, '2027-02-28'],
    ]),
    [
      [
        ['L1', 60],
        ['L0', 40],
      ],
      0,
    ],
  );
  assert.deepEqual(plan(100, [[30, later]]), [[['L0', 30]], 70]);
  // 0.3 - 0.1 - 0.2 leaves a trace in binary, and a lot may hold less than a scale shows.
  assert.deepEqual(
    plan(0.3, [
      [0.00001, needByDate],
      [0.1, later],
      [0.2, later],
      [5, later],
    ]),
    [
      [
        ['L1', 0.1],
        ['L2', 0.2],
      ],
      0,
    ],
  );
});

test('stock that cannot be planned with is refused', () => {
  const lot = { materialId: 'lye', lotId: 'L1', availableGrams: 5, expiresAt: '2027-06-01' };
  const need = { materialId: 'lye', requiredGrams: 1 };
  const cases = [
    [{ needByDate: '2027-13-01' }, /^An exact YYYY-MM-DD need-by date is required/],
    [{ requirements: Array.from({ length: 501 }, () => need) }, /must be bounded arrays/],
    [{ requirements: [need, need] }, /^Duplicate material requirement: lye$/],
    [{ lots: [lot, { ...lot, lotId: ' L1 ' }] }, /^Duplicate inventory lot ID for lye$/],
    [{ lots: [{ ...lot, expiresAt: 'June 2027' }] }, /requires lot ID and valid YYYY-MM-DD/],
  ] as const;
  for (const [change, message] of cases) {
    const input = { requirements: [need], lots: [lot], needByDate: '2027-03-01', ...change };
    assert.throws(() => planMRP(input), { message });
  }
});
