// The node runs this module too.

// What the Spreadsheets page computes with: the grid, CSV text and the calculator of formulas.

import { readAmount } from '../../common/amounts.js';
import { type CellValue, makeSheet, placeOf } from './spreadsheet-engine/cells.js';
import { evaluate } from './spreadsheet-engine/formula.js';

export { type CellValue, columnName } from './spreadsheet-engine/cells.js';
export { parseCsv, toCsv } from './spreadsheet-engine/csv.js';
export { textOfValue } from './spreadsheet-engine/text.js';

/** The grid that members see: columns A to Z, rows 1 to 100. */
export const COLS = 26;
export const ROWS = 100;

/**
 * Makes a calculator over a sheet's texts by address in capitals. It evaluates each cell once and
 * doesn't notice later changes, so make a new one for every use.
 */
export function makeCalculator(texts: Readonly<Record<string, string>>) {
  const sheet = makeSheet(texts);

  return {
    /** What the cell at an address shows. */
    value(address: string): CellValue {
      const place = placeOf(address.toUpperCase());
      if (place === undefined) return '#REF!';
      const cell = sheet.cellAt(place);
      if (cell?.formula !== undefined) evaluate(cell, sheet);
      return cell?.value ?? '';
    },
  };
}

const ERROR_MARK = /^#(?:[\p{Lu}¡¿][\p{Lu}\d/]*[!?]|\p{Lu}\/\p{Lu}|NV)$/u;

/** Whether a text is what a failed formula shows, here or in a program of any language from which it was imported. */
export const isErrorMark = (text: string): boolean => ERROR_MARK.test(text);

/**
 * Makes the calculator of a sheet as people fill it in: amounts such as "1,200.00" count with their value
 * too, and words such as "# sold" are no errors. Their cells go on showing what was typed.
 */
export function makeSheetCalculator(texts: Readonly<Record<string, string>>) {
  /** The texts that the calculator gets in place of what was typed. */
  const meant = new Map<string, string>();
  for (const [address, text] of Object.entries(texts)) {
    const amount = readAmount(text);
    if (amount !== null) meant.set(address, amount.digits);
    else if (text.startsWith('#') && !isErrorMark(text)) meant.set(address, '');
  }
  if (meant.size === 0) return makeCalculator(texts);
  const { value } = makeCalculator({ ...texts, ...Object.fromEntries(meant) });
  return {
    value(address: string): CellValue {
      const name = address.toUpperCase();
      return meant.has(name) ? (texts[name] ?? '') : value(name);
    },
  };
}
