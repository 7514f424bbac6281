// The node runs this module too.

// How formulas and their values are written.

import type { CellValue } from './cells.js';

/** How many decimal digits a JavaScript number always keeps. */
const SIGNIFICANT_DIGITS = 15;

/**
 * Matches a printed sign. Texts and names in quotes are matched first, so that signs in them aren't
 * replaced.
 */
const PRINTED_SIGN = /"[^"]*"?|'[^']*'?|[−×÷]/g;
const PLAIN_SIGNS: Readonly<Record<string, string>> = { '−': '-', '×': '*', '÷': '/' };

/** A formula with the signs that every spreadsheet program reads. */
export const withPlainSigns = (formula: string): string =>
  formula.replace(PRINTED_SIGN, (found) => PLAIN_SIGNS[found] ?? found);

/**
 * A cell's value as people read it. The last digits of a fraction are the computer's rounding, but
 * those of a whole number may be somebody's count.
 */
export function textOfValue(value: CellValue): string {
  const isRounded =
    typeof value === 'number' &&
    !Number.isInteger(value) &&
    Math.abs(value) < 10 ** SIGNIFICANT_DIGITS;
  return String(isRounded ? Number(value.toPrecision(SIGNIFICANT_DIGITS)) : value);
}
