import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sha256Hex } from '../../node-runtime/common/digests.js';
import { calculateVerifiedSheet } from '../../node-runtime/telk-runtime/sheets/verified-sheet-math.js';

const SHEET = {
  schema: 'wovent.vesk.verified-work-context.v1',
  organizationId: '5c1f6a52-8c0e-4a57-9d1c-0f3b8f6f2a10',
  sourceType: 'sheet',
  sourceId: 'C7A0D7E4-55B1-4E0B-8E0E-3B0C5A1D2F60',
  writerUserId: '0a5b1f0e-3c7d-4a8e-9b52-6d1f2e3c4b5a',
};

type Cells = readonly (readonly [address: string, value: string])[];

function contextOf(cells: Cells, snapshot: object = {}) {
  const listed = cells.map(([address, value]) => ({ address, value }));
  const excerpt = JSON.stringify({ ...SHEET, fields: { cells: listed }, ...snapshot });
  return { ...SHEET, sourceSha256: sha256Hex(excerpt), excerpt };
}

const calculate = (cells: Cells) => calculateVerifiedSheet({ sourceContext: contextOf(cells) });

/** What each formula cell came to: its value, or the reason without its prefix. */
function outcomes(cells: Cells): Record<string, number | string> {
  const { calculatedFormulas, unsupportedOrInvalid } = calculate(cells);
  return Object.fromEntries([
    ...calculatedFormulas.map(({ address, computedValue }) => [address, computedValue]),
    ...unsupportedOrInvalid.map(({ address, reason }) => [
      address,
      reason.replace(/^TELK_SHEET_AUDIT: /, ''),
    ]),
  ]);
}

test('each formula gives its value, or the first failure met while reading it', () => {
  const sample: Cells = [
    ['A1', '10'],
    ['A2', ' -2.5 '],
    ['A3', '4'],
    ['B1', '6'],
    ['B2', 'about 5'],
    ['C1', '123456789012'],
  ];
  const cases: readonly (readonly [formula: string, expected: number | string])[] = [
    ['=1 + 2*3 - 8/4/2', 6],
    ['=-2*3--3', -3],
    ['=2*(A1+A2)', 15],
    ['=SUM(A1:A3,B1*2,)', 23.5],
    ['=AVERAGE(A1:A3)+MIN(A1:A3)+MAX(A1:A3)', 11.333333333333334],
    ['=SUM(A1:B1)', 16],
    [`=SUM(${Array.from({ length: 64 }, () => 'A3').join()})`, 256],
    [`=SUM(${Array.from({ length: 65 }, () => 'A3').join()})`, 'formula exceeds 64 inputs'],
    [`=SUM(${Array.from({ length: 33 }, () => 'A1:A2').join()})`, 'formula exceeds 64 inputs'],
    [`=${'1+ '.repeat(59)}1+1`, 61],
    [`=${'1+ '.repeat(60)}1`, 'formula too complex for bounded inspection'],
    ['=', 'incomplete expression'],
    ['=SUM(A1', 'expected ) in formula'],
    ['=SUM A1', 'expected ( in formula'],
    ['=SUM(,A1)', 'unsupported formula token ,'],
    ['=SUM(A1,,A2)', 'unsupported formula token ,'],
    ['=SUM()', 'formula function requires cells'],
    ['=sum(A1)', 'unsupported spreadsheet expression syntax'],
    ['=POWER(A1)', 'unsupported formula function POWER'],
    ['=123456789012', 'unsupported formula token 123456789012'],
    ['=A1:A2', 'formula has unexpected trailing tokens'],
    ['=SUM((A1:A2))', 'expected ) in formula'],
    ['=SUM(A1:5)', 'unsupported cell address: 5'],
    ['=SUM(A1:', 'unsupported cell address: '],
    ['=SUM(A1:AAA1)', 'cell range exceeds bounded sheet'],
    ['=SUM(A3:A1)', 'unsupported or reversed formula range'],
    ['=SUM(A1:B33)', 'unsupported or reversed formula range'],
    ['=1/(A1-10)', 'division by zero'],
    ['=Z9+)', 'missing reference Z9'],
    ['=B2', 'non-numeric referenced cell B2'],
    ['=C1', 'non-numeric referenced cell C1'],
    ['=99999999999*99', 'non-finite or out-of-range spreadsheet result'],
  ];
  for (const [formula, expected] of cases) {
    assert.equal(outcomes([...sample, ['D1', formula]]).D1, expected, formula);
  }
});

