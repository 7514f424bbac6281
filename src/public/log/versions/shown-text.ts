// A text as the lines that show. It can have thousands of them, and an edit mostly changes one. So what stays is
// neither looked at nor split.

import { type Hunk, sameLength } from './changed-lines.js';
import type { Line, Slot, Spot } from './shown-lines.js';
import { linesOf } from './written-fields.js';

export interface Shown {
  readonly slot: Slot;
  readonly spot: Spot;
  readonly line: Line;
  readonly text: string;
}

export interface ShownText {
  readonly shown: readonly Shown[];
  /** The length of each line, with its end. */
  readonly lengths: readonly number[];
  readonly text: string;
}

export const NO_LINES: ShownText = { shown: [], lengths: [], text: '' };

function lengthOf(lengths: readonly number[], from: number, to: number): number {
  let sum = 0;
  for (let line = from; line < to; line += 1) sum += lengths[line] ?? 0;
  return sum;
}

function joinLines(
  { shown, lengths, text }: ShownText,
  from: number,
  to: number,
  lines: readonly Shown[],
): string {
  const parts = lines.map((line) => line.text);
  if (from > 0) parts.unshift(text.slice(0, lengthOf(lengths, 0, from) - 1));
  if (to < shown.length) parts.push(text.slice(lengthOf(lengths, 0, to)));
  return parts.join('\n');
}

/** The same text with other lines from one place up to another. */
export function replaceLines(
  before: ShownText,
  from: number,
  to: number,
  lines: readonly Shown[],
  text = joinLines(before, from, to, lines),
): ShownText {
  const sizes = lines.map((line) => line.text.length + 1);
  return {
    text,
    shown: before.shown.toSpliced(from, to - from, ...lines),
    lengths: before.lengths.toSpliced(from, to - from, ...sizes),
  };
}

/** At which place a spot is among those that show, or would be. */
function placeOf({ order }: Spot, shown: readonly Shown[]): number {
  let [from, to] = [0, shown.length];
  while (from < to) {
    const middle = (from + to) >> 1;
    if ((shown[middle]?.spot.order ?? order) < order) from = middle + 1;
    else to = middle;
  }
  return from;
}

/** The same text with another line in a slot, or with none. */
export function replaceSlot(text: ShownText, slot: Slot, next: Shown | undefined): ShownText {
  const old = slot.spots
    .map((spot) => placeOf(spot, text.shown))
    .find((place) => text.shown[place]?.slot === slot);
  const others = old === undefined ? text : replaceLines(text, old, old + 1, []);
  const place = next ? placeOf(next.spot, others.shown) : 0;
  return next ? replaceLines(others, place, place, [next]) : others;
}

/** Where a text differs from an earlier one. */
export function changedPart({ lengths, text }: ShownText, after: string, field: string): Hunk {
  const shorter = Math.min(text.length, after.length);
  const start = sameLength(text, after, shorter, false);
  const end = sameLength(text, after, shorter - start, true);
  const lengthAt = (line: number): number => lengths[line] ?? 0;
  let [from, head, to, tail] = [0, 0, lengths.length, 0];
  for (; from < to && head + lengthAt(from) <= start; from += 1) head += lengthAt(from);
  for (; from < to && tail + lengthAt(to - 1) <= end; to -= 1) tail += lengthAt(to - 1);
  const part = after.slice(head, after.length - tail);
  return { from, to, lines: head + tail > 0 ? part.split('\n') : linesOf(part, field) };
}
