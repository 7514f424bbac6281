// The ordinary workspace records that AI work may be about.

import type { Fields } from '../../../../public/common/fields.js';
import { is } from '../../../../public/common/shapes.js';
import { oneLine, textOf } from '../../../../public/common/text.js';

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

/** The forms that members fill in store each entry under its field's id, behind this. */
const ENTRY = 'f_';

/**
 * What AI work gets to know of a record. Of a form's entries these are who is responsible, by when, and which
 * of them are filled in: enough to see what is missing, without the particulars of whoever it is about.
 */
export function knownValues(type: SourceType, values: Fields): Fields {
  const ids = Object.keys(values).filter((name) => name.startsWith(ENTRY));
  if (type !== 'form' || ids.length === 0) return values;
  const list = (areEmpty: boolean): string =>
    ids
      .filter((id) => (cleanText(values[id]) === '') === areEmpty)
      .map((id) => id.slice(ENTRY.length))
      // The order in which a record has its fields depends on how its log was read.
      .sort()
      .join(', ') || 'none';
  return {
    date: values.f_date || values.f_due,
    owner: values.f_owner,
    status: values.f_status,
    body: `These entries are complete: ${list(false)}. These are still empty: ${list(true)}.`,
    ...values,
  };
}
