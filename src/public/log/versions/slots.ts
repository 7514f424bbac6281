// A text as its lines. Each line keeps a slot, also where it is moved. Whoever changes a line puts the next text into
// its slot, and whoever removes it puts nothing there. So an edit is compared only with the text from which it was
// made. What a version shows, which lines are contested and who wrote them all follow from the edits in it.
//
// To follow it, begin with `takeIn`: it finds the text from which an edit was made (`shown-text.ts`), and puts what has
// changed in it into the slots (`write-lines.ts`). `shown-lines.ts` says which line of a slot shows.

import { textOf } from '../../common/text.js';
import type { WorkspaceOperation } from '../core.js';
import type { Ancestry } from './ancestry.js';
import { isDecision, isMerge, isOfKind } from './edit-ids.js';
import { has, lastOf, only, type Places } from './places.js';
import { type Contest, contestsIn } from './shown-lines.js';
import { STEPS_EACH, type Version, versionOf } from './shown-text.js';
import { type Line, newTable, type Slot, seenIn } from './slot-table.js';
import { begin, decide, write } from './write-lines.js';
import { withLineEnds } from './written-fields.js';

export type Slots = ReturnType<typeof slotsFrom>;

/** Work that takes long in a note that was written for years. Whoever does it can pause after each step. */
export type Pausable<Result> = Generator<null, Result, undefined>;

/** What a field shows after some edits. */
type TextAt = (places: Places) => string;

/** So many versions are kept: the last two of each of three people who write at once. */
const MOST_RECENT = 6;

/** What has become of a field from a place on. All that stands before counts as known to everybody. */
function slotsFrom(from: number, field: string, start: string, ancestry: Ancestry) {
  const table = newTable(field, from, ancestry);
  const { effort } = table;
  /** What the latest edits have made of the text, and what they were made from. Most new ones are made from these. */
  let recent: readonly [Version, ...Version[]] = [begin(table, withLineEnds(start, field))];

  const recentWith = (seen: Places): Version | undefined =>
    recent.find((version) => version.seen === seen);
  const findVersion = (seen: Places, instead?: ReadonlyMap<Slot, Line>): Version =>
    versionOf(table, recentWith(seen) ?? recent[0], seen, instead);

  function takeIn(by: number, textAt: TextAt): void {
    const { edits, seenBy, surelySeenBy } = table.ancestry;
    const edit = edits[by] as WorkspaceOperation;
    // Merges of an earlier version had to choose. What they left as it was also counts as written.
    const { [field]: value = isOfKind(edit, 'formerMerge') && textAt(seenBy(by)) } =
      edit.patch ?? {};
    if (seenBy(by) === 0n || edit.deleted || value === false) return;
    const text = withLineEnds(textOf(value), field);
    const seen = seenBy(by) & table.written;
    table.written |= only(by);
    const known = recentWith(seen) ?? findVersion(seen);
    const others = recent.filter((version) => version.seen !== seen).slice(0, MOST_RECENT - 2);
    // Nobody means to replace what they may not have seen, and a merge is nobody's.
    const isMeant = (line: Line): boolean =>
      !isMerge(edit) && (line.by < from || has(surelySeenBy(by), line.by));
    // Where both texts are too long together, a merge leaves the later one as it is. All else in it is nobody else's.
    const isLater = isMerge(edit) && text === textAt(seenBy(by) & ~only(by));
    const [sender, isSeen] = [isLater ? lastOf(seen) : by, seenIn(table, seen | only(by))];
    const decides = isDecision(edit);
    const writing = { table, by, sender, isSeen, isMeant, isBack: decides || isMerge(edit) };
    if (decides) decide(writing, known, text);
    const before = decides ? findVersion(seen | only(by)) : known;
    recent = [write(writing, before, text), known, ...others];
  }

  /** The places that are taken in. */
  const done: number[] = [];
  /** What taking them in has cost, without what others have asked meanwhile, and what that may cost each time. */
  let spent = STEPS_EACH * table.slots.length;
  let most = 0;

  return {
    from,
    /** The text of a version, or the same with other lines in some slots. */
    textIn(seen: Places, instead?: ReadonlyMap<Slot, Line>): string {
      effort.left = most;
      return findVersion(seen & table.written, instead).text;
    },
    contestsIn(seen: Places): readonly Contest[] {
      effort.left = most;
      return contestsIn(table, seen);
    },
    /** Takes in the edits that have come since. False where that isn't possible, or takes more than so many steps. */
    *take(ancestry: Ancestry, textAt: TextAt, mostSteps: number): Pausable<boolean> {
      const order = ancestry.order.filter((place) => place >= from);
      const isLater =
        table.ancestry.edits.every((edit, place) => edit === ancestry.edits[place]) &&
        done.every((place, at) => place === order[at]);
      if (!isLater) return false;
      table.ancestry = ancestry;
      most = mostSteps;
      effort.left = most - spent;
      for (const place of order.slice(done.length)) {
        if (effort.left <= 0) break;
        done.push(place);
        takeIn(place, textAt);
        spent = most - effort.left;
        yield null;
        effort.left = most - spent;
      }
      if (spent >= most) return false;
      // Whoever opens the record reads all of it.
      effort.left = most;
      findVersion(table.written);
      return effort.left > 0;
    },
  };
}

/**
 * An editor could write any number of edits. Where a record takes more steps than that, its earlier edits count as
 * known to everybody. Each field has the share with which it was written, and enough for a few edits.
 */
const MOST_STEPS = 500_000;
const LEAST_STEPS = 500;

/** What all edits of a record have made of a field. To go on from what the first of them had made is faster. */
export function* slotsOf(
  ancestry: Ancestry,
  field: string,
  textAt: TextAt,
  share: number,
  before: Slots | undefined,
): Pausable<Slots> {
  const { common, edits } = ancestry;
  let most = LEAST_STEPS + MOST_STEPS * share;
  if (before?.from === common && (yield* before.take(ancestry, textAt, most))) return before;
  for (let from = common; ; most /= 4) {
    const slots = slotsFrom(from, field, textAt(only(from) - 1n), ancestry);
    if (from === edits.length || (yield* slots.take(ancestry, textAt, most))) return slots;
    from += Math.ceil((7 * (edits.length - from)) / 8);
    yield null;
  }
}
