// The order in which people go through a day's events.

import type { MaterializedRecord } from '../log/core.js';
import { fieldOf } from './cards.js';

const TIME = /^(\d{1,2}):(\d{2})/;

/** The minute of the day. Whole days come first, and words such as "evening" last. */
export function minuteOf(event: MaterializedRecord): number {
  const text = fieldOf(event, 'time').trim();
  if (text === '') return -1;
  const [, hours, minutes] = TIME.exec(text) ?? [];
  return hours === undefined ? Number.POSITIVE_INFINITY : Number(hours) * 60 + Number(minutes);
}

/**
 * Events by their time of day, whatever their date. Those of the same time stand by their title, since
 * in the log's order they would change places whenever somebody edits one.
 */
export function byTimeOfDay(events: readonly MaterializedRecord[]): MaterializedRecord[] {
  const keyed = events.map((event) => ({
    event,
    minute: minuteOf(event),
    title: fieldOf(event, 'title'),
  }));
  keyed.sort((a, b) => {
    if (a.minute !== b.minute) return a.minute < b.minute ? -1 : 1;
    return a.title === b.title ? 0 : a.title < b.title ? -1 : 1;
  });
  return keyed.map(({ event }) => event);
}
