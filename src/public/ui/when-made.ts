// When a record was made, as a detail that tells it from others of its name (`told-apart.ts`).

import type { WorkspaceOperation } from '../log/core.js';
import { timeOfClock } from '../log/edit-clocks.js';
import { localTime } from './device-time.js';

/** Earlier versions only counted changes. Read as times, their clocks name the first hours of 2026. */
const FIRST_TIME = Date.UTC(2026, 0, 2);

/** Takes the record's edits, the first one first. Empty when they don't tell. */
export function whenMade([first]: readonly WorkspaceOperation[]): string {
  const time = timeOfClock(first?.clock ?? 0);
  return time < FIRST_TIME ? '' : `made ${localTime(time)}`;
}
