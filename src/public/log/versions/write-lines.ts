// Puts what an edit has changed into the slots. To follow it, begin with `write` at the end.

import { addTo } from '../../common/groups.js';
import type { WorkspaceOperation } from '../core.js';
import { type Successor, successorsOf } from './changed-lines.js';
import { isAbout, isOfKind } from './edit-ids.js';
import { has, only } from './places.js';
import { contestsIn, pathTo, standingIn } from './shown-lines.js';
import {
  changedPart,
  NO_TEXT,
  placeIn,
  replaceLines,
  type Shown,
  stepsToCopy,
  type Version,
} from './shown-text.js';
import {
  addLine,
  type IsSeen,
  type Line,
  newSlot,
  type Slot,
  type SlotTable,
  standBelow,
} from './slot-table.js';
import { isFreeText, linesOf } from './written-fields.js';

/** An edit that is taken in, and what its writer had seen. */
export interface Writing {
  readonly table: SlotTable;
  readonly by: number;
  /** The edit that counts as the one which wrote what is new in it. */
  readonly sender: number;
  /** Whether it can bring back what others have written, and leaves it theirs. */
  readonly isBack: boolean;
  readonly isSeen: IsSeen;
  /** Whether its writer means to replace a line that stood there. */
  readonly isMeant: (line: Line) => boolean;
}

const isOfSameDevice = ({ table }: Writing, one: number, other: number): boolean =>
  table.ancestry.edits[one]?.actor === table.ancestry.edits[other]?.actor;

/** What a text replaces that somebody puts where a line stands, if one does. That line comes first. */
function findReplaced(
  { table: { isSame, effort }, isSeen, isMeant }: Writing,
  slot: Slot,
  line: Line | undefined,
  text: string | null,
): readonly Line[] {
  // A line can consist of what several have changed in it.
  const here = line ? [line, ...line.after] : [];
  const isReplaced = (each: Line): boolean =>
    here.includes(each) || [line?.text, text].some((other) => isSame(each.text, other ?? null));
  return standingIn(slot, isSeen, effort)
    .filter((each) => isReplaced(each) && isMeant(each))
    .sort((one, other) => Number(other === line) - Number(one === line));
}

/**
 * Notes a decision for a line. Whoever decides against their own text has left it, and it no longer counts beside what others go
 * on writing there. The name of a device can be forged, so `judge` finds out who has really decided.
 */
function decideFor(writing: Writing, slot: Slot, line: Line, instead: readonly Line[]): void {
  const { table, by } = writing;
  slot.decisions.push({ by, line, instead });
  const [latest] = instead;
  // Of a text with several lines or words, a decision may leave only a part.
  if (isFreeText(table.field)) return;
  if (latest && isOfSameDevice(writing, latest.writer, by)) latest.leftBy ??= by;
}

/** Puts the next text, or nothing, into a slot. `chosen` is the line that had this text. */
function put(
  writing: Writing,
  slot: Slot,
  line: Line | undefined,
  text: string | null,
  chosen?: Line,
): Line {
  const { table, by, sender, isBack, isSeen } = writing;
  const replaced = findReplaced(writing, slot, line, text);
  // Whoever puts back what had to give way decides against what stands there. `judge` finds out whether they may.
  const back = replaced.filter((each) => text !== null && table.isSame(each.text, text));
  const after = back.length > 0 ? back : replaced;
  // What stood there before the first edit has no writer.
  const isFormer = (each: Line): boolean =>
    isBack && each.writer >= 0 && isSeen(each.by) && each.text === text;
  const { writer } = chosen ?? slot.lines.findLast(isFormer) ?? { writer: sender };
  const next = { text, by, writer, after, replacedBy: [] };
  addLine(table, slot, next);
  for (const each of replaced)
    if (!after.includes(each)) decideFor(writing, slot, next, [...pathTo(each, pathTo(next))]);
  return next;
}

/**
 * Somebody has decided between two texts. Their edit names the one that brought the text which had to give way, or a
 * merge of an earlier version that had to choose.
 */
