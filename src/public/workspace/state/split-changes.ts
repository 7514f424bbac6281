// What a member saves in one step can go on with several versions of a record, which nobody has merged yet.

import type { WorkspaceOperation } from '../../log/core.js';
import { mergedTexts, parentsIn } from '../../log/versions/merges.js';
import { only } from '../../log/versions/places.js';
import { versionsOf } from '../../log/versions/record-versions.js';
import { isWritten } from '../../log/versions/written-fields.js';
import type { Change } from '../../ui/page.js';

export interface PartOfChange extends Change {
  readonly madeFrom?: readonly WorkspaceOperation[];
}

/**
 * Whoever decides between two versions in one field has seen both, so no merge will bring back what the earlier one has in the
 * others. A part before the decision does.
 */
function decisionWithMerge(
  change: Change,
  history: readonly WorkspaceOperation[],
): readonly PartOfChange[] {
  const { entityType, entityId, parents = [], patch = {} } = change;
  const merged = Object.entries(mergedTexts(history, parents));
  const others = merged.filter(([field]) => !Object.hasOwn(patch, field));
  if (others.length === 0) return [change];
  return [{ entityType, entityId, patch: Object.fromEntries(others), madeFrom: parents }, change];
}

/**
 * Somebody can save the title of one version together with the details of another one. An edit that was made from only one
 * of the two would count as if its writer had replaced what stands there in the other fields. So each version gets its own.
 */
export function splitByVersion(
  change: Change,
  history: readonly WorkspaceOperation[],
): readonly PartOfChange[] {
  if (change.parents) return decisionWithMerge(change, history);
  if (Object.keys(change.patch ?? {}).filter(isWritten).length < 2) return [change];
  const parts: PartOfChange[] = [];
  for (let left = Object.entries(change.patch ?? {}); left.length > 0; ) {
    const { edits, seenBy, lastWriting } = versionsOf(history);
    const parents = parentsIn(history, Object.fromEntries(left));
    const places = parents.map((edit) => edits.indexOf(edit));
    // Of an edit that waits for what it was made from, nobody here has seen more than itself.
    const isWhole = places.every((place) => seenBy(place) !== 0n);
    const seen = places.reduce((known, place) => known | only(place) | seenBy(place), 0n);
    const isHere = ([field]: (typeof left)[number]): boolean => {
      const last = lastWriting(only(edits.length) - 1n, field);
      return !isWritten(field) || (lastWriting(seen, field) === last && (isWhole || last !== -1));
    };
    parts.push({ ...change, madeFrom: parents, patch: Object.fromEntries(left.filter(isHere)) });
    left = left.filter((each) => !isHere(each));
  }
  return parts.length > 1 ? parts : [change];
}
