// A task's day and status, which the editor asks about together: whoever puts a task off until tomorrow changes only its
// date, and whoever completes it only its status, and tomorrow's would be done already.

import { isFinished } from '../../common/finished.js';
import type { Texts } from '../../ui/drafts.js';
import type { OpenEdit } from '../../ui/open-edit.js';

/** The field that stands for both in a question. */
export const DAY_AND_STATUS = 'day and status';

const textOf = ({ date = '', status = '' }: Texts): string => `${date}\n${status}`;

/** The fields that such a text stands for. */
export function dayAndStatusIn(text: string): Texts {
  const [date = '', status = ''] = text.split('\n');
  return { date, status };
}

/** Puts the two into one field where the member has changed one of them and somebody else the other. */
export function withDayAndStatus(edit: OpenEdit): OpenEdit {
  const { changes, before, now } = edit;
  const { date, status, ...others } = changes;
  const isAbout = date !== undefined || status !== undefined;
  const isOthers = (name: string): boolean => !(name in changes) && now[name] !== before[name];
  // A date that was removed puts nothing off, nor does the one on which somebody has completed the task.
  const isPutOff = Boolean(date ?? now.date) && date !== now.date;
  if (!isAbout || !isPutOff || !isFinished(status ?? now.status)) return edit;
  if (!['date', 'status'].some(isOthers)) return edit;
  return {
    changes: { ...others, [DAY_AND_STATUS]: textOf({ ...before, ...changes }) },
    before,
    now: { ...now, [DAY_AND_STATUS]: textOf(now) },
  };
}

/** Puts the chosen day and status back into their fields, as far as they aren't stored yet. */
export function inTheirFields(merged: Texts, now: Texts): Texts {
  const { [DAY_AND_STATUS]: chosen, ...changes } = merged;
  if (chosen === undefined) return merged;
  const isNew = ([name, text]: readonly [string, string]): boolean => text !== (now[name] ?? '');
  return {
    ...changes,
    ...Object.fromEntries(Object.entries(dayAndStatusIn(chosen)).filter(isNew)),
  };
}