test('formulas build on each other, and a failure names the cell where it began', () => {
  assert.deepEqual(
    outcomes([
      ['A1', '=B1'],
      ['B1', '=A1'],
      ['C1', '=B1'],
      ['D1', '=E1+1'],
      ['E1', '=Z9'],
      ['F1', '=60000000000*10'],
      ['F2', '=F1'],
      ['F3', '=AVERAGE(F1,F2)'],
      ['F4', '=SUM(F1:F2)'],
    ]),
    {
      A1: 'cyclic cell formula reference A1',
      B1: 'cyclic cell formula reference B1',
      C1: 'cyclic cell formula reference B1',
      D1: 'missing reference Z9',
      E1: 'missing reference Z9',
      F1: 6e11,
      F2: 6e11,
      F3: 6e11,
      F4: 'non-finite or out-of-range spreadsheet result',
    },
  );
  // The longest chain of the deepest formulas fails like any other.
  const chain = outcomes(
    Array.from({ length: 24 }, (_, row) => [`A${row + 1}`, `=${'('.repeat(179)}A${row + 2}`]),
  );
  assert.equal(chain.A1, 'missing reference A25');
  // Ranges are read across the step from Z to AA.
  assert.equal(
    outcomes([
      ['Y1', '=SUM(Z1:AB1)'],
      ['Z1', '1'],
      ['AA1', '2'],
      ['AB1', '4'],
    ]).Y1,
    7,
  );
});

test('a report has the bytes that others store and compute again', () => {
  const cells: Cells = [
    ['A1', '0.5'],
    ['A2', ' =A1/1000000 '],
    ['A3', '=-0'],
    ['A4', '=X1'],
  ];
  const report = calculate(cells);
  const { reportSha256, ...hashed } = report;
  const text =
    '{"schema":"krt.telk.verified-sheet-math.v1",' +
    '"organizationId":"5c1f6a52-8c0e-4a57-9d1c-0f3b8f6f2a10",' +
    '"sourceId":"C7A0D7E4-55B1-4E0B-8E0E-3B0C5A1D2F60",' +
    `"sourceSha256":"${contextOf(cells).sourceSha256}",` +
    '"writerUserId":"0a5b1f0e-3c7d-4a8e-9b52-6d1f2e3c4b5a",' +
    '"evaluatedCellCount":4,"formulaCount":3,"calculatedFormulas":[' +
    `{"address":"A2","formulaSha256":"${sha256Hex('=A1/1000000')}","computedValue":5e-7,"state":"computed-bounded"},` +
    `{"address":"A3","formulaSha256":"${sha256Hex('=-0')}","computedValue":0,"state":"computed-bounded"}],` +
    `"unsupportedOrInvalid":[{"address":"A4","formulaSha256":"${sha256Hex('=X1')}","reason":"TELK_SHEET_AUDIT: missing reference X1","state":"requires-human-review"}],` +
    '"supportedSyntax":"bounded arithmetic, cell references, SUM, AVERAGE, MIN, MAX",' +
    '"sampleOnly":true,"fullSheetIndependentlyVerified":false,"approvedCellsWritten":0,' +
    '"ownerApprovalRequired":true,"independentProfessionalQualification":false,' +
    '"financialOrTaxCorrectnessCertified":false,"externalActionsExecuted":false}';
  assert.equal(JSON.stringify(hashed), text);
  assert.equal(reportSha256, sha256Hex(text));
  assert.ok(Object.isFrozen(report) && Object.isFrozen(report.calculatedFormulas[0]));
});

test('a sample that is not the verified one, or not well formed, is refused as a whole', () => {
  const valid = contextOf([['A1', '1']]);
  const notJson = { ...SHEET, excerpt: '{', sourceSha256: sha256Hex('{') };
  const context = 'authenticated current organization spreadsheet context required';
  const identity = 'source snapshot identity or bounded cell list invalid';
  const malformed = 'malformed, duplicate or unverified spreadsheet cell';
  const tooMany = Array.from({ length: 25 }, (_, row) => [`A${row + 1}`, '1'] as const);
  const cases: readonly (readonly [sourceContext: unknown, status: number, message: string])[] = [
    [null, 403, context],
    [{ ...valid, sourceType: 'note' }, 403, context],
    [{ ...valid, excerpt: `${valid.excerpt} ` }, 403, context],
    [notJson, 422, 'source snapshot not valid JSON'],
    [contextOf([], { writerUserId: SHEET.organizationId }), 403, identity],
    [contextOf([], { fields: {} }), 403, identity],
    [contextOf(tooMany), 403, identity],
    [contextOf([], { fields: { cells: [null] } }), 422, malformed],
    [contextOf([['A10000', '1']]), 422, malformed],
    [contextOf([['A1', 'x'.repeat(251)]]), 422, malformed],
    [contextOf([['A1', '1\n']]), 422, malformed],
    [
      contextOf([
        ['A1', '1'],
        ['A1', '2'],
      ]),
      422,
      malformed,
    ],
    [contextOf([['AAA1', '1']]), 422, 'cell range exceeds bounded sheet'],
  ];
  for (const [sourceContext, status, message] of cases) {
    assert.throws(() => calculateVerifiedSheet({ sourceContext }), {
      status,
      message: `TELK_SHEET_AUDIT: ${message}`,
    });
  }
});
