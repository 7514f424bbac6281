// Two who have each added a row to a sheet take different ones, and their devices see to that. Where they have met in one all
// the same, they choose between the whole rows: one's name is of no use with the other one's amount.

import { compareTexts, textOf } from '../../common/text.js';
import type { WorkspaceOperation } from '../../log/core.js';
import { isBalance } from '../../workspace/added-rows.js';
import type { LogWithWriters } from '../../workspace/versions/writers.js';
import { type Conflict, writerIn } from '../../workspace/versions.js';

const rowOf = ({ entityId }: WorkspaceOperation): string => entityId.replace(/[A-Z]+(\d+)$/, '$1');

/** Adds the cells of a row that only one of the two has filled. What stood there before is no part of the question. */
export function wholeRows(
  writer: string,
  workspace: LogWithWriters,
  sides: readonly Conflict[],
): readonly Conflict[] {
  const [first] = sides;
  if (first?.edit.entityType !== 'cell' || sides.some(({ before }) => before !== '')) return sides;
  const contested = sides.flatMap(({ edit, by }) => [edit, by]);
  const known = new Set(contested.map(({ entityId }) => entityId));
  const latest = new Map(
    workspace.ops
      .filter((edit) => !known.has(edit.entityId) && rowOf(edit) === rowOf(first.edit))
      .map((edit) => [edit.entityId, edit]),
  );
  const row = Number(/\d+$/.exec(first.edit.entityId)?.[0]);
  const others = [...latest.values()].filter(({ patch }) => {
    const text = textOf(patch?.value);
    return text !== '' && !isBalance(text, row);
  });
  const writerOf = (edit: WorkspaceOperation): string => writerIn(workspace, edit);
  const isUnseen = (edit: WorkspaceOperation): boolean =>
    contested.some((each) => each.clock <= edit.clock && writerOf(each) === writerOf(edit));
  if (!others.every(isUnseen)) return sides;
  const rest = others.map((edit): Conflict => {
    const value = textOf(edit.patch?.value);
    const [text, present] = writerOf(edit) === writer ? [value, ''] : ['', value];
    // Whoever decides for it doesn't become its writer.
    return { field: 'value', edit, by: edit, text, present, parents: [edit, edit], involved: [] };
  });
  return [...sides, ...rest].sort((one, other) =>
    compareTexts(one.edit.entityId, other.edit.entityId),
  );
}
