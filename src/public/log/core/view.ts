// The records that result from a set of operations, kept up to date as further operations come in.
import { type IdSet, makeIdSet } from './id-set.js';
import {
  compareIds,
  compareOperations,
  type EntityType,
  sortOperations,
  validOperation,
  type WorkspaceOperation,
} from './operation.js';

/** The current state of one entity. */
export interface MaterializedRecord {
  id: string;
  type: EntityType;
  deleted: boolean;
  values: Record<string, unknown>;
  updatedClock: number;
}

interface Entity {
  /** Never empty. While `record` isn't null, it is in the order in which the operations apply. */
  readonly history: [WorkspaceOperation, ...WorkspaceOperation[]];
  /**
   * The record that results from the history, or null when an operation came out of order and nobody
   * has asked for the record since.
   */
  record: MaterializedRecord | null;
}

/** All entities of one type. */
interface Shelf {
  readonly byId: Map<string, Entity>;
  readonly list: Entity[];
  /** Whether the list is still in the order in which `liveRecordsOf` put it. */
  listInOrder: boolean;
}

export interface View {
  readonly ids: IdSet;
  /**
   * Every valid operation, once each. Operations are only added at the end. To sort them, the list
   * is replaced by a new one, because `memory.ts` may still use this one.
   */
  operations: WorkspaceOperation[];
  inOrder: boolean;
  readonly shelves: Map<EntityType, Shelf>;
}

export const emptyView = (): View => ({
  ids: makeIdSet(),
  operations: [],
  inOrder: true,
  shelves: new Map(),
});

/** Applies an operation to a record that has all earlier ones and none of the later ones. */
function apply({ deleted, clock, patch }: WorkspaceOperation, record: MaterializedRecord): void {
  record.deleted = Boolean(deleted);
  record.updatedClock = clock;
  if (record.deleted) return;
  for (const field in patch) {
    // Skips the names by which a patch could change an object's prototype.
    if (field === '__proto__' || field === 'constructor' || field === 'prototype') continue;
    record.values[field] = patch[field];
  }
}

function replay(history: Entity['history']): MaterializedRecord {
  const { entityType: type, entityId: id } = history[0];
  const record: MaterializedRecord = { id, type, deleted: false, values: {}, updatedClock: 0 };
  for (const operation of history) apply(operation, record);
  return record;
}

function addToEntity(view: View, operation: WorkspaceOperation): void {
  let shelf = view.shelves.get(operation.entityType);
  if (!shelf) {
    shelf = { byId: new Map(), list: [], listInOrder: true };
    view.shelves.set(operation.entityType, shelf);
  }
  shelf.listInOrder = false;
  const entity = shelf.byId.get(operation.entityId);
  if (!entity) {
    const history: Entity['history'] = [operation];
    const entity: Entity = { history, record: replay(history) };
    shelf.byId.set(operation.entityId, entity);
    shelf.list.push(entity);
    return;
  }
  entity.history.push(operation);
  // Most operations come in order. Applying them at once is faster than later, when the processor
  // would have to fetch each of them from memory again.
  const { record } = entity;
  if (record && operation.clock > record.updatedClock) apply(operation, record);
  else entity.record = null;
}

/**
 * Takes in the valid and new operations of a list, from an index on. Of several operations with the
 * same id, the first one counts.
 */
export function takeIn(view: View, list: readonly unknown[], from = 0): void {
  const { ids, operations } = view;
  ids.reserve(list.length - from);
  let last = operations.at(-1);
  for (let index = from; index < list.length; index += 1) {
    const operation = list[index];
    if (!validOperation(operation) || !ids.add(operation.opId)) continue;
    view.inOrder &&= !last || compareOperations(last, operation) < 0;
    last = operation;
    operations.push(operation);
    addToEntity(view, operation);
  }
}

/** A new list of all operations that count, in order. */
export function operationsOf(view: View): WorkspaceOperation[] {
  if (!view.inOrder) view.operations = sortOperations(view.operations);
  view.inOrder = true;
  return view.operations.slice();
}

/** The cached record itself. Code outside this module gets copies. */
function recordOf(entity: Entity): MaterializedRecord {
  entity.record ??= replay(entity.history.sort(compareOperations));
  return entity.record;
}

// Values nested more deeply than this, which no page makes, are shared instead of copied, so that a
// hostile one can't exhaust the stack.
const DEEPEST_COPY = 100;

function copyValue(value: unknown, depth: number): unknown {
  if (typeof value !== 'object' || value === null || depth > DEEPEST_COPY) return value;
  if (Array.isArray(value)) return value.map((item) => copyValue(item, depth + 1));
  return copyFields(value as Record<string, unknown>, depth + 1);
}

function copyFields(fields: Record<string, unknown>, depth = 0): Record<string, unknown> {
  const copy = { ...fields };
  for (const field of Object.keys(copy)) {
    const value = copy[field];
    if (typeof value === 'object') copy[field] = copyValue(value, depth);
  }
  return copy;
}

/** Callers get copies: whatever they do to one changes neither the view nor the log. */
function copyOf(entity: Entity): MaterializedRecord {
  const { id, type, deleted, values, updatedClock } = recordOf(entity);
  return { id, type, deleted, values: copyFields(values), updatedClock };
}

/** Every record and its history by `type/id`, in the order in which the entities first appear. */
export function everythingOf(view: View): {
  records: Map<string, MaterializedRecord>;
  history: Map<string, WorkspaceOperation[]>;
} {
  const entities = [...view.shelves.values()].flatMap((shelf) => shelf.list);
  const replayed = entities.map((entity) => ({ record: copyOf(entity), history: entity.history }));
  replayed.sort((a, b) => compareOperations(a.history[0], b.history[0]));
  const records = new Map<string, MaterializedRecord>();
  const histories = new Map<string, WorkspaceOperation[]>();
  for (const { record, history } of replayed) {
    const key = `${record.type}/${record.id}`;
    records.set(key, record);
    histories.set(key, history.slice());
  }
  return { records, history: histories };
}

/** The live records of one type, the last changed first. */
export function liveRecordsOf(view: View, type: EntityType): MaterializedRecord[] {
  const shelf = view.shelves.get(type);
  if (!shelf) return [];
  if (!shelf.listInOrder) {
    shelf.list.sort((a, b) => {
      const [recordA, recordB] = [recordOf(a), recordOf(b)];
      return recordB.updatedClock - recordA.updatedClock || compareIds(recordA.id, recordB.id);
    });
    shelf.listInOrder = true;
  }
  return shelf.list.filter((entity) => !recordOf(entity).deleted).map(copyOf);
}

/** One record, also a deleted one, or null. */
export function oneRecordOf(view: View, type: EntityType, id: string): MaterializedRecord | null {
  const entity = view.shelves.get(type)?.byId.get(id);
  return entity ? copyOf(entity) : null;
}

/** A new list of one record's operations, in order. */
export function oneHistoryOf(view: View, type: EntityType, id: string): WorkspaceOperation[] {
  const entity = view.shelves.get(type)?.byId.get(id);
  if (!entity) return [];
  // Only replaying puts a history in order.
  recordOf(entity);
  return entity.history.slice();
}
