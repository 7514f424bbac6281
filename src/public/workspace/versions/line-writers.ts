// Who wrote the two versions of a line between which a merge had to choose.

import type { WorkspaceOperation } from '../../log/core.js';
import { has, isMerge, only, type Places } from './ancestry.js';
import { mergeTexts } from './merge-texts.js';
import type { RecordVersions } from './record-versions.js';

/** The latest edits are compared, up to so many characters. */
const MOST_COMPARED = 100_000;

/** The edits of people that wrote a field, and those of them that changed the line in which two texts differ. */
function writingsOf(
  { edits, seenBy, textIn }: RecordVersions,
  field: string,
  { among, from, to }: { readonly among: Places; readonly from: string; readonly to: string },
) {
  const written = [...edits.keys()].filter((place) => {
    const edit = edits[place];
    return has(among, place) && edit && !isMerge(edit) && edit.patch?.[field] !== undefined;
  });
  const reach = Math.ceil(MOST_COMPARED / (from.length + to.length + 1));
  const changed = written.slice(-reach).filter((place) => {
    const before = textIn(seenBy(place) & ~only(place), field);
    // With the other line in the text that its writer had before them, the two changes would not fit together.
    const second = mergeTexts(field, { before: from, first: before, second: to }, true) ?? to;
    return mergeTexts(field, { before, first: textIn(seenBy(place), field), second }) === null;
  });
  return { changed, last: changed.at(-1) ?? written.at(-1) };
}

export interface LineWriters {
  /** The edit that brought the line which was left out, and the one that brought what stands there. */
  readonly edit: WorkspaceOperation;
  readonly by: WorkspaceOperation;
  /** The edits of all who wrote something of the two. */
  readonly involved: readonly WorkspaceOperation[];
}

/**
 * Who has to decide on a line; null when they have given theirs up: whoever has seen what stands there, and changes
 * that, means it. `text` has the line in place of the one that was chosen.
 */
export function writersOfLine(
  versions: RecordVersions,
  field: string,
  {
    choice,
    leftOut,
    text,
  }: { readonly choice: number; readonly leftOut: Places; readonly text: string },
): LineWriters | null {
  const { edits, all, seenBy, textIn } = versions;
  const chosen = textIn(seenBy(choice), field);
  const ours = writingsOf(versions, field, { among: leftOut, from: text, to: chosen });
  const theirs = writingsOf(versions, field, { among: all & ~leftOut, from: chosen, to: text });
  const stoodAt = (place: number): boolean => {
    const texts = { before: text, first: textIn(seenBy(place), field), second: chosen };
    return mergeTexts(field, texts) !== null;
  };
  const edit = edits[ours.changed.findLast(stoodAt) ?? ours.last ?? -1];
  const by = edits[theirs.last ?? -1];
  const writers = ours.changed.flatMap((place) => edits[place] ?? []);
  const since = theirs.changed.filter((place) => has(seenBy(place), choice));
  const hasGivenUp = ({ actor }: WorkspaceOperation): boolean =>
    since.some((place) => edits[place]?.actor === actor);
  if (!edit || !by || (writers.length > 0 && writers.every(hasGivenUp))) return null;
  return { edit, by, involved: [...writers, edit, by] };
}
