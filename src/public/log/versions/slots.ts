// A text as its lines. Each line keeps a slot, also where it is moved. Whoever changes a line puts the next text into its
// slot, and whoever removes it puts nothing there. So an edit is compared only with the text from which it was made, and
// what a version shows, which lines are contested and who wrote them all follow from the edits in it.

import { textOf } from '../../common/text.js';
import type { WorkspaceOperation } from '../core.js';
import { type Ancestry, has, isMerge, isOfKind, lastOf, only, type Places } from './ancestry.js';
import { hunksOf, pairLines } from './changed-lines.js';
import { isSame, linesOf } from './written-fields.js';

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
}

/** Where a slot stands from an edit on. */
interface Spot {
  readonly slot: Slot | undefined;
  readonly by: number;
  readonly above: Spot | undefined;
  next: Spot | undefined;
}

export interface Slot {
  readonly lines: Line[];
  readonly spots: Spot[];
  /** The decisions for a line that stood there already. */
  readonly kept: {
    readonly by: number;
    readonly line: Line;
    readonly instead: readonly Line[];
  }[];
}

interface Shown {
  readonly slot: Slot;
  readonly spot: Spot;
  readonly line: Line;
}

/** What shows in a slot, and what had to give way, although the writer of the other line hadn't seen it. */
export interface Contest {
  readonly slot: Slot;
  readonly shown: Line;
  /** The latest first. Each line was written on the one after it. */
  readonly hidden: readonly (readonly Line[])[];
}

export interface Slots {
  /** The text of a version, or the same with other lines in some slots. */
  textIn(seen: Places, instead?: ReadonlyMap<Slot, Line>): string;
  contestsIn(seen: Places): readonly Contest[];
  /** Takes in what has come after the edits that are in it. Tells whether it could, and whether that isn't too much. */
  take(ancestry: Ancestry, textAt: TextAt): boolean;
}

/** What a field shows after some edits. */
type TextAt = (places: Places) => string;

type IsSeen = (place: number) => boolean;

/** A line with all on which it was written, the latest first. */
function pathTo(end: Line): ReadonlySet<Line> {
  const path = new Set([end]);
  for (const line of path) for (const earlier of line.after) path.add(earlier);
  return path;
}

/** So many lines are kept apart. An editor could replace all lines of a long text again and again. */
const MOST_LINES = 40_000;
/** So many texts of one slot stand against each other. Once some of them are decided on, the earlier ones show. */
const MOST_STANDING = 20;
/** To read so many lines takes as long as to change one, and so does it to go back so many changes. */
const READ_AT_ONCE = 128;
const PASSED_AT_ONCE = 8;

