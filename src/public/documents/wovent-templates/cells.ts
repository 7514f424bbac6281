// What a sheet's columns show of a record.

import { textOf } from '../../common/text.js';

/** As much of a workspace record as a row needs. */
export interface RowRecord {
  readonly values?: Readonly<Record<string, unknown>> | null | undefined;
}

type Cell = (record: RowRecord) => string;

const field =
  (name: string, otherwise = ''): Cell =>
  (record) =>
    textOf(record.values?.[name]) || otherwise;

const title = field('title');
const date = field('date');
const owner = field('owner');
const quantity = field('quantity', '1');
const estimatedCost = field('estimatedCost', '0');
const blank: Cell = () => '';

const total: Cell = (record) => {
  const amount = Number(quantity(record)) * Number(estimatedCost(record));
  return Number.isFinite(amount) ? amount.toFixed(2) : '';
};

export const CELLS = {
  Item: title,
  Description: title,
  Task: title,
  Activity: title,
  // The item dialog has one field for both, "Unit / category".
  Category: field('unit'),
  Unit: field('unit', 'each'),
  Date: date,
  'Due Date': date,
  Quantity: quantity,
  'Estimated Unit Price (CAD)': estimatedCost,
  'Unit Cost (CAD)': estimatedCost,
  'Budget (CAD)': estimatedCost,
  'Estimated Total (CAD)': total,
  'Total (CAD)': total,
  'Actual (CAD)': blank,
  'Variance (CAD)': blank,
  'Receipt Reference': blank,
  Priority: blank,
  'Paid By': owner,
  Buyer: owner,
  Owner: owner,
  'Adult Role': owner,
  'Assigned To': owner,
  Status: field('status'),
  Shift: field('time'),
  Comments: field('body'),
} satisfies Readonly<Record<string, Cell>>;

export type ColumnTitle = keyof typeof CELLS;
