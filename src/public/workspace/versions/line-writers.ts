// Who wrote the two versions of a line between which a merge had to choose.

import type { WorkspaceOperation } from '../../log/core.js';
import { has, isMerge, isOfKind, only, type Places } from './ancestry.js';
import { mergeTexts, withoutLine } from './merge-texts.js';
import type { RecordVersions } from './record-versions.js';
import { hasWritten, type LogWithWriters } from './writers.js';

/** The latest edits are compared, up to so many characters. A short text takes as long as one of `LEAST_EACH`. */
const MOST_COMPARED = 100_000;
const LEAST_EACH = 500;
/** So many decisions are looked at. An editor could forge thousands. */
const MOST_DECISIONS = 20;

/** The places of the edits in which people wrote a field, as far back as they can be compared. */
function writingsIn({ edits }: RecordVersions, field: string, among: Places, length: number) {
  const written = [...edits.keys()].filter((place) => {
    const edit = edits[place];
    return has(among, place) && edit && !isMerge(edit) && edit.patch?.[field] !== undefined;
  });
  return written.slice(-Math.ceil(MOST_COMPARED / (length + LEAST_EACH)));
}

/** The latest of some edits that brought lines into a field: they stand there after it, and didn't before. */
function bringerOf(
  { seenBy, textIn }: RecordVersions,
  field: string,
  lines: readonly string[],
  places: readonly number[],
): number | undefined {
  const hasThem = (seen: Places): boolean => {
    const present = new Set(textIn(seen, field).split('\n'));
    return lines.every((line) => present.has(line));
  };
  return places.findLast((at) => hasThem(seenBy(at)) && !hasThem(seenBy(at) & ~only(at)));
}

/**
 * The edit that brought what another one has written. Whoever decides between two versions writes none of their own: the
 * text that they choose stays that of its writer.
 */
function originOf(
  versions: RecordVersions,
  field: string,
  place: number,
): WorkspaceOperation | undefined {
  const { edits, seenBy, textIn } = versions;
  const isDecision = (at: number): boolean => {
    const edit = edits[at];
    return edit !== undefined && isOfKind(edit, 'resolution');
  };
  if (!isDecision(place)) return edits[place];
  const before = textIn(seenBy(place) & ~only(place), field);
  const text = textIn(seenBy(place), field);
  const lines = text.split('\n');
  const known = new Set(before.split('\n'));
  const chosen = text === before ? lines : lines.filter((line) => !known.has(line));
  const written = writingsIn(versions, field, seenBy(place), text.length);
  const others = written.filter((at) => !isDecision(at));
  return edits[bringerOf(versions, field, chosen, others) ?? place];
}

/** The edits of people that wrote a field, and those of them that changed the line in which a text differs from another. */
function writingsOf(
  versions: RecordVersions,
  field: string,
  { among, text, other }: { readonly among: Places; readonly text: string; readonly other: string },
) {
  const { seenBy, textIn } = versions;
  const changedText = withoutLine(field, text, other);
  const written = writingsIn(versions, field, among, text.length + other.length);
  const changed = written.filter((place) => {
    const before = textIn(seenBy(place) & ~only(place), field);
    const sides = { before: text, first: before, second: changedText };
    const second = mergeTexts(field, sides, true) ?? changedText;
    return mergeTexts(field, { before, first: textIn(seenBy(place), field), second }) === null;
  });
  // A line that somebody has only moved can't be compared with what stands in its place.
  const others = new Set(other.split('\n'));
  const own = text.split('\n').filter((line) => !others.has(line));
  const last = changed.at(-1) ?? bringerOf(versions, field, own, written) ?? written.at(-1) ?? -1;
  return { changed, last };
}

/**
 * Who has to decide on a line: the edit that brought the one which was left out, the edit that brought what stands there,
 * and those of all who wrote something of the two. Null when the line was given up: whoever has seen what stands there,
 * and changes that, means it.
 */
export function writersOfLine(
  versions: RecordVersions,
  workspace: LogWithWriters,
  field: string,
  options: {
    readonly choice: number;
    /** The edits of the side that gave way. */
    readonly leftOut: Places;
    /** The chosen text, and the same with the line that was left out in place of the other one. */
    readonly chosen: string;
    readonly text: string;
  },
) {
  const { edits, all, seenBy, textIn, lastWriting } = versions;
  const { choice, leftOut, chosen, text } = options;
  const ours = writingsOf(versions, field, { among: leftOut, text, other: chosen });
  const theirs = writingsOf(versions, field, { among: all & ~leftOut, text: chosen, other: text });
  const present = textIn(all, field);
  const instead = mergeTexts(field, { before: chosen, first: present, second: text }, true) ?? text;
  /** Tells at which places the line stood in which a text differs from another one. */
  const standing = (one: string, other: string): ((place: number) => boolean) => {
    const second = withoutLine(field, one, other);
    return (place) =>
      mergeTexts(field, { before: one, first: textIn(seenBy(place), field), second }) !== null;
  };
  const stoodAt = standing(text, chosen);
  const standsAt = standing(present, instead);
  const edit = originOf(versions, field, ours.changed.findLast(stoodAt) ?? ours.last);
  const by = originOf(versions, field, theirs.changed.findLast(standsAt) ?? theirs.last);
  const decisions = edits
    .flatMap((each, at) => (isOfKind(each, 'resolution') && has(leftOut, at) ? at : []))
    .slice(-MOST_DECISIONS);
  /** A value that somebody has replaced, and a line that gave way to a decision, are gone with their writers' consent. */
  const isSettled = (place: number): boolean =>
    field !== 'body' || decisions.some((at) => at > place && has(seenBy(at), place));
  const writers = ours.changed
    .filter((place) => stoodAt(place) || !isSettled(place))
    .flatMap((place) => originOf(versions, field, place) ?? []);
  // Devices show the chosen text from its arrival on, which can be before they learn of the choice.
  const shown = lastWriting(seenBy(choice), field);
  const since = edits.filter(
    (_, at) => at !== shown && theirs.changed.includes(at) && has(seenBy(at), shown),
  );
  const hasGivenUp = (writer: WorkspaceOperation): boolean =>
    since.some(
      ({ actor, opId }) =>
        actor === writer.actor && hasWritten(workspace, workspace.writerOf(opId), writer),
    );
  const comesBackAfter = (place: number): boolean =>
    theirs.changed.some((at) => has(seenBy(at), place) && !has(seenBy(at), choice) && stoodAt(at));
  const replacesKnowingly = (place: number): boolean =>
    has(seenBy(place), ours.last) &&
    !has(seenBy(place), choice) &&
    !stoodAt(place) &&
    !comesBackAfter(place);
  const isGivenUp =
    [...theirs.changed, theirs.last].some(replacesKnowingly) ||
    (writers.length > 0 && writers.every(hasGivenUp));
  return edit && by && !isGivenUp ? { edit, by, involved: [...writers, edit, by] } : null;
}
