// The forms that members fill in: the templates, and the check of what was filled in.

import { deepFreeze } from '../../common/frozen.js';
import { EMAIL_FORM } from '../../common/identifiers.js';
import { FIELDS, type FormField } from './form-catalog/fields.js';
import { FORM_CATEGORIES } from './form-catalog/templates.js';

export type { FormField } from './form-catalog/fields.js';

export interface FormTemplate {
  readonly id: string;
  readonly title: string;
  readonly category: string;
  readonly kind: string;
  readonly fields: readonly FormField[];
}

/** Filled values by field id. A checkbox holds "true" or "false". */
type FormValues = Readonly<Record<string, string | undefined>>;

export const FORM_TEMPLATES: readonly FormTemplate[] = deepFreeze(
  FORM_CATEGORIES.flatMap(({ category, kind, templates }) =>
    Object.entries(templates).map(([title, fields]) => ({
      id: title.toLowerCase().replace(/[^a-z0-9]+/g, '-'),
      title,
      category,
      kind,
      fields: fields.map((key) => FIELDS[key]),
    })),
  ),
);

export const getFormTemplate = (id: string): FormTemplate | undefined =>
  FORM_TEMPLATES.find((template) => template.id === id);

/** What is wrong with the values, one message for each fault, in field order. */
export function validateForm(template: FormTemplate, values: FormValues): string[] {
  return template.fields.flatMap(({ id, label, type, required }) => {
    const value = values[id] ?? '';
    const faults = [
      required && value.trim() === '' && 'is required',
      type === 'number' && !Number.isFinite(Number(value)) && 'must be numeric',
      type === 'email' && value !== '' && !EMAIL_FORM.test(value) && 'must be a valid email',
    ];
    return faults.filter((fault) => fault !== false).map((fault) => `${label} ${fault}`);
  });
}
