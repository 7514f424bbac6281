// A text as its lines. Each line keeps a slot, also where it is moved. Whoever changes a line puts the next text into
// its slot, and whoever removes it puts nothing there. So an edit is compared only with the text from which it was
// made. What a version shows, which lines are contested and who wrote them all follow from the edits in it.
//
// To follow it, begin with `takeIn`: it finds the text from which an edit was made (`versionOf`), has `write` compare
// the two, and `put` notes each changed line in its slot. `shown-lines.ts` says which line of a slot shows.

import { textOf } from '../../common/text.js';
import type { WorkspaceOperation } from '../core.js';
import {
  type Ancestry,
  has,
  isAbout,
  isMerge,
  isOfKind,
  lastOf,
  lookupIn,
  only,
  type Places,
  placesIn,
} from './ancestry.js';
import { type Successor, successorsOf } from './changed-lines.js';
import {
  type Contest,
  contestIn,
  type IsSeen,
  type Line,
  lineIn,
  pathTo,
  type Slot,
  type Spot,
  standingIn,
} from './shown-lines.js';
import {
  changedPart,
  NO_LINES,
  replaceLines,
  replaceSlot,
  type Shown,
  type ShownText,
} from './shown-text.js';
import { newList, standBelow } from './spots.js';
import { linesOf, sameIn, withLineEnds } from './written-fields.js';

export type { Contest, Line, Slot } from './shown-lines.js';

export interface Slots {
  /** All edits before this place count as known to everybody. */
  readonly from: number;
  /** The text of a version, or the same with other lines in some slots. */
  textIn(seen: Places, instead?: ReadonlyMap<Slot, Line>): string;
  contestsIn(seen: Places): readonly Contest[];
  /** Takes in the edits that have come since. False where that isn't possible, or takes more than so many steps. */
  take(ancestry: Ancestry, textAt: TextAt, mostSteps: number): Pausable<boolean>;
}

/** Work that takes long in a note that was written for years. Whoever does it can pause after each step. */
export type Pausable<Result> = Generator<null, Result, undefined>;

/** What a field shows after some edits. */
type TextAt = (places: Places) => string;

/** What a version shows. */
interface Version extends ShownText {
  readonly seen: Places;
  /** Where its writer saw something else, since they may not have known of a line that still stands there. */
  readonly unsure: readonly Slot[];
}

/** An edit that is taken in, and what its writer had seen. */
interface Writing {
  readonly edit: WorkspaceOperation;
  readonly by: number;
  /** The edit that counts as the one which wrote what is new in it. */
  readonly sender: number;
  readonly seen: Places;
  readonly isSeen: IsSeen;
  /** Whether its writer means to replace a line that stood there. */
  readonly isMeant: (line: Line) => boolean;
}

/** So many versions are kept: the last two of each of three people who write at once. */
const MOST_RECENT = 6;
/** The steps it costs to look at a line or an edit, and to change one; and how many lines are copied in one step. */
const STEPS_EACH = 10;
const STEPS_TO_CHANGE = 30;
const COPIED_AT_ONCE = 32;

