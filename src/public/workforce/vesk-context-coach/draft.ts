// A draft as the rules read it. Its fields come from records and editors and may hold anything.

import { fieldsOf, listOf } from '../../common/fields.js';
import { cutText, textOf } from '../../common/text.js';
import { hasProvenError } from '../../documents/sheets/formula-errors.js';

const SHARED_CLASSIFICATIONS = new Set(['general', 'general-shared-no-sensitive-data']);
const MOST_CELLS = 400;

/**
 * Words that show that a draft is about confidential matters. The coach makes no suggestions for
 * such a draft.
 */
const PROTECTED_WORDS = new RegExp(
  `\\b(?:${[
    'password',
    'api key',
    'secret key',
    'access token',
    'social insurance number',
    'passport number',
    'patient',
    'diagnosis',
    'personal bank',
    'bank account',
    'private salary',
    'payroll record',
    'medical record',
    'child.s record',
    'youth personal',
    'confidential',
    'protected record',
    'credit card',
    'account number',
  ]
    .join('|')
    .replaceAll(' ', '\\s+')})\\b`,
  'i',
);

export function readDraft(source: Readonly<Record<string, unknown>>) {
  const field = (name: string): string => textOf(source[name]).trim();
  const title = cutText(field('title'), 200);
  const body = cutText(field('body'), 2500);
  const classification = field('classification').toLowerCase() || 'general';
  const cells = listOf(source.cells)
    .slice(0, MOST_CELLS)
    .map(fieldsOf)
    .map(({ address, value }) => ({ address: textOf(address), value: textOf(value) }));
  return {
    isProtected:
      !SHARED_CLASSIFICATIONS.has(classification) ||
      source.protected === true ||
      PROTECTED_WORDS.test(`${title} ${body}`),
    title,
    body,
    date: field('date'),
    time: field('time'),
    owner: field('owner'),
    reviewer: field('reviewer'),
    version: field('version'),
    /** The values of a sheet's first cells. */
    cells: cells.map(({ value }) => value),
    /** Whether these cells prove that one of their formulas is broken. */
    hasFormulaError: hasProvenError(cells),
  };
}

export type Draft = ReturnType<typeof readDraft>;
