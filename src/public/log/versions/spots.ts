// Where the slots of a text stand: in one list for all versions. Each version shows some of them, in the same order.

import type { Effort } from './changed-lines.js';
import type { IsSeen, Slot, Spot } from './shown-lines.js';

/** What the first slot stands below. */
export const newList = (): Spot => ({
  slot: undefined,
  by: -1,
  above: undefined,
  next: undefined,
  order: 0,
});

/** The last spot of what others have put below the same one meanwhile, with all below that. */
function lastOfOthers(above: Spot, isSeen: IsSeen, effort: Effort): Spot {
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
  above: Spot,
  slot: Slot,
  by: number,
  isSeen: IsSeen,
  effort: Effort,
): Spot {
  const last = lastOfOthers(above, isSeen, effort);
  const { next } = last;
  const order = next ? (last.order + next.order) / 2 : last.order + 1;
  const spot: Spot = { slot, by, above, next, order };
  last.next = spot;
  slot.spots.push(spot);
  // No number is left between the two.
  if (order === last.order || order === next?.order) renumber(spot, last.order);
  return spot;
}