/** What has become of a field from a place on. All that stands before counts as known to everybody. */
function slotsFrom(from: number, field: string, start: string): Slots {
  let [edits, seenBy]: [Ancestry['edits'], Ancestry['seenBy']] = [[], () => 0n];
  const top: Spot = { slot: undefined, by: from - 1, above: undefined, next: undefined };
  /** The slots into which two have put something without knowing of each other. */
  const contested = new Set<Slot>();
  let left = MOST_LINES;

  /** To look places up in a large number one by one would be slow. */
  function lookUp(seen: Places): IsSeen {
    const bits = seen.toString(2);
    return (place) => place < from || bits[bits.length - 1 - place] === '1';
  }

  const isSameLine = (one: string | null, other: string | null): boolean =>
    one === other || (one !== null && other !== null && isSame(field, one, other));

  /** What nobody has replaced. */
  const standingIn = ({ lines }: Slot, isSeen: IsSeen): readonly Line[] =>
    lines
      .filter(({ by, replacedBy }) => isSeen(by) && !replacedBy.some(isSeen))
      .slice(-MOST_STANDING);

  /** The latest line shows. But who has only removed a line, or taken back their own, gives way to what they hadn't seen. */
  function lookAt(slot: Slot, isSeen: IsSeen): Contest | undefined {
    const standing = standingIn(slot, isSeen);
    const last = standing.at(-1);
    if (!last || standing.length === 1) return last && { slot, shown: last, hidden: [] };
    const paths = standing.map(pathTo);
    for (const { size } of paths) left -= size / PASSED_AT_ONCE;
    const common = [...pathTo(last)].find((line) => paths.every((path) => path.has(line)));
    const isNews = ({ text }: Line): boolean =>
      text !== null && !isSameLine(text, common?.text ?? null);
    const news = new Set(standing.filter(isNews));
    const isGone = (line: Line): boolean =>
      standing.some((other) => !news.has(other) && has(seenBy(other.by), line.by));
    const shown = standing.findLast((line) => news.has(line) && !isGone(line)) ?? last;
    const known = pathTo(shown);
    const hidden = paths.map((path) =>
      [...path].filter((line) => !known.has(line) && isNews(line)),
    );
    return { slot, shown, hidden: hidden.filter(({ length }) => length > 0).reverse() };
  }

  function shownIn(seen: Places, instead?: ReadonlyMap<Slot, Line>): readonly Shown[] {
    const isSeen = lookUp(seen);
    const shown: Shown[] = [];
    for (let spot = top.next; spot; spot = spot.next) {
      const { slot, by } = spot;
      if (!slot || !isSeen(by)) continue;
      const isLeft = slot.spots.length > 1 && slot.spots.findLast((at) => isSeen(at.by)) !== spot;
      const line = isLeft ? undefined : (instead?.get(slot) ?? lookAt(slot, isSeen)?.shown);
      if (line && line.text !== null) shown.push({ slot, spot, line });
    }
    return shown;
  }

  /** Of what several have put below one line at once, the earliest comes first. */
  function place(slot: Slot, by: number, above: Spot, isSeen: IsSeen): Spot {
    const passed = new Set([above]);
    let last = above;
    while (last.next && !isSeen(last.next.by) && passed.has(last.next.above ?? top)) {
      last = last.next;
      passed.add(last);
    }
    const spot = { slot, by, above, next: last.next };
    last.next = spot;
    slot.spots.push(spot);
    return spot;
  }

  function contestsIn(seen: Places): readonly Contest[] {
    const isSeen = lookUp(seen);
    return [...contested].flatMap((slot) => lookAt(slot, isSeen) ?? []);
  }

  let last = top;
  for (const text of linesOf(start, field)) {
    const line = { text, by: from - 1, writer: from - 1, after: [], replacedBy: [] };
    last = place({ lines: [line], spots: [], kept: [] }, from - 1, last, () => true);
  }

  let written: Places = 0n;
  /** What the last edit had made of the text. Most are made from that one. */
  let known = { seen: written, shown: shownIn(written) };
  let done = from;

  function takeIn(by: number, { parentsOf, surelySeenBy }: Ancestry, textAt: TextAt): void {
    const edit = edits[by] as WorkspaceOperation;
    // Merges of an earlier version had to choose. What they left as it was also counts as written.
    const hasChosen = isOfKind(edit, 'conflict') && contested.size > 0;
    const { [field]: text = hasChosen && textAt(seenBy(by)) } = edit.patch ?? {};
    if (seenBy(by) === 0n || edit.deleted || text === false) return;
    const seen = seenBy(by) & written;
    const isSeen = seen === written ? () => true : lookUp(seen);
    written |= only(by);
    let before = known.seen === seen ? known.shown : shownIn(seen);
    const isDecision = isOfKind(edit, 'resolution');

    function put(slot: Slot, line: Line | undefined, text: string | null): Line {
      const standing = standingIn(slot, isSeen);
      // Nobody means to replace what they may not have seen, and a merge is nobody's.
      const isMeant = (each: Line): boolean =>
        !isMerge(edit) && (each.by < from || has(surelySeenBy(by), each.by));
      const isReplaced = (each: Line): boolean =>
        each === line || [line?.text, text].some((other) => isSameLine(each.text, other ?? null));
      const after = standing.filter((each) => isReplaced(each) && isMeant(each));
      after.sort((one, other) => Number(other === line) - Number(one === line));
      if (after.length < standing.length || after.some(({ replacedBy }) => replacedBy.length > 0))
        contested.add(slot);
      for (const { replacedBy } of after) replacedBy.push(by);
      const chosen =
        (isDecision || isMerge(edit)) &&
        slot.lines.findLast((each) => isSeen(each.by) && each.text === text);
      const writer = chosen ? chosen.writer : isMerge(edit) ? lastOf(seen) : by;
      const next = { text, by, writer, after, replacedBy: [] };
      slot.lines.push(next);
      return next;
    }

    const lines = linesOf(textOf(text), field);
    /** A decision names the edit of a text that had to give way, or the merge that had to choose. */
    function decide(): void {
      const about = parentsOf(by)?.at(-1) ?? by;
      const merged = isMerge(edits[about] ?? edit) ? parentsOf(about) : undefined;
      const named = merged?.reduce((all, place) => all ^ seenBy(place), 0n) ?? only(about);
      let isBack = true;
      for (const { slot, shown, hidden } of contestsIn(seen)) {
        const instead = hidden.flatMap((branch) => {
          const at = branch.findIndex((line) => has(named, line.by));
          return at === -1 ? [] : branch.slice(at);
        });
        const chosen = instead[0]?.text ?? null;
        const isOther = chosen !== null && !before.some(({ line }) => line.text === chosen);
        if (isOther && lines.includes(chosen)) put(slot, shown, chosen);
        else if (instead.length > 0) slot.kept.push({ by, line: shown, instead });
        isBack &&= instead.length === 0;
      }
      // It had been deleted, and whoever brings it back means it now.
      for (const { slot, line } of isBack ? before : [])
        if (line.by === about) put(slot, line, line.text);
      before = shownIn(seen | only(by));
    }
    if (isDecision) decide();
    const hunks = hunksOf(
      before.map(({ line }) => line.text ?? ''),
      lines,
    );
    const gone = hunks.flatMap(({ from: first, to }, hunk) =>
      before.slice(first, to).map((old, at) => ({ old, hunk, at, text: old.line.text ?? '' })),
    );
    const news = hunks.map((each, hunk) => each.lines.map((text) => ({ hunk, text })));
    left -= gone.length + news.flat().length + lines.length / READ_AT_ONCE;
    if (left < 0) return;
    // A text of a single line, such as a title, has become another one.
    const isWhole = before.length === 1 && lines.length === 1;
    const pairs = isWhole
      ? new Map(news.flat().map((line) => [line, gone[0]]))
      : pairLines(gone, news.flat());
    const shown = [...before];
    for (const [index, { from: first, to }] of [...hunks.entries()].reverse()) {
      let [above, at] = [before[first - 1]?.spot ?? top, -1];
      const changed = news[index]?.map((each): Shown => {
        const { old, hunk, at: was } = pairs.get(each) ?? {};
        const slot = old?.slot ?? { lines: [], spots: [], kept: [] };
        const line = old?.line.text === each.text ? old.line : put(slot, old?.line, each.text);
        const stays = hunk === index && was !== undefined && was > at;
        if (stays) at = was;
        above = stays && old ? old.spot : place(slot, by, above, isSeen);
        return { slot, line, spot: above };
      });
      shown.splice(first, to - first, ...(changed ?? []));
    }
    const stay = new Set(pairs.values());
    for (const each of gone) if (!stay.has(each)) put(each.old.slot, each.old.line, null);
    known = { seen: seen | only(by), shown };
  }

  return {
    contestsIn,
    textIn: (seen, instead) =>
      shownIn(seen, instead)
        .map(({ line }) => line.text)
        .join('\n'),
    take(ancestry, textAt) {
      const isLater = edits.every((edit, place) => edit === ancestry.edits[place]);
      if (!isLater || (edits.length > 0 && from > ancestry.common)) return false;
      ({ edits, seenBy } = ancestry);
      for (; done < edits.length && left >= 0; done += 1) takeIn(done, ancestry, textAt);
      return left >= 0;
    },
  };
}

/** What all edits of a record have made of a field. To go on from what the first of them had made is faster. */
export function slotsOf(
  ancestry: Ancestry,
  field: string,
  textAt: TextAt,
  before: Slots | undefined,
): Slots {
  const { common, edits } = ancestry;
  if (before?.take(ancestry, textAt)) return before;
  for (let from = common; ; from += Math.ceil((3 * (edits.length - from)) / 4)) {
    const slots = slotsFrom(from, field, textAt(only(from) - 1n));
    if (slots.take(ancestry, textAt)) return slots;
  }
}
