// Which formulas of another program Wovent can take over. It has fewer functions than others, doesn't count
// with dates, and reads only a part of a large worksheet. Where a formula would fail here or give another
// number, its last result is imported in its place.

import { isCalculable } from '../formula-texts.js';
import { outsideLiterals, textOfNumber, withWholeNumbers } from '../spreadsheet-engine/text.js';
import { type CellValue, makeSheetCalculator, ROWS } from '../spreadsheet-engine.js';
import { addressOf, type Position } from './references.js';

interface FormulaCell extends Position {
  readonly type: string;
  /** The formula's last result as the file has it. */
  readonly value: string;
  readonly formula: string;
}

const WHOLE_COLUMNS = /(?<![\w.:!])([A-Z]{1,2}):([A-Z]{1,2})(?![\w.:(!])/gi;
const RANGE = /(?<![\w.:!])([A-Z]{1,2})(\d{1,7}):([A-Z]{1,2})(\d{1,7})(?![\w.:(!])/gi;

/**
 * A formula in the forms that Wovent's calculator knows, which has neither "$A$1" nor "A:A" nor "13%". Ranges
 * such as "B2:B1000" leave room for more lines than the sheet has.
 */
const inOwnForms = (formula: string): string =>
  outsideLiterals(withWholeNumbers(formula), (piece) =>
    piece
      .replaceAll('$', '')
      .replace(WHOLE_COLUMNS, (_, first, last) => `${first}1:${last}${ROWS}`)
      .replace(RANGE, (same, first, top, last, bottom) =>
        Number(top) <= ROWS && Number(bottom) > ROWS ? `${first}${top}:${last}${ROWS}` : same,
      ),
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

/** Whether Wovent's result can stand for the file's. A text such as "0042" is a code, and not the number 42. */
function agrees({ type, value }: FormulaCell, result: CellValue): boolean {
  if (typeof result !== 'number') return false;
  if (type === 'str') return value === '' || value === textOfNumber(result);
  return Number(value) === 0 || isSame(result, Number(value));
}

/** Stands for a date or a time on trial, so that every formula that uses it fails. */
const NOT_COUNTED = '#VALUE!';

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

interface Surroundings {
  /** What all cells of the worksheet show, by address. */
  readonly texts: Readonly<Record<string, string>>;
  /** The cells that show a date or a time. */
  readonly moments: readonly string[];
  /** Some programs leave it to others to calculate what they write. */
  readonly hasOldResults: boolean;
}

/** The formulas that the sheet gets, by address. The other cells get their last results. */
export function takeOverFormulas(
  cells: readonly FormulaCell[],
  { texts, moments, hasOldResults }: Surroundings,
): ReadonlyMap<string, string> {
  const formulas = new Map<string, string>();
  const trials = new Map<FormulaCell, string>();
  const isKnown = hasOldResults ? isCertain : hasResult;
  for (const cell of cells) {
    const formula = `=${inOwnForms(cell.formula)}`;
    if (isCalculable(formula)) {
      formulas.set(addressOf(cell), formula);
      if (cell.type !== 'e' && isKnown(cell)) trials.set(cell, formula);
    } else if (!isKnown(cell)) {
      formulas.set(addressOf(cell), `=${cell.formula}`);
    }
  }
  // Each formula is tried on the last results of the others, so that one that differs doesn't take those with
  // it that use its cell. The days between two dates may be 0 by now: only a date that fails shows that they
  // would stay so.
  const isMoment = new Set(moments);
  const { value } = makeSheetCalculator({
    ...texts,
    ...Object.fromEntries(moments.map((address) => [address, NOT_COUNTED])),
    ...Object.fromEntries([...trials].map(([cell, formula]) => [trialAddressOf(cell), formula])),
  });
  for (const cell of trials.keys()) {
    const [address, result] = [addressOf(cell), value(trialAddressOf(cell))];
    const isRight = hasOldResults ? typeof result === 'number' : agrees(cell, result);
    if (isMoment.has(address) || !isRight) formulas.delete(address);
  }
  return formulas;
}
