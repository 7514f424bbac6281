// The ordinary workspace records that AI work may be about.

import type { Fields } from '../../../../public/common/fields.js';
import { is } from '../../../../public/common/shapes.js';
import { oneLine, textOf } from '../../../../public/common/text.js';
import { FIELDS, type FormField } from '../../../../public/documents/forms/form-catalog/fields.js';

export const SOURCE_TYPES = [
  'task',
  'project',
  'note',
  'sheet',
  'form',
  'event',
  'decision',
  'file',
] as const;

export type SourceType = (typeof SOURCE_TYPES)[number];

export const isSourceType = is.oneOf(...SOURCE_TYPES);

export const isSharedClassification = is.oneOf(
  undefined,
  '',
  'general',
  'general-shared-no-sensitive-data',
);

/** Whether a record's scope field is unset or names this organization. */
export const isInScope = (scope: unknown, organizationId: string): boolean =>
  !scope || scope === organizationId;

/** A value as one line of text with single blanks. */
export const cleanText = (value: unknown): string => oneLine(textOf(value));

const { owner, signature, due, date, status } = FIELDS;

/** A filled form stores each entry under its field's id, behind this. */
const ENTRY = 'f_';

/** An empty entry, or a box that nobody has ticked. */
const isUnfilled = (entry: unknown): boolean => ['', 'false'].includes(cleanText(entry));

/**
 * What AI work gets to know of a record. Of a form's entries these are who is responsible, by when, and which
 * of them are filled in: enough to see what is missing, without the particulars of whoever it is about.
 */
export function knownValues(type: SourceType, values: Fields): Fields {
  const names = Object.keys(values).filter((name) => name.startsWith(ENTRY));
  if (type !== 'form' || names.length === 0) return values;
  const entryOf = ({ id }: FormField): unknown => values[ENTRY + id];
  const list = (areEmpty: boolean): string =>
    names
      .filter((name) => isUnfilled(values[name]) === areEmpty)
      .map((name) => name.slice(ENTRY.length).replaceAll('_', ' '))
      // The order in which a record has its fields depends on how its log was read.
      .sort()
      .join(', ') || 'none';
  return {
    date: entryOf(due) || entryOf(date),
    owner: entryOf(owner) || entryOf(signature),
    status: entryOf(status),
    body: `These entries are complete: ${list(false)}. These are still empty: ${list(true)}.`,
    ...values,
  };
}
