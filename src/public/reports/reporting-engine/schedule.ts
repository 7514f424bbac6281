// The node runs this module too.

// A member's schedule of briefings: its checks, and what is due.

import { fieldsOf } from '../../common/fields.js';
import { is } from '../../common/shapes.js';
import { textOf } from '../../common/text.js';
import type { MaterializedRecord } from '../../log/core.js';
import { DEFAULT_TIME_ZONE, type Instant, localDay, localMinutes } from './local-time.js';

const SCHEDULED_MODES = ['morning', 'midday', 'evening', 'weekly'] as const;

export type ScheduledMode = (typeof SCHEDULED_MODES)[number];

const TIME_OF_DAY = /^(?:[01]\d|2[0-3]):[0-5]\d$/;
const MONDAY = 1;

export function knownTimeZone(timeZone: string): boolean {
  try {
    localDay(0, timeZone);
    return true;
  } catch {
    return false;
  }
}

/** A briefing's time of day as HH:MM; a weekly one also has its day, 0 for Sunday to 6. */
function briefingSlot(slot: unknown) {
  const { mode: name, at, weekday } = fieldsOf(slot);
  const mode = SCHEDULED_MODES.find((known) => known === name);
  if (!mode || typeof at !== 'string' || !TIME_OF_DAY.test(at)) {
    throw new Error('Invalid briefing slot');
  }
  if (mode !== 'weekly') return { mode, at };
  const day = Number(textOf(weekday) || MONDAY);
  if (!Number.isInteger(day) || day < 0 || day > 6) throw new Error('Invalid weekly day');
  return { mode, at, weekday: day };
}

/** Brings a schedule from a form, a request or a record into its normal form, or refuses it. */
export function validateSchedule(input: unknown) {
  if (!is.fields(input)) throw new Error('Reporting schedule required');
  const timeZone = textOf(input.timeZone) || DEFAULT_TIME_ZONE;
  if (!knownTimeZone(timeZone)) throw new Error('Invalid reporting timezone');
  const slots = Array.isArray(input.slots) ? input.slots.map(briefingSlot) : [];
  if (new Set(slots.map((slot) => slot.mode)).size < slots.length) {
    throw new Error('Duplicate or excessive briefing slots');
  }
  return {
    enabled: input.enabled === true,
    timeZone,
    slots,
    updatedAt: new Date().toISOString(),
  };
}

export type ReportSchedule = ReturnType<typeof validateSchedule>;

/**
 * The briefings that a member should have by now and has not. One stays due from its time to the
 * end of the local day, so a device that was off at that time catches up.
 */
export function dueModes(
  schedule: Omit<ReportSchedule, 'updatedAt'> | null | undefined,
  reports: readonly Pick<MaterializedRecord, 'values'>[],
  now: Instant = Date.now(),
  userId = '',
): ScheduledMode[] {
  if (schedule?.enabled !== true) return [];
  const day = localDay(now, schedule.timeZone);
  const minutes = localMinutes(now, schedule.timeZone);
  const weekday = new Date(day).getUTCDay();
  const exists = (mode: ScheduledMode): boolean =>
    reports.some(
      ({ values }) => values.requestedBy === userId && values.day === day && values.mode === mode,
    );
  return schedule.slots
    .filter((slot) => slot.mode !== 'weekly' || slot.weekday === weekday)
    .filter(({ at }) => minutes >= Number(at.slice(0, 2)) * 60 + Number(at.slice(3)))
    .map(({ mode }) => mode)
    .filter((mode) => !exists(mode));
}
