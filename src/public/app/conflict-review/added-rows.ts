// Two who have filled the same empty row of a sheet at once have each added a row, such as a payment in a cash book.
// Both are right, so one of them moves to the next empty row.

import { textOf } from '../../common/text.js';
import { moveFormula, positionOf } from '../../documents/workbook/references.js';
import {
  ADDRESSES,
  addressAt,
  cellChange,
  textsOf,
} from '../../documents/workspace-tools/sheet-cells.js';
import { historyOf } from '../../log/core.js';
import type { Change } from '../../ui/page.js';
import { isMerge, isOfKind } from '../../workspace/versions/ancestry.js';
import type { LogWithWriters } from '../../workspace/versions/writers.js';
import { type Conflict, openEdits, writerIn } from '../../workspace/versions.js';

/** The changes that move the row whose texts had to give way; null where the question is no added row. */
export function moveAddedRow(
  workspace: LogWithWriters,
  conflicts: readonly Conflict[],
): readonly Change[] | null {
  const [first] = conflicts;
  const position = positionOf(textOf(first?.edit.patch?.address));
  if (!first || !position || conflicts.some(({ before }) => before !== '')) return null;
  const sheetId = textOf(first.edit.patch?.sheetId);
  const texts = textsOf(workspace, sheetId);
  const row = position.row - 1;
  // A cell that looks empty may have a question of its own, which another text there would end.
  const taken = new Set(openEdits(workspace).map(({ entityId }) => entityId));
  const isTaken = (address: string): boolean =>
    Boolean(texts[address]) || taken.has(`${sheetId}:${address}`);
  const next = ADDRESSES.findIndex((each, at) => at > row && !each.some(isTaken));
  const [writer, other] = [writerIn(workspace, first.edit), writerIn(workspace, first.by)];
  // Of one person at two devices, or of two whom nobody can name, it can't be told whose text belongs to which row.
  if (writer === other) return null;
  const changes: Change[] = [];
  let isOthersToo = false;
  const contested = new Set(conflicts.map(({ edit }) => edit.patch?.address));
  for (const [column, address] of (ADDRESSES[row] ?? []).entries()) {
    const edits = historyOf(workspace.ops)('cell', `${sheetId}:${address}`)
      .filter((edit) => !isMerge(edit))
      .map((edit) => ({ edit, by: writerIn(workspace, edit), text: textOf(edit.patch?.value) }));
    // Somebody else had put something there before, so nobody has added this row. In a contested cell, they add one too.
    const isOfOthers = edits.some(({ by }) => by !== writer && by !== other);
    if (texts[address] && isOfOthers && !contested.has(address)) return null;
    /** Whoever decides for another one's text, or takes back what they wrote over it, has none in that cell. */
    const writingBy = (member: string): (typeof edits)[number] | undefined => {
      const own = edits.filter(({ by }) => by === member);
      const last = own.at(-1)?.text;
      return last
        ? own.findLast(({ edit, text }) => text === last && !isOfKind(edit, 'resolution'))
        : undefined;
    };
    isOthersToo ||= writingBy(other) !== undefined;
    const writing = writingBy(writer);
    if (!writing) continue;
    const { edit, text } = writing;
    const [from, to] = [address, addressAt(next, column)].map(positionOf);
    const moved = text.startsWith('=') && from && to ? moveFormula(text, from, to) : text;
    changes.push({ ...cellChange(sheetId, addressAt(next, column), moved), moves: edit });
    if (!writingBy(other)) changes.push(cellChange(sheetId, address, ''));
  }
  return next === -1 || !isOthersToo ? null : changes;
}
