// Who answers for an edit that merges two versions of a record. Any device makes it, and any editor could forge one.
// So the node works it out again. Only where it comes to the very same edit, the words are those of the two writers.

import { setImmediate } from 'node:timers/promises';
import { historyOf, type OperationLog, type WorkspaceOperation } from '../../../public/log/core.js';
import { ancestryOf, isMerge } from '../../../public/log/versions/ancestry.js';
import { versionsMergedBy } from '../../../public/log/versions/merges.js';

/** So many are worked out at a time. An editor could forge thousands, and others wait for the organization. */
const MOST_AT_ONCE = 500;
/** Nobody leaves so many versions of a record side by side that one merge after the other brings them together. */
const MOST_VERSIONS = 100;

const recordOf = ({ entityType, entityId }: WorkspaceOperation): string =>
  `${entityType}/${entityId}`;

/** Whether the last edit of a record was made from all others. Another one can stand before it, and show in its place. */
function hasSeenAll(history: OperationLog): boolean {
  const { edits, all, seenBy } = ancestryOf(history);
  return seenBy(edits.length - 1) === all;
}

/**
 * Notes whose words the merges hold with which records end, as far as edits of them have arrived: the ids of the edits
 * behind each, or none if it is forged. An edit that arrives later can change what an earlier one was made from.
 */
export async function traceMerges(
  log: OperationLog,
  arrived: OperationLog,
  sources: Map<string, readonly string[]>,
): Promise<void> {
  if (sources.size === 0 && !arrived.some(isMerge)) return;
  const find = historyOf(log);
  const traced = new Map<WorkspaceOperation, readonly string[]>();

  async function trace(
    history: OperationLog,
    edit: WorkspaceOperation,
  ): Promise<readonly string[]> {
    if (!isMerge(edit)) return [edit.opId];
    const known = traced.get(edit);
    if (known || traced.size === MOST_AT_ONCE) return known ?? [];
    traced.set(edit, []);
    await setImmediate();
    const behind: (readonly string[])[] = [];
    for (const version of await versionsMergedBy(history, edit)) {
      behind.push(await trace(history, version));
    }
    const all = behind.flat();
    const isKnown = behind.every(({ length }) => length > 0) && all.length <= MOST_VERSIONS;
    const found = isKnown ? all : [];
    traced.set(edit, found);
    return found;
  }

  const records = new Map(arrived.toReversed().map((edit) => [recordOf(edit), edit]));
  for (const { entityType, entityId } of records.values()) {
    const history = find(entityType, entityId);
    const last = history.at(-1);
    if (!last || !isMerge(last)) continue;
    sources.set(last.opId, hasSeenAll(history) ? await trace(history, last) : []);
  }
}
