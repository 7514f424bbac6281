// Before there was a database, each window kept the edits that the store had not saved yet in an entry
// of local storage. One that a crashed window left there may be the only copy of its edits.

import { fieldsOf, listOf } from '../../common/fields.js';
import { parseJson, textOf } from '../../common/text.js';
import type { DeviceDatabase } from './database.js';

const PREFIX = 'wovent-unsaved-edits-v1:';

/** An entry lists its edits in the form that the table `edits` has. */
const rowsOf = (text: string | null): [opId: string, text: string][] =>
  listOf(parseJson(text ?? '')).map((edit) => [
    textOf(fieldsOf(fieldsOf(edit).operation).opId),
    JSON.stringify(edit),
  ]);

/**
 * Wraps a database so that its `edits` include those of such entries. They are moved into the
 * database when it is first read.
 */
export function withFormerEdits(database: DeviceDatabase, storage: Storage): DeviceDatabase {
  async function readEdits(): Promise<Map<string, string>> {
    const entries = Object.keys(storage)
      .filter((key) => key.startsWith(PREFIX))
      .map((key) => ({ key, text: storage.getItem(key) }));
    if (entries.length === 0) return database.readAll('edits');
    const rows = entries.flatMap(({ text }) => rowsOf(text));
    try {
      await database.put('edits', rows);
    } catch {
      // The entries stay until a later load can move them.
      return new Map([...(await database.readAll('edits').catch(() => [])), ...rows]);
    }
    for (const { key, text } of entries) {
      // A window of the earlier version may still be open, and have added an edit meanwhile.
      if (storage.getItem(key) === text) storage.removeItem(key);
    }
    return database.readAll('edits');
  }

  return {
    ...database,
    readAll: (table) => (table === 'edits' ? readEdits() : database.readAll(table)),
  };
}
