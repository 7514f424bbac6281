// Lets other applications keep their own records in an organization's log. They reach records of
// the type `external` and nothing else. Data is copied on its way in and out, because what is in the
// log gets frozen, and an application may go on changing its own.

import { canBeWritten } from '../common/fields.js';
import { is } from '../common/shapes.js';
import { itemsByType, newOperation, type OperationLog, type WorkspaceOperation } from './core.js';

const NAME = /^[a-z][a-z0-9_.-]{1,60}$/;
const LONGEST_RECORD_ID = 120;
const LONGEST_ENTITY_ID = 100;
const LONGEST_DATA = 18_000;

type AppData = Readonly<Record<string, unknown>>;

interface AppRecord {
  /** The record's own id within its application. */
  readonly id: string;
  readonly data: AppData;
  readonly updatedClock: number;
}

const isName = (value: unknown): boolean => typeof value === 'string' && NAME.test(value);

/** Builds a change of an application's record; the caller merges it into the log like any other. */
export function makeAppChange(options: {
  readonly actor: string;
  readonly log: OperationLog | null | undefined;
  readonly appId: string;
  readonly recordType: string;
  readonly recordId: string;
  readonly data?: AppData;
  readonly deleted?: boolean;
}): WorkspaceOperation {
  const { actor, log, appId, recordType, recordId, data = {}, deleted = false } = options;
  const identified =
    isName(appId) &&
    isName(recordType) &&
    typeof recordId === 'string' &&
    recordId.length > 0 &&
    recordId.length <= LONGEST_RECORD_ID;
  if (!identified) throw new Error('Invalid app record identifiers');
  if (!is.fields(data)) throw new Error('Data must be an object');
  const entityId = `${appId}/${recordType}/${recordId}`;
  if (entityId.length > LONGEST_ENTITY_ID) {
    throw new Error('Combined record identifier is too long');
  }
  const given = { appId, recordType, recordId, data };
  const text = canBeWritten(given) ? JSON.stringify(data) : null;
  if (text === null || text.length > LONGEST_DATA) {
    throw new Error('Record exceeds prototype size limit');
  }
  const patch = { ...given, data: JSON.parse(text) as unknown };
  return newOperation({ actor, log, entityType: 'external', entityId, patch, deleted });
}

/** An application's live records of one type, the last changed first. */
export function readAppRecords(
  log: OperationLog | null | undefined,
  appId: string,
  recordType: string,
): AppRecord[] {
  if (!isName(appId) || !isName(recordType)) throw new Error('Invalid app identifier');
  return itemsByType(log, 'external').flatMap(({ values, updatedClock }) => {
    const { recordId: id, data } = values;
    const own = values.appId === appId && values.recordType === recordType;
    return own && typeof id === 'string' && is.fields(data)
      ? [{ id, data: structuredClone(data), updatedClock }]
      : [];
  });
}
