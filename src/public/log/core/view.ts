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
  readonly id: string;
  readonly type: EntityType;
  readonly deleted: boolean;
  readonly values: Readonly<Record<string, unknown>>;
  readonly updatedClock: number;
}

/** A record in the making. */
type Draft = { -readonly [Field in keyof MaterializedRecord]: MaterializedRecord[Field] } & {
  values: Record<string, unknown>;
};

interface Entity {
  /** Never empty. While `record` isn't null, it is in the order in which the operations apply. */
  readonly history: [WorkspaceOperation, ...WorkspaceOperation[]];
  /**
   * The record that results from the history, or null when an operation came out of order and nobody
   * has asked for the record since. It is frozen as soon as somebody has seen it.
   */
  record: Draft | null;
  /** How many fields the record has. */
  fieldCount: number;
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

/**
 * No page gives a record nearly so many fields, but an editor could give it a million, and whoever looks at
 * the record goes through them all. The ones written last count, so that no such editor can keep others from
 * filling in a field.
 */
const MOST_FIELDS = 1000;

// By these names a patch could change an object's prototype.
const isUnsafe = (field: string): boolean =>
  field === '__proto__' || field === 'constructor' || field === 'prototype';

/** Applies an operation to a record that has all earlier ones and none of the later ones. */
function apply({ deleted, clock, patch }: WorkspaceOperation, entity: Entity, record: Draft): void {
  record.deleted = Boolean(deleted);
  record.updatedClock = clock;
  if (record.deleted) return;
  for (const field in patch) {
    if (isUnsafe(field)) continue;
    if (!Object.hasOwn(record.values, field)) entity.fieldCount += 1;
    record.values[field] = patch[field];
  }
}

/** The fields that a history wrote last, as many as a record may have. */
function lastFields(history: readonly WorkspaceOperation[]): Record<string, unknown> {
  const fields = new Map<string, unknown>();
  for (const { deleted, patch } of history.toReversed()) {
    if (deleted) continue;
    for (const field in patch) {
      if (fields.size === MOST_FIELDS) return Object.fromEntries(fields);
      if (!isUnsafe(field) && !fields.has(field)) fields.set(field, patch[field]);
    }
  }
  return Object.fromEntries(fields);
}

function replay(entity: Entity): Draft {
  const { history } = entity;
  const [{ entityType: type, entityId: id }] = history;
  const record: Draft = { id, type, deleted: false, values: {}, updatedClock: 0 };
  entity.fieldCount = 0;
  for (const operation of history) {
    apply(operation, entity, record);
    if (entity.fieldCount <= MOST_FIELDS) continue;
    const { deleted, clock: updatedClock } = history.at(-1) ?? operation;
    entity.fieldCount = MOST_FIELDS;
    return { id, type, deleted: Boolean(deleted), values: lastFields(history), updatedClock };
  }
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
    const entity: Entity = { history: [operation], record: null, fieldCount: 0 };
    entity.record = replay(entity);
    shelf.byId.set(operation.entityId, entity);
    shelf.list.push(entity);
    return;
  }
  entity.history.push(operation);
  // Most operations come in order. Applying them at once is faster than later, when the processor
  // would have to fetch each of them from memory again.
  let { record } = entity;
  if (record && operation.clock > record.updatedClock) {
    if (Object.isFrozen(record)) record = { ...record, values: { ...record.values } };
    apply(operation, entity, record);
    entity.record = entity.fieldCount > MOST_FIELDS ? null : record;
  } else entity.record = null;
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

function recordOf(entity: Entity): Draft {
  if (entity.record) return entity.record;
  entity.history.sort(compareOperations);
  entity.record = replay(entity);
  return entity.record;
}

// Values nested more deeply than this, which no page makes, stay as they are, so that a hostile one can't
// exhaust the stack.
const DEEPEST = 100;

function freeze(value: object, depth = 0): void {
  if (depth > DEEPEST || Object.isFrozen(value)) return;
  for (const inner of Object.values(Object.freeze(value))) {
    if (typeof inner === 'object' && inner !== null) freeze(inner, depth + 1);
  }
}

/** The record for others, who share it: nobody can change it, nor through it the log. */
function shownRecordOf(entity: Entity): MaterializedRecord {
  const record = recordOf(entity);
  freeze(record);
  return record;
}

/** Every record and its history by `type/id`, in the order in which the entities first appear. */
export function everythingOf(view: View): {
  records: Map<string, MaterializedRecord>;
  history: Map<string, WorkspaceOperation[]>;
} {
  const entities = [...view.shelves.values()].flatMap((shelf) => shelf.list);
  const replayed = entities.map((entity) => ({
    record: shownRecordOf(entity),
    history: entity.history,
  }));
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
  return shelf.list.filter((entity) => !recordOf(entity).deleted).map(shownRecordOf);
}

/** One record, also a deleted one, or null. */
export function oneRecordOf(view: View, type: EntityType, id: string): MaterializedRecord | null {
  const entity = view.shelves.get(type)?.byId.get(id);
  return entity ? shownRecordOf(entity) : null;
}

/** A new list of one record's operations, in order. */
export function oneHistoryOf(view: View, type: EntityType, id: string): WorkspaceOperation[] {
  const entity = view.shelves.get(type)?.byId.get(id);
  if (!entity) return [];
  // Only replaying puts a history in order.
  recordOf(entity);
  return entity.history.slice();
}
