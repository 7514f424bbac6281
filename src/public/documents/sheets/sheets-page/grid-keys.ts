// Where a key takes the focus in the grid. Cells are numbered from 0, row by row.

import { COLS, ROWS } from '../spreadsheet-engine.js';

const STEPS: ReadonlyMap<string, readonly [rows: number, columns: number]> = new Map([
  ['Enter', [1, 0]],
  ['ArrowDown', [1, 0]],
  ['ArrowUp', [-1, 0]],
  ['ArrowLeft', [0, -1]],
  ['ArrowRight', [0, 1]],
]);

/** The next cell, which at an edge is the same; null where the key keeps its usual effect. */
export function cellAfterKey(index: number, event: KeyboardEvent): number | null {
  const { key, shiftKey } = event;
  if (event.altKey || event.ctrlKey || event.metaKey) return null;
  if (key === 'Tab') {
    const next = index + (shiftKey ? -1 : 1);
    return next >= 0 && next < ROWS * COLS ? next : null;
  }
  const step = STEPS.get(key);
  // With Shift, the arrows select text.
  if (!step || (shiftKey && key !== 'Enter')) return null;
  const row = Math.floor(index / COLS) + step[0];
  const column = (index % COLS) + step[1];
  return row >= 0 && row < ROWS && column >= 0 && column < COLS ? row * COLS + column : index;
}
