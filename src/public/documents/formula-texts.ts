// Texts that begin with "=", as people type them and other programs write them. Not each is a formula.

import { hasDecimalComma } from '../common/number-signs.js';
import { withoutAnchors, withPlainSigns, withWholeNumbers } from './spreadsheet-engine/text.js';
import { makeCalculator } from './spreadsheet-engine.js';

/** Far from every cell that a formula may name. */
const OWN_CELL = 'ZZ999';

/** Whether a formula can be calculated, whatever stands in the cells that it names. */
export const isCalculable = (formula: string): boolean =>
  makeCalculator({ [OWN_CELL]: formula }).value(OWN_CELL) !== '#ERROR!';

/**
 * "=A1*1,19" and "=MAX(A1;0,5)", as people write them where the comma is the decimal sign. The blank keeps
 * "=MAX(A1-40;0)" from being read as "40,0" when it is changed later.
 */
export const withDecimalPoints = (formula: string): string =>
  formula.replaceAll(/(?<=\d),(?=\d)/g, '.').replaceAll(/;\s*/g, ', ');

/**
 * The text that a sheet stores for an entered one. In a formula, printed signs such as "×" become plain ones,
 * because audits and other programs don't know them. "$A$1" becomes "A1", and "13%" becomes "0.13". Without a
 * language, it is the browser's.
 */
export function enteredText(text: string, language?: string): string {
  if (!text.startsWith('=')) return text;
  const formula = withoutAnchors(withPlainSigns(text));
  const versions = [formula, ...(hasDecimalComma(language) ? [withDecimalPoints(formula)] : [])];
  const plain = versions.map(withWholeNumbers);
  return plain.find(isCalculable) ?? plain[0] ?? formula;
}

/** Matches what is meant as a formula all the same: it begins with a cell or a function. */
const MEANT_AS_FORMULA = /^=[\s\d.,*/+(-]*(?:\$?[A-Z]{1,3}\$?[1-9]|[A-Z][A-Z\d.]*\()/i;

/**
 * A pasted or imported text as the sheet keeps it. Headings such as "=== Income ===" and remarks such as
 * "=> see below" get a blank in front, without which they would be formulas that fail. So does a formula that
 * its file has as a text, for readers to see.
 */
export function keptAsText(text: string, isTextInFile = false): string {
  if (!text.startsWith('=')) return text;
  // Formulas that no program can read leave Wovent as texts, and come back as what they were.
  const isFormula = isCalculable(text) ? !isTextInFile : MEANT_AS_FORMULA.test(text);
  return isFormula ? text : ` ${text}`;
}
