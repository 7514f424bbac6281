// Moments as this device's clock and language show them.

import { html, type Markup } from './markup.js';

/** A moment by this device's clock, as a `datetime-local` field takes it: `2026-03-02T14:30`. */
export const deviceTime = (moment: Date): string =>
  new Date(moment.getTime() - moment.getTimezoneOffset() * 60_000).toISOString().slice(0, 16);

let format: Intl.DateTimeFormat | undefined;

/** A moment for people to read, or an empty text when the value is no valid date. */
export function localTime(instant: number | string | Date): string {
  const moment = new Date(instant);
  format ??= new Intl.DateTimeFormat(undefined, { dateStyle: 'medium', timeStyle: 'short' });
  return Number.isNaN(moment.getTime()) ? '' : format.format(moment);
}

/** The same in a `<time>` element, whose tooltip shows the exact instant. */
export const timeMarkup = (instant: string): Markup =>
  html`<time datetime="${instant}" title="${instant}">${localTime(instant)}</time>`;