/** What has become of a field from a place on. All that stands before counts as known to everybody. */
function slotsFrom(from: number, field: string, start: string): Slots {
  let [edits, seenBy]: [Ancestry['edits'], Ancestry['seenBy']] = [[], () => 0n];
  /** The edits that have written the field. */
  let written: Places = 0n;
  const slots: Slot[] = [];
  /** Those in which a text ever stood. */
  const slotsWith = new Map<string | null, Slot[]>();
  /** In which slots each edit has put or moved something. */
  const touched = new Map<number, Slot[]>();
  const top = newList();
  const effort = { left: 0 };
  const isSame = sameIn(field);
  const reading = { field, effort, isSame, seenBy: (place: number) => seenBy(place) };

  function seenIn(places: Places): IsSeen {
    if ((written & ~places) === 0n) return () => true;
    const isIn = lookupIn(places);
    return (place) => place < from || isIn(place);
  }

  function noteText({ text }: Line, slot: Slot): void {
    const known = slotsWith.get(text);
    if (!known) slotsWith.set(text, [slot]);
    else if (known.at(-1) !== slot) known.push(slot);
  }

  function newSlot(...lines: readonly Line[]): Slot {
    const slot: Slot = { lines: [...lines], latest: lines, spots: [], decisions: [] };
    slots.push(slot);
    for (const line of lines) noteText(line, slot);
    return slot;
  }

  function firstVersion(): Version {
    let spot = top;
    const shown = linesOf(withLineEnds(start, field), field).map((text): Shown => {
      const line = { text, by: from - 1, writer: from - 1, after: [], replacedBy: [] };
      const slot = newSlot(line);
      spot = standBelow(spot, slot, from - 1, () => true, effort);
      return { slot, spot, line, text };
    });
    return { ...replaceLines(NO_LINES, 0, 0, shown), seen: 0n, unsure: [] };
  }

  /** What the latest edits have made of the text, and what they were made from. Most new ones are made from these. */
  let recent: readonly [Version, ...Version[]] = [firstVersion()];

  /** Changes a similar version where the two differ, since a text can have thousands of lines. */
  function versionOf(seen: Places, instead: ReadonlyMap<Slot, Line> = new Map()): Version {
    const similar = recent.find((version) => version.seen === seen) ?? recent[0];
    const edits = placesIn(similar.seen ^ seen);
    const changed = new Set([...edits.flatMap((by) => touched.get(by) ?? []), ...similar.unsure]);
    for (const slot of instead.keys()) changed.add(slot);
    const isSeen = seenIn(seen);
    let text: ShownText = similar;
    effort.left -= STEPS_EACH * (1 + edits.length);
    for (const slot of changed) {
      effort.left -= STEPS_EACH + text.shown.length / COPIED_AT_ONCE;
      if (effort.left < 0) break;
      const spot = slot.spots.findLast(({ by }) => isSeen(by));
      const line = instead.get(slot) ?? lineIn(slot, isSeen, reading);
      const { text: next = null } = line ?? {};
      const isShown = spot && line && next !== null;
      text = replaceSlot(text, slot, isShown ? { slot, spot, line, text: next } : undefined);
    }
    return { ...text, seen, unsure: [] };
  }

  function contestsIn(seen: Places): readonly Contest[] {
    const isSeen = seenIn(seen);
    effort.left -= slots.length;
    return slots.flatMap((slot) => contestIn(slot, isSeen, reading) ?? []);
  }

  /** Notes that an edit has put or moved something in a slot. */
  function touch(slot: Slot, by: number): void {
    const others = touched.get(by);
    if (others) others.push(slot);
    else touched.set(by, [slot]);
  }

  function place(slot: Slot, by: number, above: Spot, isSeen: IsSeen): Spot {
    touch(slot, by);
    return standBelow(above, slot, by, isSeen, effort);
  }

  /** Puts the next text, or nothing, where a line stands, if one does. `chosen` is the line that had this text. */
  function put(
    writing: Writing,
    slot: Slot,
    line: Line | undefined,
    text: string | null,
    chosen?: Line,
  ): Line {
    const { edit, by, sender, isSeen, isMeant } = writing;
    // A line can consist of what several have changed in it.
    const here = line ? [line, ...line.after] : [];
    const isReplaced = (each: Line): boolean =>
      here.includes(each) || [line?.text, text].some((other) => isSame(each.text, other ?? null));
    const replaced = standingIn(slot, isSeen, effort).filter(
      (each) => isReplaced(each) && isMeant(each),
    );
    replaced.sort((one, other) => Number(other === line) - Number(one === line));
    // Whoever puts back what had to give way decides against what stands there. `judge` finds out whether they may.
    const back = replaced.filter((each) => text !== null && isSame(each.text, text));
    const after = back.length > 0 ? back : replaced;
    for (const { replacedBy } of after) replacedBy.push(by);
    const isBack = isOfKind(edit, 'resolution') || isMerge(edit);
    // What stood there before the first edit has no writer.
    const isFormer = (each: Line): boolean =>
      each.writer >= 0 && isSeen(each.by) && each.text === text;
    const former = isBack && slot.lines.findLast(isFormer);
    const { writer } = chosen || former || { writer: sender };
    const next = { text, by, writer, after, replacedBy: [] };
    slot.lines.push(next);
    noteText(next, slot);
    touch(slot, by);
    slot.latest = [...slot.latest.filter((each) => !after.includes(each)), next];
    for (const each of replaced)
      if (!after.includes(each))
        slot.decisions.push({ by, line: next, instead: [...pathTo(each, pathTo(next))] });
    return next;
  }

  /**
   * Somebody has decided between two texts. Their edit names the one that brought the text which had to give way, or a
   * merge of an earlier version that had to choose.
   */
  function decide(writing: Writing, ancestry: Ancestry, before: Version, text: string): void {
    const { parentsOf, namesakesOf } = ancestry;
    const { edit, by } = writing;
    const about = parentsOf(by)?.at(-1) ?? by;
    const merged = isOfKind(edits[about] ?? edit, 'conflict') ? parentsOf(about) : undefined;
    const named = merged?.reduce((all, place) => all ^ seenBy(place), 0n) ?? namesakesOf(about);
    const lines = new Set(linesOf(text, field));
    let isBack = true;
    for (const { slot, shown, hidden } of contestsIn(before.seen)) {
      const instead = hidden.flatMap((branch) => {
        const at = branch.findIndex((line) => has(named, line.by) && isAbout(edit, line.text));
        return at === -1 ? [] : branch.slice(at);
      });
      const [chosen] = instead;
      const { text: other = null } = chosen ?? {};
      if (other !== null && lines.has(other)) put(writing, slot, shown, other, chosen);
      else if (instead.length > 0) slot.decisions.push({ by, line: shown, instead });
      isBack &&= instead.length === 0;
    }
    // It had been deleted, and whoever brings it back means it now.
    for (const { slot, line } of isBack ? before.shown : [])
      if (line.by === about) put(writing, slot, line, line.text);
  }

  /** The slot in which a line stood that somebody brings back. Others may do so, or have changed it, at the same moment. */
  function formerSlot(text: string, isFree: (slot: Slot) => boolean, isSeen: IsSeen) {
    if (text.trim() === '' || effort.left < 0) return undefined;
    return slotsWith.get(text)?.find((slot) => {
      effort.left -= 1;
      if (!isFree(slot)) return false;
      effort.left -= slot.lines.length;
      return slot.lines.some((line) => line.text === text && isSeen(line.by));
    });
  }

  /** Puts lines into their slots, one below the other. Of what stood there, all that became none of them is removed. */
  function putLines(
    writing: Writing,
    successors: readonly Successor<Shown>[],
    old: readonly Shown[],
    { shown, above }: { readonly shown: readonly Shown[]; readonly above: Spot },
  ): readonly Shown[] {
    const { by, isSeen } = writing;
    const gone = new Map(old.map(({ slot, line }) => [slot, line]));
    for (const { was } of successors) if (was) gone.delete(was.slot);
    const used = new Set<Slot>();
    let standing: Set<Slot> | undefined;
    const isFree = (slot: Slot): boolean => {
      standing ??= new Set(shown.map((each) => each.slot));
      return !used.has(slot) && (gone.has(slot) || !standing.has(slot));
    };
    let last = above;
    const lines = successors.map(({ text, was, isMoved }): Shown => {
      const slot = was?.slot ?? formerSlot(text, isFree, isSeen) ?? newSlot();
      const line =
        was?.text === text ? was.line : put(writing, slot, was?.line ?? gone.get(slot), text);
      if (!was) gone.delete(slot);
      used.add(slot);
      last = was && !isMoved ? was.spot : place(slot, by, last, isSeen);
      return { slot, spot: last, line, text };
    });
    for (const [slot, line] of gone) put(writing, slot, line, null);
    return lines;
  }

  /** Compares a text with the one from which it was made, and puts what has changed into the slots. */
  function write(writing: Writing, before: Version, text: string): Version {
    const { by, isSeen } = writing;
    const seen = writing.seen | only(by);
    if (text === before.text) return { ...before, seen };
    const { shown } = before;
    const { from: first, to, lines } = changedPart(before, text, field);
    effort.left -= STEPS_EACH + to - first + lines.length + shown.length / COPIED_AT_ONCE;
    if (effort.left < 0) return before;
    const old = shown.slice(first, to);
    // A text of a single line, such as a title, has become another one.
    const isWhole = shown.length === 1 && lines.length === 1;
    const successors = isWhole
      ? lines.map((line) => ({ text: line, was: old[0], isMoved: false }))
      : successorsOf(old, lines, effort);
    const stayed = successors.filter((line) => line.was?.text === line.text && !line.isMoved);
    effort.left -= STEPS_TO_CHANGE * (old.length + lines.length - 2 * stayed.length);
    if (effort.left < 0) return before;
    const above = shown[first - 1]?.spot ?? top;
    const changed = putLines(writing, successors, old, { shown, above });
    const unsure = (touched.get(by) ?? []).filter((slot) => standingIn(slot, isSeen, effort)[1]);
    const after = replaceLines(before, first, to, changed, text);
    return { ...after, seen, unsure: [...before.unsure, ...unsure] };
  }

  /** The places that are taken in. */
  const done: number[] = [];
  /** What taking them in has cost, without what others have asked meanwhile, and what that may cost each time. */
  let spent = STEPS_EACH * slots.length;
  let most = 0;

  function takeIn(by: number, ancestry: Ancestry, textAt: TextAt): void {
    const edit = edits[by] as WorkspaceOperation;
    // Merges of an earlier version had to choose. What they left as it was also counts as written.
    const { [field]: value = isOfKind(edit, 'conflict') && textAt(seenBy(by)) } = edit.patch ?? {};
    if (seenBy(by) === 0n || edit.deleted || value === false) return;
    const text = withLineEnds(textOf(value), field);
    const seen = seenBy(by) & written;
    written |= only(by);
    const known = recent.find((version) => version.seen === seen) ?? versionOf(seen);
    const others = recent.filter((version) => version.seen !== seen).slice(0, MOST_RECENT - 2);
    const isSeen = seenIn(seen | only(by));
    // Nobody means to replace what they may not have seen, and a merge is nobody's.
    const isMeant = (line: Line): boolean =>
      !isMerge(edit) && (line.by < from || has(ancestry.surelySeenBy(by), line.by));
    // Where both texts are too long together, a merge leaves the later one as it is. All else in it is nobody else's.
    const isLater = isMerge(edit) && text === textAt(seenBy(by) & ~only(by));
    const writing = { edit, by, sender: isLater ? lastOf(seen) : by, seen, isSeen, isMeant };
    let before = known;
    if (isOfKind(edit, 'resolution')) {
      decide(writing, ancestry, before, text);
      before = versionOf(seen | only(by));
    }
    recent = [write(writing, before, text), known, ...others];
  }

  function textIn(seen: Places, instead?: ReadonlyMap<Slot, Line>): string {
    effort.left = most;
    return versionOf(seen & written, instead).text;
  }

  return {
    from,
    textIn,
    contestsIn(seen) {
      effort.left = most;
      return contestsIn(seen);
    },
    *take(ancestry, textAt, mostSteps) {
      const order = ancestry.order.filter((place) => place >= from);
      const isLater =
        edits.every((edit, place) => edit === ancestry.edits[place]) &&
        done.every((place, at) => place === order[at]);
      if (!isLater) return false;
      ({ edits, seenBy } = ancestry);
      most = mostSteps;
      effort.left = most - spent;
      for (const place of order.slice(done.length)) {
        if (effort.left <= 0) break;
        done.push(place);
        takeIn(place, ancestry, textAt);
        spent = most - effort.left;
        yield null;
        effort.left = most - spent;
      }
      if (spent >= most) return false;
      // Whoever opens the record reads all of it.
      textIn(written);
      return effort.left > 0;
    },
  };
}

/**
 * An editor could write any number of edits. Where a record takes more steps than that, its earlier edits count as
 * known to everybody. Each field has the share with which it was written, and enough for a few edits.
 */
const MOST_STEPS = 600_000;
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
    const slots = slotsFrom(from, field, textAt(only(from) - 1n));
    if (from === edits.length || (yield* slots.take(ancestry, textAt, most))) return slots;
    from += Math.ceil((7 * (edits.length - from)) / 8);
    yield null;
  }
}
