// Moments as this device's clock and language show them.

import { html, type Markup } from './markup.js';

/**
 * For fields that take a date. Somebody who types the year "26" would otherwise plan for the year 26, which
 * no calendar shows, and a fifth digit would go into the year.
 */
export const FOUR_DIGIT_YEAR: Markup = html`min="1000-01-01" max="9999-12-31"`;

/** A moment by this device's clock, as a `datetime-local` field takes it: `2026-03-02T14:30`. */
export const deviceTime = (moment: Date): string =>
  new Date(moment.getTime() - moment.getTimezoneOffset() * 60_000).toISOString().slice(0, 16);

/**
 * The moment that a `datetime-local` field names. When summer time ends, an hour comes twice, and somebody who
 * plans during the second one doesn't mean the first.
 */
export function chosenMoment(chosen: string): Date {
  const first = new Date(chosen);
  const second = new Date(first.getTime() + 3_600_000);
  return first.getTime() < Date.now() - 60_000 && deviceTime(second) === chosen ? second : first;
}

/**
 * Makes a function that writes moments by this device's clock. A page can stay open on a journey, but a
 * formatter keeps the time zone in which it was made.
 */
export function localFormat(
  fields: Intl.DateTimeFormatOptions,
  language?: string,
): (moment: number | Date) => string {
  let format: Intl.DateTimeFormat | undefined;
  let offset = 0;
  return (moment) => {
    const present = new Date().getTimezoneOffset();
    if (!format || offset !== present) format = new Intl.DateTimeFormat(language, fields);
    offset = present;
    return format.format(moment);
  };
}

const inWords = localFormat({ dateStyle: 'medium', timeStyle: 'short' });

/** A moment for people to read, or an empty text when the value is no valid date. */
export function localTime(instant: number | string | Date): string {
  const moment = new Date(instant);
  return Number.isNaN(moment.getTime()) ? '' : inWords(moment);
}

/** The same in a `<time>` element, whose tooltip shows the exact instant. */
export const timeMarkup = (instant: string): Markup =>
  html`<time datetime="${instant}" title="${instant}">${localTime(instant)}</time>`;
