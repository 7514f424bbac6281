// Text that AI work may read. Nothing is ever redacted: one match withholds the whole record.

/** One character before the "@" is enough; a search for more takes quadratic time on "a-a-a-…". */
export const EMAIL_ADDRESS = /[a-z0-9._%+-]@[a-z0-9.-]+\.[a-z]{2,}\b/i;

/** A pattern for the whole tag would look for its end anew from each "<a". */
function holdsMarkupTag(text: string): boolean {
  const start = text.search(/<\/?[a-z]/i);
  return start !== -1 && text.includes('>', start);
}

const TEN_DIGITS = /\d(?:[\s\-.()]*\d){9}/;
const DAY = '(?:0?[1-9]|[12]\\d|3[01])';
const YEAR = '(?:19|20)\\d\\d';
/** A day such as 2027-01-12 or 12.1.2027, and an amount or a time such as 120.50. */
const DAY_OR_AMOUNT = new RegExp(
  `(?<!\\d)(?:${YEAR}([-.])${DAY}\\1${DAY}|${DAY}([-.])${DAY}\\2${YEAR}|(?<![.,-])\\d{1,9}[.,]\\d\\d(?![.,-]\\d))(?!\\d)`,
  'g',
);

/** Ten digits that nothing but blanks, hyphens, dots or brackets separates. A sum's "+" does. */
export function holdsTelephoneNumber(text: string): boolean {
  if (!TEN_DIGITS.test(text)) return false;
  // In a formula a hyphen subtracts.
  const counted = text.startsWith('=') ? text.replaceAll('-', '+') : text;
  return TEN_DIGITS.test(counted.replace(DAY_OR_AMOUNT, '/'));
}

const SENSITIVE_WORD =
  /\b(?:confidential|protected|private|patient|medical|health record|diagnosis|prescription|payroll|salary|SIN|social insurance|passport|password|token|api[-\s]?key|secret|credit card|bank account|child(?:ren)?(?:'s)? personal|minor's personal|personnel record|membership address|access code|birth ?date|school records)\b/i;

/** "Sécret" is as telling as "secret", and "child’s" as "child's". */
export const withoutAccents = (text: string): string =>
  text.normalize('NFD').replace(/\p{M}/gu, '').replaceAll('’', "'");

/** The length comes first: on a long hostile text the patterns would hold up the whole node. */
export const isBenign = (text: string, longest: number): boolean =>
  text.length <= longest &&
  !SENSITIVE_WORD.test(withoutAccents(text)) &&
  !EMAIL_ADDRESS.test(text) &&
  !holdsTelephoneNumber(text) &&
  !holdsMarkupTag(text);
