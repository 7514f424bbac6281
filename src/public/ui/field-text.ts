// Stored values as the fields of a form show them.

const TWO_DIGITS = '2-digit';

const dates = new Intl.DateTimeFormat(undefined, {
  year: 'numeric',
  month: TWO_DIGITS,
  day: TWO_DIGITS,
});
const times = new Intl.DateTimeFormat(undefined, { hour: TWO_DIGITS, minute: TWO_DIGITS });
const numbers = new Intl.NumberFormat(undefined, { useGrouping: false, maximumFractionDigits: 20 });

const READERS: Readonly<Record<string, (text: string) => string>> = {
  date: (text) => dates.format(new Date(`${text}T00:00`)),
  time: (text) => times.format(new Date(`2026-01-01T${text}`)),
  number: (text) => numbers.format(Number(text)),
  checkbox: (text) => (text === 'true' ? 'Yes' : 'No'),
};

/** A value as a field of this type shows it, or as it is stored where such a field couldn't show it. */
export function shownInField(type: string, text: string): string {
  if (text === '' && type !== 'checkbox') return '';
  try {
    const shown = READERS[type]?.(text) ?? text;
    return shown === 'NaN' ? text : shown;
  } catch {
    return text;
  }
}
