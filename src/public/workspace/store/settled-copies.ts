// Which copies a device can lose without anybody losing anything. Somebody who hands a phone on may
// remove those, but never a change that waits to be sent or looked at, whoever made it.

import { fieldsOf } from '../../common/fields.js';
import { parseJson } from '../../common/text.js';
import { heldForAnybody, isMadeByStore } from '../held-edits.js';
import { idOf, unsentEdits, type WorkspaceState } from '../state.js';
import type { DeviceDatabase } from './database.js';
import { createDurableCopies } from './durable-copies.js';
import { readStore } from './text.js';

export function isSettled(workspace: WorkspaceState): boolean {
  const { id, carried, cursor } = workspace;
  // After a key change, some of what the room had counts as unsent until it has been downloaded anew.
  // What is missing once the download has begun may be lost there.
  const inRoom = new Set(cursor === 0 ? carried.map(idOf) : []);
  return (
    unsentEdits(workspace).every((edit) => isMadeByStore(id, edit) || inRoom.has(edit.opId)) &&
    heldForAnybody(workspace).length === 0
  );
}

/** The settled copies, as the next load of the page would find them, and how to delete their rows. */
export async function findSettledCopies(text: string | null, database: DeviceDatabase) {
  // Read here, because a database that can't be read might hold the only copy of an edit.
  const [edits, snapshots] = await Promise.all([
    database.readAll('edits'),
    database.readAll('snapshots'),
  ]);
  const tables = { edits, snapshots };
  const copies = createDurableCopies({
    ...database,
    readAll: async (table) => new Map(tables[table]),
  });
  await copies.loaded;
  const { workspaces } = readStore(text);
  for (const workspace of workspaces) copies.recover(workspace, '');
  const ids = new Set(workspaces.filter(isSettled).map(({ id }) => id));

  return {
    ids,
    async deleteRows(of: readonly string[]): Promise<void> {
      // Only the rows that were looked at: somebody who signs in meanwhile adds others.
      const isOf = (id: unknown): boolean => of.some((each) => each === id);
      const editKeys = [...edits.keys()].filter((key) =>
        isOf(fieldsOf(parseJson(edits.get(key) ?? '')).id),
      );
      const snapshotKeys = [...snapshots.keys()].filter((key) => isOf(key.split('/')[0]));
      await database.remove('snapshots', snapshotKeys);
      await database.remove('edits', editKeys);
    },
  };
}
