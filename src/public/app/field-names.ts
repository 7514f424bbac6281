// What members call the fields of a record, and how its fields are filled in.

import { textOf } from '../common/text.js';
import { getFormTemplate } from '../documents/form-catalog.js';
import type { MaterializedRecord } from '../log/core.js';

const LABELS: Readonly<Record<string, string>> = {
  title: 'Title',
  body: 'Details',
  owner: 'Contact',
  date: 'Date',
  time: 'Start time',
  status: 'Status',
  quantity: 'Quantity',
  unit: 'Unit',
  estimatedCost: 'Estimated cost',
};

interface NamedField {
  readonly label: string;
  /** Whether it takes several lines. */
  readonly isLong: boolean;
  readonly isCheckbox: boolean;
}

export function fieldOf(
  { type, values }: Pick<MaterializedRecord, 'type' | 'values'>,
  name: string,
): NamedField {
  if (type === 'cell') {
    return { label: textOf(values.address), isLong: false, isCheckbox: false };
  }
  const filled = getFormTemplate(textOf(values.templateId))?.fields.find(
    ({ id }) => `f_${id}` === name,
  );
  return {
    label: filled?.label ?? LABELS[name] ?? name,
    isLong: name === 'body' || filled?.type === 'textarea',
    isCheckbox: filled?.type === 'checkbox',
  };
}
