// Edits of this device whose ids the room has given to other edits. The relay takes any edit under an
// id that it doesn't hold, so a node that was restored from a backup can take somebody else's under the
// id of one that it has lost. What this device had is then made again as a new edit.

import type { WorkspaceOperation } from '../log/core.js';

type Operations = readonly WorkspaceOperation[];

const LONGEST_ID = 100;

export const byId = (operations: Operations): ReadonlyMap<string, WorkspaceOperation> =>
  new Map(operations.map((operation) => [operation.opId, operation]));

/** Whether the room has another edit under the id of this one. */
export function isDisplaced(
  edit: WorkspaceOperation,
  inRoom: ReadonlyMap<string, WorkspaceOperation>,
): boolean {
  const rival = inRoom.get(edit.opId);
  return rival !== undefined && JSON.stringify(rival) !== JSON.stringify(edit);
}

/**
 * The edits of a log that are displaced. `known` is how many ids of `inRoom` the log has; most are at
 * its end, so the search begins there.
 */
export function displacedEdits(
  log: Operations,
  inRoom: ReadonlyMap<string, WorkspaceOperation>,
  known: number,
): Operations {
  const displaced: WorkspaceOperation[] = [];
  for (let index = log.length - 1, left = known; index >= 0 && left > 0; index -= 1) {
    const edit = log[index];
    if (!edit || !inRoom.has(edit.opId)) continue;
    left -= 1;
    if (isDisplaced(edit, inRoom)) displaced.push(edit);
  }
  return displaced;
}

/**
 * The next id for an edit whose own was taken. It is the same on all devices that have the edit, unless
 * somebody has taken every id that could follow.
 */
function nextId(opId: string, isTaken: (id: string) => boolean): string {
  const id = `${opId}+`;
  if (id.length > LONGEST_ID) return crypto.randomUUID();
  return isTaken(id) ? nextId(id, isTaken) : id;
}

/** Whether the room's edit gives a field the same value, and at no earlier time. */
function brings(rival: WorkspaceOperation, edit: WorkspaceOperation, field: string): boolean {
  return (
    rival.entityType === edit.entityType &&
    rival.entityId === edit.entityId &&
    !rival.deleted &&
    rival.clock >= edit.clock &&
    JSON.stringify(rival.patch?.[field]) === JSON.stringify(edit.patch?.[field])
  );
}

/**
 * A new edit for what is left of a displaced one, or null when the room's brings that too: an edit that
 * was too long for the relay was sent without the fields that had been overwritten. The new one comes
 * after both, but not after what was written later.
 */
export function madeAgain(
  edit: WorkspaceOperation,
  rival: WorkspaceOperation,
  isTaken: (id: string) => boolean,
): WorkspaceOperation | null {
  const again = {
    ...edit,
    opId: nextId(edit.opId, isTaken),
    clock: Math.max(edit.clock, rival.clock) + 1,
  };
  if (edit.deleted) return again;
  const fields = Object.entries(edit.patch ?? {}).filter(([name]) => !brings(rival, edit, name));
  return fields.length > 0 ? { ...again, patch: Object.fromEntries(fields) } : null;
}
