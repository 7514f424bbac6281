// Merges two texts that were made from the same one: what is typed in a dialog, and what others have saved meanwhile.

import { newOperation, type WorkspaceOperation } from '../core.js';
import { idMadeFrom } from './edit-ids.js';
import { versionsOf } from './record-versions.js';
import { isShareable } from './written-fields.js';

export interface TwoTexts {
  /** The text from which the two were made. */
  readonly before: string;
  readonly first: string;
  readonly second: string;
}

/**
 * Both texts in one. Null where the same line has become two different ones, which only a person can decide, or where
 * both together would be too long to share; with `insists`, the second has its way there.
 */
export function mergeTexts(
  field: string,
  { before, first, second }: TwoTexts,
  insists = false,
): string | null {
  if (first === before) return second;
  if (second === before) return first;
  // A status is one of a list, and no text.
  if (field === 'status') return insists ? second : null;
  const edits: WorkspaceOperation[] = [];
  for (const text of [before, first, second]) {
    const place = { entityType: 'note', entityId: 'n', patch: { [field]: text } } as const;
    const edit = newOperation({ ...place, actor: String(edits.length), log: edits });
    edits.push({ ...edit, opId: idMadeFrom(edits.slice(0, 1)) });
  }
  const { all, slotsIn } = versionsOf(edits);
  const { textIn, contestsIn } = slotsIn(field);
  const merged = textIn(all);
  if (
    isShareable(merged) &&
    (insists || contestsIn(all).every(({ hidden }) => hidden.length === 0))
  )
    return merged;
  return insists ? second : null;
}
