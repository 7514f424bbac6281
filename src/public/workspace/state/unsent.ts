// The edits that the room doesn't have yet, and which of them a member's session sends.

import { textOf } from '../../common/text.js';
import { getRecord, historyOf, type WorkspaceOperation } from '../../log/core.js';
import { isMerge } from '../../log/versions/edit-ids.js';
import { trustedOperations, type WorkspaceState } from './record.js';

/** The edits that the relay is not known to hold, in log order. */
export const unsentEdits = (workspace: WorkspaceState): WorkspaceOperation[] =>
  trustedOperations(workspace).filter(({ opId }) => !workspace.sent.has(opId));

/** Whether a member made an edit. Others may have left theirs in this browser. */
export const isEditBy = (userId: string, { makers }: WorkspaceState, opId: string): boolean =>
  userId !== '' && makers.get(opId) === userId;

/** The unsent edits that the given accounts made, in log order. */
export function unsentEditsBy(
  userIds: ReadonlySet<string>,
  workspace: WorkspaceState,
): WorkspaceOperation[] {
  const { makers, sent } = workspace;
  const isTheirs = (opId: string): boolean => userIds.has(makers.get(opId) ?? '');
  // The makers are few, and the log can be long.
  if (![...makers.keys()].some((opId) => isTheirs(opId) && !sent.has(opId))) return [];
  return unsentEdits(workspace).filter(({ opId }) => isTheirs(opId));
}

/** Whether an edit is known to be another member's, whose session has not sent it yet. */
function isLeftBehind(userId: string, { makers, sent }: WorkspaceState, opId: string): boolean {
  const maker = makers.get(opId);
  return maker !== undefined && maker !== userId && !sent.has(opId);
}

/** What an edit belongs to: its record, or the sheet of a cell. */
function wholeOf({ ops }: WorkspaceState, edit: WorkspaceOperation): string {
  const { entityType, entityId } = edit;
  if (entityType !== 'cell') return `${entityType}/${entityId}`;
  return `sheet/${textOf(getRecord(ops, 'cell', entityId)?.values.sheetId)}`;
}

/**
 * The unsent edits that a member's session sends, in log order. Those that another member left in
 * this browser wait for that member, who may have had no right to send them. But where this member
 * has gone on with the same record, they go along, or the others would get half of it.
 */
export function editsToSend(workspace: WorkspaceState, userId: string): WorkspaceOperation[] {
  const unsent = unsentEdits(workspace);
  const isWaiting = ({ opId }: WorkspaceOperation) => isLeftBehind(userId, workspace, opId);
  if (!unsent.some(isWaiting)) return unsent;
  const continued = new Set(
    unsent
      .filter((edit) => !edit.deleted && !isWaiting(edit) && !isMerge(edit))
      .map((edit) => wholeOf(workspace, edit)),
  );
  return unsent.filter((edit) => !isWaiting(edit) || continued.has(wholeOf(workspace, edit)));
}

/**
 * An edit without the fields that later edits have overwritten, and without any fields if its
 * record has been deleted since. Every device shows the same result without them. So a text that
 * was too long for the relay no longer blocks the edit once somebody has shortened it.
 */
export function withoutOverwritten(
  workspace: WorkspaceState,
  edit: WorkspaceOperation,
  userId: string,
): WorkspaceOperation {
  const history = historyOf(trustedOperations(workspace))(edit.entityType, edit.entityId);
  const later = history
    .slice(history.findIndex(({ opId }) => opId === edit.opId) + 1)
    .filter(({ opId }) => !isLeftBehind(userId, workspace, opId));
  const overwritten = new Set(later.flatMap(({ patch = {} }) => Object.keys(patch)));
  const fields = later.at(-1)?.deleted
    ? []
    : Object.entries(edit.patch ?? {}).filter(([name]) => !overwritten.has(name));
  return { ...edit, patch: Object.fromEntries(fields) };
}
