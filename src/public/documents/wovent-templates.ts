// The templates that every organization starts with. What is made from one is an ordinary record of
// the workspace; the templates themselves never change.

import { deepFreeze } from '../common/frozen.js';
import { withoutOutsideFormulas } from './sheets/formula-texts.js';
import { toCsv } from './sheets/spreadsheet-engine/csv.js';
import { CELLS, type RowRecord } from './wovent-templates/cells.js';
import { type StarterTemplate, TEMPLATES } from './wovent-templates/templates.js';

export type { SheetTemplate, StarterTemplate } from './wovent-templates/templates.js';

export const DOCUMENT_TEMPLATES: readonly StarterTemplate[] = deepFreeze(TEMPLATES);

export const findTemplate = (id: string): StarterTemplate | null =>
  DOCUMENT_TEMPLATES.find((template) => template.id === id) ?? null;

/**
 * One row for each record, in the order of the template's columns. Empty when the template is not a
 * sheet.
 */
export function templateRows(
  template: StarterTemplate | null | undefined,
  records: readonly RowRecord[],
): string[][] {
  if (template?.kind !== 'sheet') return [];
  return records.map((record) => template.columns.map((column) => CELLS[column](record)));
}

const FORMULA_START = /^[=+\-@\t\r]/;
const SIGNED_NUMBER = /^[+-](?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?$/i;

/**
 * Marks a cell as text when it begins like a formula. A spreadsheet program would otherwise run
 * what any member typed, on the reader's machine.
 */
const asPlainText = (cell: string): string =>
  FORMULA_START.test(cell) && !SIGNED_NUMBER.test(cell) ? `'${cell}` : cell;

/** A sheet template as CSV: its column titles, then a row for each record. */
export function asCsv(
  template: StarterTemplate | null | undefined,
  records: readonly RowRecord[] = [],
): string {
  if (template?.kind !== 'sheet') throw new Error('Not a sheet template');
  const rows = templateRows(template, records).map((row) =>
    row.map((cell) => withoutOutsideFormulas(asPlainText(cell))),
  );
  return toCsv([template.columns, ...rows]);
}
