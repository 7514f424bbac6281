// The node runs this module too.

// Looks for broken formulas in a sheet of which only some cells are known.

import { placeOf } from './spreadsheet-engine/cells.js';
import { COLS, columnName, makeCalculator, ROWS } from './spreadsheet-engine.js';

interface KnownCell {
  readonly address: string;
  /** As it was typed. */
  readonly value: string;
}

const GRID = Array.from(
  { length: COLS * ROWS },
  (_, index) => columnName(index % COLS) + String(Math.floor(index / COLS) + 1),
);
const REFERENCE = /[A-Z]{1,2}[1-9]\d{0,2}/g;

/**
 * A number for every cell of the grid, and for the cells outside it to which formulas refer. The
 * numbers are so irregular that no two of them cancel each other out, which could cause an error of
 * its own.
 */
const fillingFor = (texts: readonly string[]): Record<string, string> =>
  Object.fromEntries(
    [...GRID, ...texts.flatMap((text) => text.toUpperCase().match(REFERENCE) ?? [])].map(
      (address, index) => [address, String(Math.sqrt(index + 2))],
    ),
  );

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
    const { value } = makeCalculator(texts);
    return addresses.filter((address) => typeof value(address) === 'string');
  };
  const formulas = Object.keys(known).filter(
    (address) => known[address]?.startsWith('=') && placeOf(address) !== undefined,
  );
  const failed = failing(formulas, known);
  if (failed.length === 0) return false;
  return failing(failed, { ...fillingFor(Object.values(known)), ...known }).length > 0;
}
