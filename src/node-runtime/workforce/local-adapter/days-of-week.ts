const DAYS = ['mon', 'tues', 'wednes', 'thurs', 'fri', 'satur', 'sun'].map((day) => `${day}day`);
/** "Tuesdays" or "Tue" */
const DAY = `\\b(${DAYS.map((day) => `${day}|${day.slice(0, 3)}`).join('|')})s?`;
const RANGE = new RegExp(`${DAY}\\.?(?: to | through | until | ?[-–] ?)${DAY}\\b`, 'gi');
const WORKING_DAYS = DAYS.slice(0, 5).join(' ');

function daysBetween(_range: string, ...ends: readonly string[]): string {
  const [start = 0, end = 0] = ends
    .slice(0, 2)
    .map((name) => DAYS.findIndex((day) => day.startsWith(name.toLowerCase())));
  const days = [...DAYS, ...DAYS].slice(start, (end < start ? end + DAYS.length : end) + 1);
  return days.join(' ').replace(WORKING_DAYS, '$& weekday');
}

/** Names the days that a text means: "Mon–Fri" is also about Tuesday, and "on weekends" about Saturday. */
export const withDaysNamed = (text: string): string =>
  text
    .replace(/\bweekdays?\b/gi, `$& ${WORKING_DAYS}`)
    .replace(/\bweekends?\b/gi, `$& ${DAYS.slice(5).join(' ')}`)
    .replace(RANGE, daysBetween);
