import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sha256Hex } from '../../node-runtime/common/digests.js';
import {
  calculateIndependentSheet,
  verifyIndependentSheetAgainstPrimary,
} from '../../node-runtime/telk-runtime/sheets/independent-sheet-engine.js';
import { calculateVerifiedSheet } from '../../node-runtime/telk-runtime/sheets/verified-sheet-math.js';

const IDENTITY = {
  schema: 'wovent.vesk.verified-work-context.v1',
  organizationId: '0b9c1f0e-5d0a-4c7e-9a51-3f1c2f6f0a01',
  sourceType: 'sheet',
  sourceId: '0b9c1f0e-5d0a-4c7e-9a51-3f1c2f6f0a02',
  writerUserId: '0b9c1f0e-5d0a-4c7e-9a51-3f1c2f6f0a03',
};

const contextWith = (excerpt: string) => ({
  ...IDENTITY,
  excerpt,
  sourceSha256: sha256Hex(excerpt),
});

const contextOf = (cells: readonly unknown[], identity: object = IDENTITY) =>
  contextWith(
    JSON.stringify({
      ...identity,
      verifiedReceivedAt: '2026-03-01T12:00:00.000Z',
      fields: { title: 'Camp budget', cells },
    }),
  );

const sheet = (texts: Readonly<Record<string, string>>) =>
  contextOf(Object.entries(texts).map(([address, value]) => ({ address, value })));

const SAMPLE = { A1: '4', A2: ' -1.5 ', A3: '+10', B1: 'tents', B2: '123456789012', AA9: '.5' };

/** What a formula comes to beside the sample: its value or the class of its failure. */
function outcome(formula: string): number | string | undefined {
  const proof = calculateIndependentSheet({ sourceContext: sheet({ ...SAMPLE, J9: formula }) });
  return proof.computed[0]?.value ?? proof.issues[0]?.reasonClass;
}

/** Lets the primary calculator work on a sheet, and this one check it. */
function check(texts: Readonly<Record<string, string>>) {
  const sourceContext = sheet(texts);
  const primary = calculateVerifiedSheet({ sourceContext });
  return verifyIndependentSheetAgainstPrimary({ sourceContext, primary });
}

const inputs = (count: number): string => `=SUM(${Array(count).fill('A1').join(',')})`;

test('every formula has its value or its class of failure, and the primary calculator agrees', () => {
  const cases: Record<string, number | string> = {
    '= 1 + 2 * 3 ': 7,
    '=-2*3': -6,
    '=2--3': 5,
    '=12/A1/3': 1,
    '=(A1-A2)*2-AA9': 10.5,
    '=SUM(A1:A3)': 12.5,
    '=AVERAGE(A1:A3,MAX(A1,A3)*2,-A1)': 28.5 / 5,
    '=MIN(A2,+A1,3-5)': -2,
    '=AVERAGE(99999999999*9,99999999999*9)': 899999999991,
    [inputs(64)]: 256,
    '=A1/0': 'division-by-zero',
    '=1/-0': 'division-by-zero',
    '=J9+1': 'cyclic-reference',
    '=SUM(A3:A4)': 'missing-reference',
    '=B1': 'non-numeric-reference',
    '=B2': 'non-numeric-reference',
    '=99999999999*99': 'bounds',
    '=SUM(99999999999*9,99999999999*9)': 'bounds',
    '=SUM(A1:ABC2)': 'bounds',
    '=SUM(A3:A1)': 'bounds',
    '=SUM(A1:A65)': 'bounds',
    [inputs(65)]: 'bounds',
    [`=${'1+'.repeat(90)}1`]: 'bounds',
    '=sum(A1)': 'unsupported-expression',
    '=COUNT(A1)': 'unsupported-expression',
    '=123456789012': 'unsupported-expression',
    '=2(3)': 'unsupported-expression',
    '=A1:A3': 'unsupported-expression',
    '=SUM(A1:A3+1)': 'unsupported-expression',
    // The sign leaves the range without an end, and the range must not take another value instead.
    '=SUM(A1,A2:-A1)': 'unsupported-expression',
    '=SUM(A1:A2:A3)': 'unsupported-expression',
    '=': 'invalid-expression',
    '=A1 A2': 'invalid-expression',
    '=SUM()': 'invalid-expression',
    '=SUM(,A1)': 'invalid-expression',
    '=(1,2)': 'invalid-expression',
    '=()': 'invalid-expression',
    '=(1': 'invalid-expression',
    '=*1': 'invalid-expression',
    '=1+': 'invalid-expression',
    // A wrong formula fails before any of its references is looked up.
    '=Z9+)': 'invalid-expression',
  };
  for (const [formula, expected] of Object.entries(cases)) {
    assert.equal(outcome(formula), expected, formula);
    assert.ok(check({ ...SAMPLE, J9: formula }).independentCalculationPassed, formula);
  }
});

