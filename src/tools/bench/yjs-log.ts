// The sample workspace in yjs, a well-known library for shared documents: a map for each type, in
// it a map for each record.
import * as Y from 'yjs';
import type { WorkspaceOperation } from '../../public/log/core.js';

export type Document = Y.Doc;
type Fields = Y.Map<unknown>;

/** Writes one operation as a member's page would. */
export function applyToDocument(document: Document, operation: WorkspaceOperation): void {
  document.transact(() => {
    const records: Y.Map<Fields> = document.getMap(operation.entityType);
    let fields = records.get(operation.entityId);
    if (!fields) {
      fields = new Y.Map();
      records.set(operation.entityId, fields);
    }
    fields.set('updatedClock', operation.clock);
    fields.set('deleted', Boolean(operation.deleted));
    for (const [field, value] of Object.entries(operation.patch ?? {})) fields.set(field, value);
  });
}

/** The document's state as it is stored, and the update that each operation sent to the others. */
export function documentOf(log: readonly WorkspaceOperation[]) {
  const document = new Y.Doc();
  const updates: Uint8Array[] = [];
  document.on('update', (update: Uint8Array) => updates.push(update));
  const devices = new Map<string, number>();
  for (const operation of log) {
    const device = devices.get(operation.actor) ?? devices.size + 1;
    devices.set(operation.actor, device);
    document.clientID = device;
    applyToDocument(document, operation);
  }
  return { state: Y.encodeStateAsUpdate(document), updates };
}

export function openDocument(updates: readonly Uint8Array[]): Document {
  const document = new Y.Doc();
  document.transact(() => {
    for (const update of updates) Y.applyUpdate(document, update);
  });
  return document;
}

/** The live records of one type, the last changed first. */
export function documentItems(document: Document, type: string): Record<string, unknown>[] {
  const items: (Record<string, unknown> & { id: string; updatedClock: number })[] = [];
  for (const [id, fields] of document.getMap<Fields>(type)) {
    if (fields.get('deleted') === true) continue;
    items.push({ ...fields.toJSON(), id, updatedClock: Number(fields.get('updatedClock')) });
  }
  return items.sort((a, b) => b.updatedClock - a.updatedClock || (a.id < b.id ? -1 : 1));
}
