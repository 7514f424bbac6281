// Looks for broken formulas in a sheet of which only some cells are known.

import { placeOf } from './spreadsheet-engine/cells.js';
import { COLS, columnName, makeCalculator, ROWS } from './spreadsheet-engine.js';

interface KnownCell {
  readonly address: string;
  /** As it was typed. */
  readonly value: string;
}

/** Something in every cell of the grid: numbers so unlike that no two of them cancel each other. */
const FILLING: Readonly<Record<string, string>> = Object.fromEntries(
  Array.from({ length: COLS * ROWS }, (_, index) => [
    columnName(index % COLS) + String(Math.floor(index / COLS) + 1),
    String(Math.sqrt(index + 2)),
  ]),
);

/**
 * Whether a formula shows an error that the known cells prove. One that could come from a blank cell,
 * or from one that isn't known, proves nothing: the formula must fail with that cell filled, too.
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
  return failed.length > 0 && failing(failed, { ...FILLING, ...known }).length > 0;
}
