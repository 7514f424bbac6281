import { textOf } from '../../common/text.js';

/** A record as plain text for printing. The line of a missing value stays empty. */
export function printableItemText(values: Readonly<Record<string, unknown>>, type: string): string {
  const line = (label: string, field: string): string => {
    const text = textOf(values[field]);
    return text && `${label}: ${text}`;
  };
  const time = textOf(values.time);
  const date = line('Date', 'date');
  return [
    `Record type: ${type || 'Document'}`,
    date && time ? `${date} · ${time}` : date,
    line('Responsible adult / role', 'owner'),
    line('Status', 'status'),
    line('Category / unit', 'unit'),
    line('Quantity', 'quantity'),
    line('Estimated unit cost (CAD)', 'estimatedCost'),
    '',
    textOf(values.body).trim(),
  ].join('\n');
}
