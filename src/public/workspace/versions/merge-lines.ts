// The node runs this module too.

// Merges two versions of a text that were made from the same one, line by line.

import { type Hunk, hunksOf, type Lines } from './changed-lines.js';

const isAddition = ({ from, to }: Hunk): boolean => from === to;

/** Two who correct a line alike mean one change. Two who add the same line mean two, such as two payments. */
const isSameChange = (one: Hunk, other: Hunk): boolean =>
  !isAddition(one) &&
  one.from === other.from &&
  one.to === other.to &&
  one.lines.join('\n') === other.lines.join('\n');

const overlaps = (one: Hunk, other: Hunk): boolean => one.from < other.to && other.from < one.to;

/**
 * Both versions in one. Null where the same line has become two different ones, which only a person can decide; or that
 * of the version which `prevails` counts there. What both have added at one place stands one below the other.
 */
export function mergeLines(
  before: Lines,
  first: Lines,
  second: Lines,
  prevails?: 'first' | 'second',
): Lines | null {
  const [ours, theirs] = [hunksOf(before, first), hunksOf(before, second)];
  const isOpposed = (hunk: Hunk, others: readonly Hunk[]): boolean =>
    others.some((other) => overlaps(hunk, other) && !isSameChange(hunk, other));
  if (!prevails && ours.some((hunk) => isOpposed(hunk, theirs))) return null;
  /** What one version adds to all that the other one has changed. */
  const besides = (others: readonly Hunk[]) => (hunk: Hunk) =>
    !isOpposed(hunk, others) && !others.some((other) => isSameChange(hunk, other));
  const hunks =
    prevails === 'first'
      ? [...ours, ...theirs.filter(besides(ours))]
      : [...ours.filter(besides(theirs)), ...theirs];
  hunks.sort((one, other) => one.from - other.from || one.to - other.to);
  const merged: string[] = [];
  let next = 0;
  for (const { from, to, lines } of hunks) {
    merged.push(...before.slice(next, from), ...lines);
    next = to;
  }
  return [...merged, ...before.slice(next)];
}
