// The node runs this module too.

// A sheet's cells, as its log has them.

import { groupBy } from '../../../common/groups.js';
import { textOf } from '../../../common/text.js';
import { itemsByType, type MaterializedRecord, type OperationLog } from '../../../log/core.js';
import { outsideLiterals, withoutAnchors } from '../spreadsheet-engine/text.js';
import { ROWS } from '../spreadsheet-engine.js';

export interface Cell {
  readonly id: string;
  /** The name of the added row to which it belongs; empty for a fixed cell. */
  readonly row: string;
  /** Where it was last written. */
  readonly address: string;
  readonly column: string;
  readonly line: number;
  readonly text: string;
  readonly isBlank: boolean;
  /** The text, if it is a formula whose references count for the layout, or "". */
  readonly formula: string;
}

/**
 * "cash:B/AD3f9c0b7e21aa" is the cell in column B of an added row, whose table went from A to D when it was begun. A fixed cell is
 * "cash:B7".
 */
const ADDED = /:[A-Z]\/([A-Z]{2}\w+)$/;

/** The name of the added row to which a cell with this id belongs, or "". */
export const rowNamedIn = (cellId: string): string => ADDED.exec(cellId)?.[1] ?? '';

export const cellId = (sheet: string, row: string, address: string): string =>
  row === '' ? `${sheet}:${address}` : `${sheet}:${address.charAt(0)}/${row}`;

export const lineIn = (address: string): number => Number(address.slice(1));

interface Records {
  readonly length: number;
  readonly bySheet: ReadonlyMap<unknown, readonly MaterializedRecord[]>;
}

const recordsOfLogs = new WeakMap<OperationLog, Records>();

/**
 * The records of a sheet's cells, the last changed first. The node asks for hundreds of sheets in a row, and a look through all cells
 * for each of them would hold up everybody.
 */
export function recordsIn(ops: OperationLog, sheet: string): readonly MaterializedRecord[] {
  let known = recordsOfLogs.get(ops);
  // A log may grow in place.
  if (known?.length !== ops.length) {
    const bySheet = groupBy(itemsByType(ops, 'cell'), ({ values }) => values.sheetId);
    known = { length: ops.length, bySheet };
    recordsOfLogs.set(ops, known);
  }
  return known.bySheet.get(sheet) ?? [];
}

export const ADDRESS = /^[A-Z][1-9]\d{0,2}$/;
/** Where the added rows are written for which a full sheet has no line. */
export const NO_LINE = ROWS + 1;

/** Nobody writes a longer one. But an editor could fill a sheet with some that name thousands of cells, and each change reads them. */
const LONGEST_FORMULA = 1000;
/** The same for all formulas of a sheet together. A full grid of usual ones has a fifth of it. */
const MOST_READ = 200_000;
const isFormula = (text: string): boolean => text.startsWith('=') && text.length <= LONGEST_FORMULA;

/**
 * A sheet's cells, as far as they have a place in its grid. A hostile member could write any number of others, whose formulas would
 * keep everybody's page busy for minutes, and nobody would see them. Of several records for one place, the one that was changed last
 * counts, or whatever is typed there would vanish.
 */
export function cellsIn(ops: OperationLog, sheet: string): readonly Cell[] {
  let read = 0;
  const known = new Set<string>();
  return recordsIn(ops, sheet).flatMap(({ id, values }) => {
    const address = textOf(values.address);
    const [column, line] = [address.charAt(0), lineIn(address)];
    const row = rowNamedIn(id);
    const place = row === '' ? address : `${column}/${row}`;
    const isOutside = !ADDRESS.test(address) || line > (row === '' ? ROWS : NO_LINE);
    if (isOutside || known.has(place)) return [];
    known.add(place);
    const text = textOf(values.value);
    if (isFormula(text)) read += text.length;
    const formula = isFormula(text) && read <= MOST_READ ? text : '';
    return [{ id, row, address, column, line, text, isBlank: text.trim() === '', formula }];
  });
}

/** Some columns as the bits of a number, since an editor could have room looked for thousands of times. */
export type Columns = number;

const bitOf = (column: string): Columns => 1 << (column.charCodeAt(0) - 'A'.charCodeAt(0));

/** All columns from one to another, or that one alone. */
export const columnsFrom = (first = '', last = first): Columns =>
  first === '' || last < first ? 0 : 2 * bitOf(last) - bitOf(first);

interface Range {
  readonly first: number;
  readonly last: number;
  readonly columns: Columns;
}

const RANGE = /([A-Z])\$?(\d+):\$?([A-Z])\$?(\d+)/g;

/** The ranges that a total counts. What ends in the formula's own line gives a balance. */
export function countedBy({ formula, line }: Cell): readonly Range[] {
  if (formula === '') return [];
  const ranges = [...formula.toUpperCase().matchAll(RANGE)].map(
    ([, from, first, to, last]): Range => ({
      first: Number(first),
      last: Number(last),
      columns: columnsFrom(from, to),
    }),
  );
  return ranges.filter(({ last }) => last !== line);
}

/** Whether a formula calculates from its own line. */
export const isBalance = ({ formula, line }: Cell): boolean =>
  formula.match(/(?<=[A-Z])\d+/gi)?.includes(String(line)) === true;

/** A cell that a formula names, and whether a range of its column begins there. */
const REFERENCE = /(?<![A-Z])([A-Z]+)(\d+)(?=(:\1\d)?)/gi;

/**
 * A formula of a table as it is in another line. What it names in its own row moves along, and in the one above, as a balance does.
 * All else stays where it is, such as a price, and so does the beginning of a column that it counts.
 */
export function moveText(text: string, from: number, to: number, table: string): string {
  if (from === to || !isFormula(text)) return text;
  const moved = outsideLiterals(text, (piece) =>
    piece.replace(REFERENCE, (same, column: string, line: string, counts?: string) => {
      const isNear = Number(line) === from || Number(line) === from - 1;
      if (!isNear || counts || !table.includes(column.toUpperCase())) return same;
      const movedTo = Number(line) + to - from;
      return movedTo > 0 ? column + String(movedTo) : '#REF!';
    }),
  );
  return withoutAnchors(moved);
}
