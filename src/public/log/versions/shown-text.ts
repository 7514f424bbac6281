// What a version shows, line by line. A text can have thousands of them, and an edit mostly changes one. So what stays is
// neither looked at nor split.

import { type Hunk, sameLength } from './changed-lines.js';
import { type Places, placesIn } from './places.js';
import { choose } from './shown-lines.js';
import { type Line, type Slot, type SlotTable, type Spot, seenIn } from './slot-table.js';
import { linesOf } from './written-fields.js';

/** The steps that it costs to look at a line or an edit, and how many lines are copied in one step. */
export const STEPS_EACH = 10;
const COPIED_AT_ONCE = 32;
export const stepsToCopy = ({ shown }: Version): number =>
  STEPS_EACH + shown.length / COPIED_AT_ONCE;

export interface Shown {
  readonly slot: Slot;
  readonly spot: Spot;
  readonly line: Line;
  readonly text: string;
}

/** What somebody had before them who had seen some edits. */
export interface Version {
  readonly seen: Places;
  readonly text: string;
  readonly shown: readonly Shown[];
  /** The length of each line, with its end. */
  readonly lengths: readonly number[];
  /** Where its writer saw something else, since they may not have known of a line that still stands there. */
  readonly unsure: readonly Slot[];
}

export const NO_TEXT: Version = { seen: 0n, text: '', shown: [], lengths: [], unsure: [] };

function lengthOf(lengths: readonly number[], from: number, to: number): number {
  let sum = 0;
  for (let line = from; line < to; line += 1) sum += lengths[line] ?? 0;
  return sum;
}

function joinLines(
  { shown, lengths, text }: Version,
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
  before: Version,
  from: number,
  to: number,
  lines: readonly Shown[],
  text = joinLines(before, from, to, lines),
): Version {
  const sizes = lines.map((line) => line.text.length + 1);
  return {
    ...before,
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

/** At which place a slot is among those that show; undefined if it doesn't. */
export const placeIn = (shown: readonly Shown[], slot: Slot): number | undefined =>
  slot.spots.map((spot) => placeOf(spot, shown)).find((place) => shown[place]?.slot === slot);

/** What shows to whoever has seen other edits, and with other lines in some slots. */
export function versionOf(
  table: SlotTable,
  similar: Version,
  seen: Places,
  instead: ReadonlyMap<Slot, Line> = new Map(),
): Version {
  const { touched, effort } = table;
  const edits = placesIn(similar.seen ^ seen);
  const changed = edits.flatMap((by) => touched.get(by) ?? []);
  const isSeen = seenIn(table, seen);
  let version: Version = { ...similar, seen, unsure: [] };
  effort.left -= STEPS_EACH * (1 + edits.length);
  for (const slot of new Set([...changed, ...similar.unsure, ...instead.keys()])) {
    effort.left -= stepsToCopy(version);
    if (effort.left < 0) break;
    const spot = slot.spots.findLast(({ by }) => isSeen(by));
    const line = instead.get(slot) ?? choose(slot, isSeen, table)?.shown;
    const old = placeIn(version.shown, slot);
    if (old !== undefined) version = replaceLines(version, old, old + 1, []);
    if (!spot || typeof line?.text !== 'string') continue;
    const place = placeOf(spot, version.shown);
    version = replaceLines(version, place, place, [{ slot, spot, line, text: line.text }]);
  }
  return version;
}

/** Where a text differs from an earlier one. */
export function changedPart({ lengths, text }: Version, after: string, field: string): Hunk {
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
