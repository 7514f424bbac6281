import assert from 'node:assert/strict';
import { test } from 'node:test';
import { hasProvenError } from '../../public/documents/sheets/formula-errors.js';

test('only an error that the known cells prove counts', () => {
  const known = { A1: 'Price', A2: '5', A3: '0', A4: ' ', A5: '$1,200.00', ZZZ9: '=' };
  for (const [formula, isProven] of [
    ['=A2/0', true],
    ['=A2/A3', true],
    ['=A2/A1', true],
    ['=ROUND(B7,0)', true],
    ['=C1+B7', true],
    ['=B7/(B7-B7)', true],
    ['=A2*2', false],
    ['=A2/A5', false],
    // The formulas divide by a cell that is blank or not known, so their error is not proven.
    ['=A2/A4', false],
    ['=A2 / B 7', false],
    ['=A2/(B7-B8)', false],
    ['=A2/SUM(B7:B99)', false],
    ['=A2/(1-COUNT(B7))', false],
  ] as const) {
    const cells = Object.entries({ ...known, C1: formula });
    assert.equal(
      hasProvenError(cells.map(([address, value]) => ({ address, value }))),
      isProven,
      formula,
    );
  }
});
