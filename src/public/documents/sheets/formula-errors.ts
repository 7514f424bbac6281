// Looks for broken formulas in a sheet of which only some cells are known.

import { columnOf, placeOf, rowOf } from './spreadsheet-engine/cells.js';
import { COLS, columnName, makeSheetCalculator, ROWS } from './spreadsheet-engine.js';

interface KnownCell {
  readonly address: string;
  /** As it was typed. */
  readonly value: string;
}

const REFERENCE = /[A-Z]{1,2}[1-9]\d{0,2}/g;

/**
 * A number for every cell that these formulas can read, and for some more. The numbers are so irregular
 * that no two of them cancel each other out, which could cause an error of its own.
 */
function fillingFor(formulas: readonly string[]): Record<string, string> {
  const named = formulas.flatMap(
    (formula) => formula.toUpperCase().replace(/\s+/g, '').match(REFERENCE) ?? [],
  );
  // A range lies between two cells that its formula names, so no formula reads anything beyond the last
  // column and the last row that are named. The whole grid would take too long after every edit.
  let [columns, rows] = [0, 0];
  for (const place of named.map(placeOf)) {
    if (place === undefined) continue;
    columns = Math.min(COLS, Math.max(columns, columnOf(place) + 1));
    rows = Math.min(ROWS, Math.max(rows, rowOf(place)));
  }
  const read = Array.from(
    { length: columns * rows },
    (_, index) => columnName(index % columns) + String(Math.floor(index / columns) + 1),
  );
  return Object.fromEntries(
    [...read, ...named].map((address, index) => [address, String(Math.sqrt(index + 2))]),
  );
}

/**
 * Whether a formula certainly fails, as far as the known cells can tell. An error may come from a
 * cell that is blank or unknown, so a formula counts only when it also fails with all those cells
 * filled.
 */
export function hasProvenError(cells: readonly KnownCell[]): boolean {
  const known = Object.fromEntries(
    cells.filter(({ value }) => value.trim() !== '').map(({ address, value }) => [address, value]),
  );
  const failing = (addresses: readonly string[], texts: typeof known): readonly string[] => {
    const { value } = makeSheetCalculator(texts);
    return addresses.filter((address) => typeof value(address) === 'string');
  };
  const formulas = Object.keys(known).filter(
    (address) => known[address]?.startsWith('=') && placeOf(address) !== undefined,
  );
  const failed = failing(formulas, known);
  if (failed.length === 0) return false;
  const filling = fillingFor(formulas.map((address) => known[address] ?? ''));
  return failing(failed, { ...filling, ...known }).length > 0;
}
