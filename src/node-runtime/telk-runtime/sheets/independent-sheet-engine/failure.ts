/** The kinds of failures, each with a wording by which it is recognized. */
const CLASSES = [
  ['division by zero', 'division-by-zero'],
  ['cyclic', 'cyclic-reference'],
  ['missing reference', 'missing-reference'],
  ['non-numeric', 'non-numeric-reference'],
  ['out-of-bounds', 'bounds'],
  ['exceeds', 'bounds'],
  ['unrecognized', 'unsupported-expression'],
  ['unsupported', 'unsupported-expression'],
] as const;

export type IssueClass = (typeof CLASSES)[number][1] | 'invalid-expression';

export const failure = (message: string): Error => new Error(`INDEPENDENT_SHEET: ${message}`);

/** The kind of a formula's failure, by the first wording that its message contains. */
export const classify = (message: string): IssueClass =>
  CLASSES.find(([wording]) => message.includes(wording))?.[1] ?? 'invalid-expression';
