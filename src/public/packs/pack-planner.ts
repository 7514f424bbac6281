// The node runs this module too.

// How a pack plans its records. Each record has a key. When a live record with the same key exists
// already, it isn't planned again, so a plan that is built after the import is empty.

import type { Fields } from '../common/fields.js';
import { sha256Of } from '../common/sha256.js';
import { textOf } from '../common/text.js';
import type { StandingOf } from '../log/authorship.js';
import {
  type EntityType,
  itemsByType,
  type MaterializedRecord,
  type OperationLog,
} from '../log/core.js';

export interface PackWorkspace {
  readonly id: string;
  readonly name: string;
  readonly kind: string;
  readonly ops?: OperationLog;
  readonly standing?: StandingOf;
}

export interface PlannedChange {
  readonly entityType: EntityType;
  readonly entityId: string;
  readonly patch: Fields;
}

/**
 * A placeholder for a patch's `sourceSha256`. The digest is computed when the changes are asked
 * for, because pages can only hash asynchronously.
 */
export const DIGEST_OF_CONTENT = Symbol('digest of the content');

const awaitsDigest = ({ patch }: PlannedChange): boolean =>
  patch.sourceSha256 === DIGEST_OF_CONTENT;

const withDigest = (change: PlannedChange, sourceSha256: string): PlannedChange => ({
  ...change,
  patch: { ...change.patch, sourceSha256 },
});

export const countOf = (changes: readonly PlannedChange[], type: EntityType): number =>
  changes.filter(({ entityType }) => entityType === type).length;

export function createPlanner({ ops, standing }: PackWorkspace) {
  const planned: PlannedChange[] = [];
  const present = new Map<string, ReadonlyMap<unknown, MaterializedRecord>>();

  /**
   * Whether a record counts as the pack's own. An editor could write a record with a pack's key,
   * and that must not keep the real one from being planned.
   */
  const isPacksOwn = ({ type, id }: MaterializedRecord, keyField: string): boolean =>
    standing?.(type, id).isWritten([keyField]) !== false;

  /** The live record of that type that has this key in that field. */
  function find(type: EntityType, keyField: string, key: unknown): MaterializedRecord | undefined {
    const place = `${type} ${keyField}`;
    const records =
      present.get(place) ??
      new Map(
        itemsByType(ops, type)
          .filter((record) => isPacksOwn(record, keyField))
          .map((record) => [record.values[keyField], record]),
      );
    present.set(place, records);
    return records.get(key);
  }

  const has = (...sought: Parameters<typeof find>): boolean => find(...sought) !== undefined;

  /** Plans a new record and returns its id. */
  function add(
    entityType: EntityType,
    patch: Fields,
    entityId: string = crypto.randomUUID(),
  ): string {
    planned.push({ entityType, entityId, patch });
    return entityId;
  }

  return {
    find,
    has,
    add,

    addOnce(type: EntityType, keyField: string, patch: Fields): void {
      if (!has(type, keyField, patch[keyField])) add(type, patch);
    },

    changes: (): Promise<PlannedChange[]> =>
      Promise.all(
        planned.map(async (change) =>
          awaitsDigest(change)
            ? withDigest(change, await sha256Of(textOf(change.patch.content)))
            : change,
        ),
      ),

    /** The same for the node, which can hash synchronously. */
    changesHashedBy: (sha256: (text: string) => string): PlannedChange[] =>
      planned.map((change) =>
        awaitsDigest(change) ? withDigest(change, sha256(textOf(change.patch.content))) : change,
      ),
  };
}

export type Planner = ReturnType<typeof createPlanner>;
