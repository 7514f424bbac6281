// What members call the fields of a record, and how its fields show what is stored in them.

import { nameOfStatus } from '../common/finished.js';
import { textOf } from '../common/text.js';
import { getFormTemplate } from '../documents/forms/form-catalog.js';
import type { MaterializedRecord } from '../log/core.js';
import { shownInField } from '../ui/field-text.js';

/** The fields of the editor, with what they take if that isn't just any text. */
const FIELDS: Readonly<Record<string, readonly [label: string, type?: string]>> = {
  title: ['Title'],
  body: ['Details'],
  owner: ['Contact'],
  date: ['Date', 'date'],
  time: ['Start time', 'time'],
  status: ['Status'],
  quantity: ['Quantity', 'number'],
  unit: ['Unit'],
  estimatedCost: ['Estimated cost', 'number'],
};

interface NamedField {
  readonly label: string;
  /** A stored text as the field shows it. */
  readonly shown: (text: string) => string;
}

export function fieldOf(
  { type, values }: Pick<MaterializedRecord, 'type' | 'values'>,
  name: string,
): NamedField {
  if (type === 'cell') return { label: `Cell ${textOf(values.address)}`, shown: (text) => text };
  const filled = getFormTemplate(textOf(values.templateId))?.fields.find(
    ({ id }) => `f_${id}` === name,
  );
  const [label = name, kind = ''] = filled ? [filled.label, filled.type] : (FIELDS[name] ?? []);
  const shown = (text: string): string => shownInField(kind, text);
  return { label, shown: name === 'status' ? nameOfStatus : shown };
}
