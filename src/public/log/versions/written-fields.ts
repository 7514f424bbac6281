// The fields of records in which people write.

import { readAmount } from '../../common/amounts.js';

/** Besides those of a form, whose names begin with "f_". */
const WRITTEN = new Set('title body owner date time quantity unit estimatedCost value'.split(' '));
export const isWritten = (field: string): boolean => WRITTEN.has(field) || field.startsWith('f_');

/** Whether people write sentences there. Everything else is one value. */
export const isFreeText = (field: string): boolean => field === 'body' || field === 'title';

/** Whether a text consists of lines. A cell is one value, also where it has several. */
const hasLines = (field: string): boolean => field !== 'value';

/** A text whose lines end alike, whatever wrote them. */
export const withLineEnds = (text: string, field: string): string =>
  hasLines(field) && text.includes('\r') ? text.replace(/\r\n?/g, '\n') : text;

/** Only the details can be empty without being one empty line: two who begin them both have their say. */
export function linesOf(text: string, field: string): readonly string[] {
  if (text === '' && field === 'body') return [];
  return hasLines(field) ? text.split('\n') : [text];
}

function valueOf(text: string): number | string {
  const value = text.trim() === '' ? Number.NaN : Number(readAmount(text)?.digits ?? text);
  return Number.isNaN(value) ? text.trim().toLowerCase() : value;
}

const LONGEST_VALUE = 100;

export type IsSame = (one: string | null, other: string | null) => boolean;

/**
 * Compares the texts of a field: "48" has the value of "48.00", and "yes" that of "Yes". It takes long to read a value,
 * and each text is compared with many others.
 */
export function sameIn(field: string): IsSame {
  const values = new Map<string, number | string>();
  function read(text: string): number | string {
    const value = values.get(text) ?? valueOf(text);
    values.set(text, value);
    return value;
  }
  return (one, other) =>
    one === other ||
    (field !== 'body' &&
      one !== null &&
      other !== null &&
      one.length + other.length < LONGEST_VALUE &&
      read(one) === read(other));
}

/** The most bytes that the fields of an edit may have, so that it still fits into an envelope. */
const MOST_BYTES = 36_000;
/** A character takes no more, as "\u0007" does. */
const BYTES_EACH = 6;

export const isShareable = (text: string | Readonly<Record<string, string>>): boolean =>
  (typeof text === 'string' && text.length * BYTES_EACH < MOST_BYTES) ||
  new TextEncoder().encode(JSON.stringify(text)).length < MOST_BYTES;
