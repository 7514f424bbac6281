import assert from 'node:assert/strict';
import { test } from 'node:test';
import { enteredText } from '../../public/documents/formula-texts.js';

test('formulas are stored as the calculator and other programs read them', () => {
  for (const [typed, english, german = english] of [
    ['=$A$1×2', '=A1*2'],
    ['=B2*.13+1.5', '=B2*0.13+1.5'],
    ['=B2*(1+7.5%)', '=B2*(1+0.075)'],
    ['="13%"', '="13%"'],
    ['=B2*1,19', '=B2*1,19', '=B2*1.19'],
    ['=MAX(A1;0,5)*19%', '=MAX(A1;0,5)*0.19', '=MAX(A1, 0.5)*0.19'],
    // Both can be read as they stand.
    ['=SUM(A1,A2)', '=SUM(A1,A2)'],
    ['=SUM(1,5)', '=SUM(1,5)'],
    ['7,5 = 13%', '7,5 = 13%'],
  ] as const) {
    assert.deepEqual(
      ['en-CA', 'de-DE'].map((language) => enteredText(typed, language)),
      [english, german],
    );
  }
});
