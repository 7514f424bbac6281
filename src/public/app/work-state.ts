// Whether a piece of work is open, overdue or done, and the icon that shows it.

import { isFinished } from '../common/finished.js';
import { textOf } from '../common/text.js';
import type { MaterializedRecord } from '../log/core.js';
import type { IconName } from '../ui/icons.js';

/** The types whose date is a deadline. */
const DUE: ReadonlySet<string> = new Set(['task', 'project']);
/** Other devices may have written anything as a date. */
const DAY = /^\d{4}-\d{2}-\d{2}$/;
/** Stands behind every date, for work without one. */
export const NO_DATE = '9999-99-99';

/** Whether a piece of work still waits for somebody. */
export const isOpen = ({ values }: MaterializedRecord): boolean => !isFinished(values.status);

/** @param today YYYY-MM-DD */
export function isOverdue(record: MaterializedRecord, today: string): boolean {
  const date = textOf(record.values.date);
  return DUE.has(record.type) && DAY.test(date) && date < today && isOpen(record);
}

/** What is due on the next day on which any of this work is. */
export function dueNext(
  work: readonly MaterializedRecord[],
  today: string,
): readonly MaterializedRecord[] {
  const dateOf = ({ values }: MaterializedRecord): string => textOf(values.date);
  const ahead = work.filter((record) => DAY.test(dateOf(record)) && dateOf(record) >= today);
  const [next] = ahead.map(dateOf).sort();
  return ahead.filter((record) => dateOf(record) === next);
}

/** The icon that replaces that of the record's type, if its state has one. */
export function stateIcon(record: MaterializedRecord, today: string): IconName | undefined {
  if (isOverdue(record, today)) return 'overdue';
  if (record.type !== 'task') return undefined;
  if (!isOpen(record)) return 'task';
  return record.values.status === 'in-progress' ? 'task-started' : 'task-open';
}
