// Who answers for an edit that merges two versions of a record. Any device makes it, and any editor could forge one.
// So the node works it out again. Only where it comes to the very same edit, the words are those of the two writers.

import { setImmediate } from 'node:timers/promises';
import { historyOf, type OperationLog, type WorkspaceOperation } from '../../../public/log/core.js';
import { isMerge } from '../../../public/workspace/versions/ancestry.js';
import { versionsMergedBy } from '../../../public/workspace/versions/merges.js';

/** So many are worked out at a time. An editor could forge thousands, and others wait for the organization. */
const MOST_AT_ONCE = 500;
/** Nobody leaves so many versions of a record side by side that one merge after the other brings them together. */
const MOST_VERSIONS = 100;

/**
 * Notes for merges that have arrived whose words they hold: the ids of the edits behind each, or none if it is
 * forged. Only a record's last edit is ever asked about, so the others are left out.
 */
export async function traceMerges(
  log: OperationLog,
  arrived: OperationLog,
  sources: Map<string, readonly string[]>,
): Promise<void> {
  if (arrived.length === 0) return;
  const find = historyOf(log);
  let left = MOST_AT_ONCE;

  async function trace(
    history: OperationLog,
    edit: WorkspaceOperation,
  ): Promise<readonly string[]> {
    if (!isMerge(edit)) return [edit.opId];
    const known = sources.get(edit.opId);
    if (known || left === 0) return known ?? [];
    left -= 1;
    await setImmediate();
    const behind: (readonly string[])[] = [];
    for (const version of await versionsMergedBy(history, edit)) {
      behind.push(await trace(history, version));
    }
    const all = behind.flat();
    const isKnown = behind.every(({ length }) => length > 0) && all.length <= MOST_VERSIONS;
    const found = isKnown ? all : [];
    sources.set(edit.opId, found);
    return found;
  }

  for (const merge of arrived.toReversed()) {
    const history = find(merge.entityType, merge.entityId);
    if (history.at(-1) === merge) await trace(history, merge);
  }
}
