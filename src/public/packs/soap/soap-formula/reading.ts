// The node runs this module too.

// How the soap and scent calculators read what a form or a request gives them, and how they round.

const DECIMAL = /^[+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?$/i;

/** A finite number, given as one or as decimal text; null for anything else. Blanks alone are 0. */
export function numberOf(value: unknown): number | null {
  if (typeof value === 'string') {
    const text = value.trim();
    if (text === '') return value === '' ? null : 0;
    return DECIMAL.test(text) ? numberOf(Number(text)) : null;
  }
  return typeof value === 'number' && Number.isFinite(value) ? value : null;
}

export function readNumber(value: unknown, label: string, min: number, max: number): number {
  const number = numberOf(value);
  if (number === null || number < min || number > max) {
    throw new Error(`${label} must be a finite number from ${min} to ${max}`);
  }
  return number;
}

/** A number that may be left out: null when nothing was entered. */
export function readOptionalNumber(
  value: unknown,
  label: string,
  min: number,
  max: number,
): number | null {
  const missing = value === undefined || value === null || textIn(value) === '';
  return missing ? null : readNumber(value, label, min, max);
}

/** The trimmed text, or null when the value is no text. */
const textIn = (value: unknown): string | null => (typeof value === 'string' ? value.trim() : null);

/** A text without the blanks around it; whatever is no text is empty. */
export const trimmed = (value: unknown): string => textIn(value) ?? '';

export function readSource(value: unknown, label: string): string {
  const source = trimmed(value);
  if (source.length < 5 || source.length > 500) {
    throw new Error(`${label} requires a documented supplier/manual source`);
  }
  return source;
}

/** One of a few fixed texts; the usual one when nothing was chosen. */
export function readChoice<Choice extends string>(
  value: unknown,
  choices: readonly Choice[],
  usual: Choice,
  message: string,
): Choice {
  if (value === undefined || value === null || value === '') return usual;
  const chosen = choices.find((choice) => choice === value);
  if (chosen === undefined) throw new Error(message);
  return chosen;
}

/** Only results are rounded, never what is still computed with. */
export const round = (value: number, decimals = 4): number => Number(value.toFixed(decimals));

export const sum = (values: readonly number[]): number =>
  values.reduce((total, value) => total + value, 0);