test('cells depend on each other, through failures and as deep as a sample goes', () => {
  const texts = { A1: '=B1', B1: '=A1', C1: '=B1', D1: '=D2*2', D2: '=D3+1', D3: '1', E1: '=E2' };
  assert.deepEqual(check(texts), {
    independentCalculationPassed: true,
    proofSha256: calculateIndependentSheet({ sourceContext: sheet(texts) }).proofSha256,
    engine: 'independent-shunting-yard-ast-v1',
    computedFormulaCount: 2,
    issuesCount: 4,
  });
  const deep = Object.fromEntries(
    Array.from({ length: 24 }, (_, row) => [
      `A${row + 1}`,
      row === 23 ? '5' : `=${'-'.repeat(178)}A${row + 2}`,
    ]),
  );
  assert.equal(calculateIndependentSheet({ sourceContext: sheet(deep) }).computed[0]?.value, 5);
});

test('where the methods differ in what they accept, nothing is confirmed', () => {
  for (const formula of ['=SUM(A1,)', '=SUM((A1:A3))']) {
    assert.throws(() => check({ ...SAMPLE, J9: formula }), {
      message: 'INDEPENDENT_SHEET: independent formula success and error partitions disagree',
    });
  }
});

test('results of the primary calculator that are off are refused', () => {
  const sourceContext = sheet({ A1: '3', A2: '=A1*100', A3: '=A1/0' });
  const primary = calculateVerifiedSheet({ sourceContext });
  const verify = (changes: object) => () =>
    verifyIndependentSheetAgainstPrimary({ sourceContext, primary: { ...primary, ...changes } });
  const [value] = primary.calculatedFormulas;
  const [issue] = primary.unsupportedOrInvalid;

  assert.ok(verify({ calculatedFormulas: [{ ...value, computedValue: 300 + 3e-9 }] })());
  const refused: [object, string][] = [
    [{ sourceSha256: sha256Hex('') }, 'primary audit metadata disagrees'],
    [{ evaluatedCellCount: 2 }, 'primary audit metadata disagrees'],
    [{ formulaCount: 3 }, 'primary audit metadata disagrees'],
    [{ unsupportedOrInvalid: [] }, 'success and error partitions disagree'],
    [{ calculatedFormulas: [{ ...value, computedValue: 300 + 3e-7 }] }, 'disagreement at A2'],
    [{ calculatedFormulas: [{ ...value, computedValue: '300' }] }, 'disagreement at A2'],
    [{ calculatedFormulas: [{ ...value, formulaSha256: '' }] }, 'disagreement at A2'],
    [{ calculatedFormulas: [{ ...value, address: 'A3' }] }, 'disagreement at A2'],
    [{ unsupportedOrInvalid: [{ ...issue, reason: null }] }, 'classification disagreement at A3'],
    [{ unsupportedOrInvalid: [{ ...issue, reason: 'cyclic' }] }, 'semantics disagree at A3'],
  ];
  for (const [changes, message] of refused) {
    assert.throws(verify(changes), new RegExp(`^Error: INDEPENDENT_SHEET: .*${message}`));
  }
  assert.throws(
    () => verifyIndependentSheetAgainstPrimary({ sourceContext, primary: null }),
    /primary audit metadata disagrees/,
  );
});

test('a proof is the same everywhere and cannot be changed', () => {
  const proof = calculateIndependentSheet({
    sourceContext: sheet({ A1: '4', A2: ' =A1/8 ', A3: '=A1/0' }),
  });
  // Other nodes compare this digest, which depends on the order of all fields.
  assert.equal(
    proof.proofSha256,
    '7e144cd32febd3e7195076238b7a6cdf212e65ee438ec17349ea1be60c12c275',
  );
  assert.throws(() => Object.assign(proof.computed[0] ?? {}, { value: 1 }), TypeError);
});

test('a sample that is not the verified one, or not well-formed, is refused whole', () => {
  const cell = { address: 'A1', value: '1' };
  const refused: [unknown, string][] = [
    [null, 'verified current source context required'],
    [{ ...contextOf([cell]), sourceType: 'note' }, 'verified current source context required'],
    [{ ...contextOf([cell]), excerpt: '{}' }, 'verified current source context required'],
    [contextWith('{'), 'invalid source snapshot JSON'],
    [contextWith('null'), 'authenticated source identity or cells invalid'],
    [
      contextOf([cell], { ...IDENTITY, writerUserId: IDENTITY.sourceId }),
      'authenticated source identity or cells invalid',
    ],
    [
      contextOf(Array.from({ length: 25 }, () => cell)),
      'authenticated source identity or cells invalid',
    ],
    ...[
      null,
      cell,
      { address: 'A10000', value: '1' },
      { address: 'B1', value: 1 },
      { address: 'B1', value: '1\t' },
      { address: 'B1', value: '1'.repeat(251) },
    ].map((second): [unknown, string] => [
      contextOf([cell, second]),
      'invalid, duplicate or untrusted cell',
    ]),
    [contextOf([{ address: 'AAA1', value: '1' }]), 'out-of-bounds reference'],
  ];
  for (const [sourceContext, message] of refused) {
    assert.throws(() => calculateIndependentSheet({ sourceContext }), {
      message: `INDEPENDENT_SHEET: ${message}`,
    });
  }
});
