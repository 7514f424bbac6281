// Events without a date. No day of the calendar shows them, so that whoever forgot to choose one would
// never find their event again.

import type { MaterializedRecord } from '../log/core.js';
import { html, type Markup } from '../ui/markup.js';
import { dayOf } from './calendar-engine.js';
import { fieldOf, renderRow } from './cards.js';
import { minuteOf } from './day-order.js';

/** Other devices may have written anything as a date, such as the year 26. */
const DAY = /^[1-9]\d{3}-\d{2}-\d{2}$/;

const hasDay = (event: MaterializedRecord): boolean => DAY.test(fieldOf(event, 'date'));

/** Lists them below the calendar; null when every event has its day. */
export function undatedEvents(events: readonly MaterializedRecord[], today: string): Markup | null {
  const undated = events.filter((event) => !hasDay(event));
  return undated.length === 0
    ? null
    : html`<section class="panel stack tight">
        <h3>Without a date (${undated.length})</h3>
        <ul class="rows">${undated.map((event) => renderRow(event, today))}</ul>
      </section>`;
}

/** Whether an event of today or later still lies ahead. Whole days do until they end. */
function isAhead(event: MaterializedRecord, now: Date): boolean {
  const minute = minuteOf(event);
  const isToday = fieldOf(event, 'date') === dayOf(now);
  return !isToday || minute < 0 || minute >= now.getHours() * 60 + now.getMinutes();
}

/**
 * Names the next event, when those without a date, or those of this morning, take up all the places of a
 * short list.
 */
export function nextEvent(
  upcoming: readonly MaterializedRecord[],
  shown: readonly MaterializedRecord[],
  now: Date,
): Markup | false {
  const next = upcoming.find((event) => hasDay(event) && isAhead(event, now));
  return (
    next !== undefined &&
    !shown.includes(next) &&
    html`<p class="muted">${shown.every(hasDay) ? 'Next' : 'Next with a date'}: <b>${fieldOf(next, 'title', 'Untitled')}</b>, ${fieldOf(next, 'date')} ${fieldOf(next, 'time')}</p>`
  );
}