export function decide(writing: Writing, before: Version, text: string): void {
  const { table, by } = writing;
  const { edits, parentsOf, seenBy, namesakesOf } = table.ancestry;
  const edit = edits[by] as WorkspaceOperation;
  const about = parentsOf(by)?.at(-1) ?? by;
  const merged = isOfKind(edits[about] ?? edit, 'formerMerge') ? parentsOf(about) : undefined;
  const named = merged?.reduce((all, place) => all ^ seenBy(place), 0n) ?? namesakesOf(about);
  const isNamed = (line: Line): boolean => has(named, line.by) && isAbout(edit, line.text);
  const lines = new Set(linesOf(text, table.field));
  let isBack = true;
  for (const { slot, shown, hidden } of contestsIn(table, before.seen)) {
    const instead = hidden.flatMap((branch) => {
      const at = branch.findIndex(isNamed);
      return at === -1 ? [] : branch.slice(at);
    });
    const [chosen] = instead;
    const { text: other = null } = chosen ?? {};
    // Whoever decides between two equal texts leaves their own.
    const isLeft =
      table.isSame(other, shown.text) && isOfSameDevice(writing, chosen?.writer ?? -1, by);
    if (other !== null && lines.has(other) && !isLeft) put(writing, slot, shown, other, chosen);
    else if (instead.length > 0) decideFor(writing, slot, shown, instead);
    isBack &&= instead.length === 0;
  }
  // It had been deleted, and whoever brings it back means it now.
  for (const { slot, line } of isBack ? before.shown : [])
    if (line.by === about) put(writing, slot, line, line.text);
}

/** The slot in which a line stood that somebody brings back. Others may do so, or have changed it, at the same moment. */
function findFormerSlot(writing: Writing, text: string, isFree: (slot: Slot) => boolean) {
  const { table, isSeen } = writing;
  const { slotsWith, effort } = table;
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
  { shown }: Version,
  first: number,
  old: readonly Shown[],
  successors: readonly Successor<Shown>[],
): readonly Shown[] {
  const { table, by, isSeen } = writing;
  const gone = new Map(old.map(({ slot, line }) => [slot, line]));
  for (const { was } of successors) if (was) gone.delete(was.slot);
  const used = new Set<Slot>();
  const isFree = (slot: Slot): boolean =>
    !used.has(slot) && (gone.has(slot) || placeIn(shown, slot) === undefined);
  let last = shown[first - 1]?.spot ?? table.top;
  const lines = successors.map(({ text, was: there, isMoved }): Shown => {
    // Whoever brings a line back means that one, and not what has taken its place.
    const former = there?.text === text ? undefined : findFormerSlot(writing, text, isFree);
    if (former && there) gone.set(there.slot, there.line);
    const was = former ? undefined : there;
    const slot = was?.slot ?? former ?? newSlot(table);
    const line =
      was?.text === text ? was.line : put(writing, slot, was?.line ?? gone.get(slot), text);
    if (!was) gone.delete(slot);
    used.add(slot);
    const stays = was && !isMoved;
    if (!stays) addTo(table.touched, by, slot);
    last = stays ? was.spot : standBelow(table, last, slot, by, isSeen);
    return { slot, spot: last, line, text };
  });
  for (const [slot, line] of gone) put(writing, slot, line, null);
  return lines;
}

/** Puts what stood there before the first edit into slots. */
export function begin(table: SlotTable, start: string): Version {
  const by = table.from - 1;
  let spot = table.top;
  const shown = linesOf(start, table.field).map((text): Shown => {
    const line = { text, by, writer: by, after: [], replacedBy: [] };
    const slot = newSlot(table, line);
    spot = standBelow(table, spot, slot, by, () => true);
    return { slot, spot, line, text };
  });
  return replaceLines(NO_TEXT, 0, 0, shown);
}

/** The steps that it costs to change a line. */
const STEPS_TO_CHANGE = 30;

/** Compares a text with the one from which it was made, and puts what has changed into the slots. */
export function write(writing: Writing, before: Version, text: string): Version {
  const { table, by, isSeen } = writing;
  const { field, effort, touched } = table;
  const seen = before.seen | only(by);
  if (text === before.text) return { ...before, seen };
  const { from: first, to, lines } = changedPart(before, text, field);
  effort.left -= stepsToCopy(before) + to - first + lines.length;
  if (effort.left < 0) return before;
  const old = before.shown.slice(first, to);
  // A text of a single line, such as a title, has become another one.
  const isWhole = before.shown.length === 1 && lines.length === 1;
  const successors = isWhole
    ? lines.map((line) => ({ text: line, was: old[0], isMoved: false }))
    : successorsOf(old, lines, effort);
  const stayed = successors.filter((line) => line.was?.text === line.text && !line.isMoved);
  effort.left -= STEPS_TO_CHANGE * (old.length + lines.length - 2 * stayed.length);
  if (effort.left < 0) return before;
  const changed = putLines(writing, before, first, old, successors);
  const unsure = (touched.get(by) ?? []).filter((slot) => standingIn(slot, isSeen, effort)[1]);
  const after = replaceLines(before, first, to, changed, text);
  return { ...after, seen, unsure: [...before.unsure, ...unsure] };
}
