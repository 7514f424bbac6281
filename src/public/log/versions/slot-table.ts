// The slots of a field, with all that was ever put into them. They stand in one list for all versions. Each version shows
// some of them, in the same order.

import { addTo } from '../../common/groups.js';
import type { Ancestry } from './ancestry.js';
import { lookupIn, type Places } from './places.js';
import { sameIn } from './written-fields.js';

/** What an edit has put into a slot. */
export interface Line {
  /** Null where the line was removed. */
  readonly text: string | null;
  /** The place of that edit, and of the one that wrote the text first: whoever decides for a text writes none. */
  readonly by: number;
  readonly writer: number;
  /** What stood there before, and was seen. */
  readonly after: readonly Line[];
  /** The edits that have put something else into the slot. */
  readonly replacedBy: number[];
  /** The first decision by which its own writer has left it to another line. */
  leftBy?: number;
}

/** Where a slot stands from an edit on. */
export interface Spot {
  readonly slot: Slot | undefined;
  readonly by: number;
  /** Below which one its writer has put it. */
  readonly above: Spot | undefined;
  next: Spot | undefined;
  /** Greater than that of all before it. */
  order: number;
}

export interface Slot {
  /** In the order of their edits. */
  readonly lines: Line[];
  /** Those that no edit has replaced. */
  latest: readonly Line[];
  readonly spots: Spot[];
  /** For a line that stood there already, against some others. */
  readonly decisions: {
    readonly by: number;
    readonly line: Line;
    readonly instead: readonly Line[];
  }[];
}

export type SlotTable = ReturnType<typeof newTable>;

/** All edits before the place `from` count as known to everybody. */
export const newTable = (field: string, from: number, ancestry: Ancestry) => ({
  field,
  from,
  ancestry,
  isSame: sameIn(field),
  effort: { left: 0 },
  /** The edits that have written the field. */
  written: 0n,
  /** What the first slot stands below. */
  top: { slot: undefined, by: -1, above: undefined, next: undefined, order: 0 } as Spot,
  slots: [] as Slot[],
  /** Those in which a text ever stood. */
  slotsWith: new Map<string | null, Slot[]>(),
  /** In which slots each edit has put or moved something. */
  touched: new Map<number, Slot[]>(),
});

export type IsSeen = (place: number) => boolean;

export function seenIn({ from, written }: SlotTable, places: Places): IsSeen {
  if ((written & ~places) === 0n) return () => true;
  const isIn = lookupIn(places);
  return (place) => place < from || isIn(place);
}

export function newSlot({ slots, slotsWith }: SlotTable, ...lines: readonly Line[]): Slot {
  const slot: Slot = { lines: [...lines], latest: lines, spots: [], decisions: [] };
  slots.push(slot);
  for (const { text } of lines) addTo(slotsWith, text, slot);
  return slot;
}

export function addLine({ slotsWith, touched }: SlotTable, slot: Slot, line: Line): void {
  for (const { replacedBy } of line.after) replacedBy.push(line.by);
  slot.latest = [...slot.latest.filter((each) => !line.after.includes(each)), line];
  slot.lines.push(line);
  addTo(touched, line.by, slot);
  if (slotsWith.get(line.text)?.at(-1) !== slot) addTo(slotsWith, line.text, slot);
}

/** The last spot of what others have put below the same one meanwhile, with all below that. */
function lastOfOthers({ effort }: SlotTable, above: Spot, isSeen: IsSeen): Spot {
  const passed = new Set([above]);
  let last = above;
  for (let { next } = last; next && !isSeen(next.by); { next } = last) {
    if (!next.above || !passed.has(next.above)) break;
    passed.add(next);
    last = next;
  }
  effort.left -= passed.size;
  return last;
}

function renumber(first: Spot, before: number): void {
  let order = before;
  for (let spot: Spot | undefined = first; spot; spot = spot.next) spot.order = order += 1;
}

/** Lets a slot stand below a spot. Of what several have put there at once, the earliest comes first. */
export function standBelow(
  table: SlotTable,
  above: Spot,
  slot: Slot,
  by: number,
  isSeen: IsSeen,
): Spot {
  const last = lastOfOthers(table, above, isSeen);
  const { next } = last;
  const order = next ? (last.order + next.order) / 2 : last.order + 1;
  const spot: Spot = { slot, by, above, next, order };
  last.next = spot;
  slot.spots.push(spot);
  // No number is left between the two.
  if (order === last.order || order === next?.order) renumber(spot, last.order);
  return spot;
}
