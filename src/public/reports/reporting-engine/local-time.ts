// The node runs this module too.

// The calendar day and the time of day where a member lives.

export type Instant = Date | number | string;

export const DEFAULT_TIME_ZONE = 'America/Vancouver';

function localParts(
  instant: Instant,
  timeZone: string,
  fields: Intl.DateTimeFormatOptions,
): Record<string, string> {
  // The locale and the hour cycle are fixed: with the device's own, midnight can read as hour 24
  // and the year as another calendar's.
  const format = new Intl.DateTimeFormat('en-US', { ...fields, timeZone, hourCycle: 'h23' });
  return Object.fromEntries(
    format.formatToParts(new Date(instant)).map(({ type, value }) => [type, value]),
  );
}

/** The calendar day of an instant in a zone, as YYYY-MM-DD. */
export function localDay(
  instant: Instant = Date.now(),
  timeZone: string = DEFAULT_TIME_ZONE,
): string {
  const {
    year = '',
    month,
    day,
  } = localParts(instant, timeZone, {
    year: 'numeric',
    month: '2-digit',
    day: '2-digit',
  });
  return `${year.padStart(4, '0')}-${month}-${day}`;
}

/** The minutes since local midnight, 0 to 1439. */
export function localMinutes(
  instant: Instant = Date.now(),
  timeZone: string = DEFAULT_TIME_ZONE,
): number {
  const { hour, minute } = localParts(instant, timeZone, { hour: '2-digit', minute: '2-digit' });
  return Number(hour) * 60 + Number(minute);
}
