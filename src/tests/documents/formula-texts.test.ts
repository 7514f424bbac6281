import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  enteredText,
  withoutOutsideFormulas,
} from '../../public/documents/sheets/formula-texts.js';

test('formulas are stored as the calculator and other programs read them', () => {
  for (const [typed, stored] of [
    ['=$A$1×2', '=A1*2'],
    ['=B2*.13+1.5', '=B2*0.13+1.5'],
    ['=B2*(1+7.5%)', '=B2*(1+0.075)'],
    ['="13%"', '="13%"'],
    ['7.5 = 13%', '7.5 = 13%'],
  ] as const) {
    assert.equal(enteredText(typed), stored);
  }
});

test('an endless number or word, as a hostile editor may put into each cell, takes no time', () => {
  const endless = `=${'1'.repeat(100_000)}x`;
  const start = performance.now();
  assert.equal(enteredText(endless), endless);
  const word = `-${'a'.repeat(100_000)}`;
  assert.equal(withoutOutsideFormulas(word), word);
  assert.ok(performance.now() - start < 1000);
});
