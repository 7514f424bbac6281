// Cell addresses in a workbook, which go far beyond the grid's.

import { columnName } from '../spreadsheet-engine/cells.js';
import { outsideLiterals } from '../spreadsheet-engine/text.js';

const LAST_COLUMN = 16_384;
const LAST_ROW = 1_048_576;

/** Both count from 1. */
export interface Position {
  readonly column: number;
  readonly row: number;
}

export const addressOf = ({ column, row }: Position): string => columnName(column - 1) + row;

const ADDRESS = /^([A-Z]{1,3})([1-9]\d{0,6})$/i;
/** A reference to a cell, to columns or to rows. */
const REFERENCE =
  /(?<![\w.$])(?:\$?[A-Z]{1,3}\$?\d{1,7}|\$?[A-Z]{1,3}:\$?[A-Z]{1,3}|\$?\d{1,7}:\$?\d{1,7})(?![\w.(!])/gi;
/** A column or a row, with the "$" that holds it in place. */
const COORDINATE = /(\$?)(?:([A-Z]+)|(\d+))/gi;

function columnNumber(letters: string): number {
  let column = 0;
  for (const letter of letters.toUpperCase()) column = column * 26 + letter.charCodeAt(0) - 64;
  return column;
}

export function positionOf(address: string): Position | null {
  const [, letters, row] = ADDRESS.exec(address) ?? [];
  return letters === undefined ? null : { column: columnNumber(letters), row: Number(row) };
}

/** A formula as a spreadsheet program changes it when it is copied from one cell to another. */
export function moveFormula(formula: string, from: Position, to: Position): string {
  function move(reference: string): string {
    let isOnSheet = true;
    const moved = reference.replace(COORDINATE, (same, fixed, letters?: string, row?: string) => {
      if (fixed) return same;
      const number = letters
        ? columnNumber(letters) + to.column - from.column
        : Number(row) + to.row - from.row;
      isOnSheet &&= number >= 1 && number <= (letters ? LAST_COLUMN : LAST_ROW);
      return letters ? columnName(number - 1) : String(number);
    });
    return isOnSheet ? moved : '#REF!';
  }
  return outsideLiterals(formula, (piece) => piece.replace(REFERENCE, move));
}
