// The node runs this module too.

// How formulas and their values are written.

import type { CellValue } from './cells.js';

/** How many decimal digits a JavaScript number always keeps. */
const SIGNIFICANT_DIGITS = 15;

/** Texts, names in quotes, and table columns. */
const LITERAL = /("[^"]*"?|'[^']*'?|\[[^\]]*\]?)/;

/** Changes what stands outside a formula's literals, piece by piece. */
export const outsideLiterals = (formula: string, change: (piece: string) => string): string =>
  formula
    .split(LITERAL)
    .map((piece, index) => (index % 2 === 0 ? change(piece) : piece))
    .join('');

const PLAIN_SIGNS: Readonly<Record<string, string>> = { '−': '-', '×': '*', '÷': '/' };

/** A formula with the signs that every spreadsheet program reads. */
export const withPlainSigns = (formula: string): string =>
  outsideLiterals(formula, (piece) =>
    piece.replace(/[−×÷]/g, (printed) => PLAIN_SIGNS[printed] ?? printed),
  );

/** The "$" of "$A$1". */
const ANCHOR = /\$(?=[A-Z]{1,3}\$?\d)|(?<=[A-Z])\$(?=\d)/gi;

/**
 * A formula without the signs that hold its references in place when it is copied to other cells. The
 * calculator doesn't know them, and for a formula's value they make no difference.
 */
export const withoutAnchors = (formula: string): string =>
  outsideLiterals(formula, (piece) => piece.replace(ANCHOR, ''));

/** ".13" and "13%". */
const SHORT_NUMBER = /(?<![\w.])(?:(\d+(?:\.\d+)?|\.\d+)%|\.\d+)(?![\w.%])/g;

/** A formula with "0.13" in place of ".13" and "13%", which the calculator doesn't know. */
export const withWholeNumbers = (formula: string): string =>
  outsideLiterals(formula, (piece) =>
    piece.replace(SHORT_NUMBER, (found, percent?: string) =>
      percent === undefined ? `0${found}` : textOfNumber(Number(percent) / 100),
    ),
  );

/** A number as people read it. The last digits of a fraction are rounding, but not those of a count. */
export function textOfNumber(number: number): string {
  const isRounded = !Number.isInteger(number) && Math.abs(number) < 10 ** SIGNIFICANT_DIGITS;
  return String(isRounded ? Number(number.toPrecision(SIGNIFICANT_DIGITS)) : number);
}

/** Amounts, prices and rates have no more. */
const USUAL_DECIMALS = 6;
/** Rounding puts the difference of two sums off by less than this, while they are below ten million. */
const ROUNDING = 1e-8;

/**
 * A cell's value as people read it. Where most of a sum was taken away again, its rounding shows in earlier
 * digits: income less spending would be "-927.719999999983", and accounts that agree differ by "3.6e-12".
 */
export function textOfValue(value: CellValue): string {
  if (typeof value === 'string') return value;
  const usual = Number(value.toFixed(USUAL_DECIMALS));
  return textOfNumber(Math.abs(value - usual) < ROUNDING ? usual : value);
}
