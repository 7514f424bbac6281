// The days of a month as a calendar shows them: whole weeks that start on Monday.

export interface CalendarDay {
  /** The day of its month, 1 to 31. */
  readonly day: number;
  /** YYYY-MM-DD */
  readonly date: string;
  /** Whether it belongs to the month shown and not to a neighbour. */
  readonly inMonth: boolean;
}

const twoDigits = (number: number): string => String(number).padStart(2, '0');

/** The day that a moment falls on where the device is, as YYYY-MM-DD. */
export const dayOf = (date: Date): string =>
  [
    String(date.getFullYear()).padStart(4, '0'),
    twoDigits(date.getMonth() + 1),
    twoDigits(date.getDate()),
  ].join('-');

/** The cells of a month's grid; months count from 0. */
export function calendarDays(year: number, month: number): CalendarDay[] {
  const offset = (new Date(year, month, 1).getDay() + 6) % 7;
  const days = new Date(year, month + 1, 0).getDate();
  return Array.from({ length: Math.ceil((days + offset) / 7) * 7 }, (_, index) => {
    // Counts in days of the month. Adding 24 hours at a time would repeat the day on which summer
    // time ends.
    const date = new Date(year, month, 1 - offset + index);
    const inMonth = index >= offset && index < offset + days;
    return { day: date.getDate(), date: dayOf(date), inMonth };
  });
}

export const calendarMonth = (date: Date): string =>
  date.toLocaleDateString('en-CA', { month: 'long', year: 'numeric' });
