// Which formulas of another program Wovent can take over. It has fewer functions than others, doesn't count
// with dates, and reads only a part of a large worksheet. Where a formula would fail here or give another
// number, its last result is imported in its place.

import { isCalculable } from '../formula-texts.js';
import { textOfNumber } from '../spreadsheet-engine/text.js';
import { makeSheetCalculator, ROWS } from '../spreadsheet-engine.js';
import { addressOf, type Position } from './references.js';

interface FormulaCell extends Position {
  readonly type: string;
  /** The formula's last result as the file has it. */
  readonly value: string;
  readonly formula: string;
}

/** Texts, names in quotes and table columns, in which nothing is changed, or what stands between them. */
const PIECE = /("[^"]*"?|'[^']*'?|\[[^\]]*\]?)|[^"'[]+/g;
const WHOLE_COLUMNS = /(?<![\w.:!])([A-Z]{1,2}):([A-Z]{1,2})(?![\w.:(!])/gi;
const RANGE = /(?<![\w.:!])([A-Z]{1,2})(\d{1,7}):([A-Z]{1,2})(\d{1,7})(?![\w.:(!])/gi;
const PERCENTAGE = /(?<![\w.])(\d+(?:\.\d+)?)%/g;

/**
 * A formula in the forms that Wovent's calculator knows, which has neither "$A$1" nor "A:A" nor "13%". Ranges
 * such as "B2:B1000" leave room for more lines than the sheet has.
 */
const inOwnForms = (formula: string): string =>
  formula.replace(PIECE, (piece, literal?: string) =>
    literal !== undefined
      ? piece
      : piece
          .replaceAll('$', '')
          .replace(WHOLE_COLUMNS, (_, first, last) => `${first}1:${last}${ROWS}`)
          .replace(RANGE, (same, first, top, last, bottom) =>
            Number(top) <= ROWS && Number(bottom) > ROWS ? `${first}${top}:${last}${ROWS}` : same,
          )
          .replace(PERCENTAGE, (_, percent) => textOfNumber(Number(percent) / 100)),
  );

/** Results that differ by less than this share, or by less than this when they are small, are the same. */
const ROUNDING = 1e-9;
const isSame = (one: number, other: number): boolean =>
  Math.abs(one - other) <= ROUNDING * Math.max(1, Math.abs(other));

/**
 * Whether a result was certainly calculated. Programs that only write workbooks store 0 or nothing, and an
 * error may come from a cell that is still to be filled.
 */
const isCertain = ({ type, value }: FormulaCell): boolean =>
  type !== 'e' && value !== '' && Number(value) !== 0;

/**
 * What libraries that write reports store for a formula that they haven't calculated. Spreadsheet programs
 * write the result 0 as "0".
 */
const NEVER_CALCULATED = '0.0';
const hasResult = ({ type, value }: FormulaCell): boolean =>
  type === 'str' || (value !== '' && value !== NEVER_CALCULATED);

/** A cell of its own for each formula on trial, beyond all that a sheet can hold. */
const trialAddressOf = ({ column, row }: Position): string =>
  `Z${addressOf({ column, row: 999 - ROWS + row })}`;

/**
 * The formulas that the sheet gets, by address. The other cells get their last results, which are among the
 * `texts` of all cells. Some programs leave it to others to calculate what they write: such a file
 * `hasOldResults`.
 */
export function takeOverFormulas(
  cells: readonly FormulaCell[],
  texts: Readonly<Record<string, string>>,
  hasOldResults: boolean,
): ReadonlyMap<string, string> {
  const formulas = new Map<string, string>();
  const trials = new Map<FormulaCell, string>();
  for (const cell of cells) {
    const formula = `=${inOwnForms(cell.formula)}`;
    if (isCalculable(formula)) {
      formulas.set(addressOf(cell), formula);
      if (isCertain(cell) && !hasOldResults) trials.set(cell, formula);
    } else if (hasOldResults ? !isCertain(cell) : !hasResult(cell)) {
      formulas.set(addressOf(cell), `=${cell.formula}`);
    }
  }
  // Each formula is tried on the last results of the others, so that one that differs doesn't take those with
  // it that use its cell.
  const tried = [...trials].map(([cell, formula]) => [trialAddressOf(cell), formula]);
  const { value } = makeSheetCalculator({ ...texts, ...Object.fromEntries(tried) });
  for (const cell of trials.keys()) {
    const result = value(trialAddressOf(cell));
    const isTheSame = typeof result === 'number' && isSame(result, Number(cell.value));
    if (!isTheSame) formulas.delete(addressOf(cell));
  }
  return formulas;
}
