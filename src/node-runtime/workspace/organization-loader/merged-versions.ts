// Who answers for a record in which several have written at once. An edit that merges two versions can come from any
// device, and any editor could forge one. So the node works it out again. Only where it comes to the very same edit, the
// words are those of the two writers.

import { setImmediate } from 'node:timers/promises';
import { historyOf, type OperationLog, type WorkspaceOperation } from '../../../public/log/core.js';
import { ancestryOf } from '../../../public/log/versions/ancestry.js';
import { follows, isMerge } from '../../../public/log/versions/edit-ids.js';
import { versionsMergedBy } from '../../../public/log/versions/merges.js';
import { lastOf, only } from '../../../public/log/versions/places.js';

/** Others are served after so many records. */
const RECORDS_AT_ONCE = 1000;
/** So many are worked out at a time. An editor could forge thousands, and others wait for the organization. */
const MOST_AT_ONCE = 500;
/** Nobody leaves so many versions of a record side by side that one merge after the other brings them together. */
const MOST_VERSIONS = 100;

const recordOf = ({ entityType, entityId }: WorkspaceOperation): string =>
  `${entityType}/${entityId}`;

/** Whether each edit was made from the one before it, as nearly always. An editor can send one under another one's name. */
const isChain = (history: OperationLog): boolean =>
  history.every((edit, place) => {
    const before = history[place - 1];
    return !before || follows(edit, before);
  }) && new Set(history.map(({ opId }) => opId.slice(0, 13))).size === history.length;

/** The edits that the writer of no later one had seen. What each of them says can show in the record. */
async function latestVersions(history: OperationLog): Promise<OperationLog> {
  if (isChain(history)) return history.slice(-1);
  await setImmediate();
  const { edits, seenBy } = ancestryOf(history);
  const latest: WorkspaceOperation[] = [];
  for (let left = only(edits.length) - 1n; left !== 0n && latest.length <= MOST_VERSIONS; ) {
    const place = lastOf(left);
    latest.push(...edits.slice(place, place + 1));
    left &= ~(seenBy(place) | only(place));
  }
  return latest;
}

/**
 * Notes whose words a record holds, where that isn't only the writer of its last edit: the ids of the edits behind that
 * one, or none if a merge among them is forged. An edit that arrives later can change what an earlier one was made from.
 */
export async function traceMerges(
  log: OperationLog,
  arrived: OperationLog,
  sources: Map<string, readonly string[]>,
): Promise<void> {
  const find = historyOf(log);
  const traced = new Map<WorkspaceOperation, readonly string[]>();

  /** The edits behind some versions, or none where somebody has made up one of them. */
  async function traceAll(history: OperationLog, versions: OperationLog) {
    const behind: (readonly string[])[] = [];
    for (const version of versions) behind.push(await trace(history, version));
    const all = behind.flat();
    const isKnown = behind.every(({ length }) => length > 0) && all.length <= MOST_VERSIONS;
    return isKnown ? all : [];
  }

  async function trace(
    history: OperationLog,
    edit: WorkspaceOperation,
  ): Promise<readonly string[]> {
    if (!isMerge(edit)) return [edit.opId];
    const known = traced.get(edit);
    if (known || traced.size === MOST_AT_ONCE) return known ?? [];
    traced.set(edit, []);
    await setImmediate();
    const found = await traceAll(history, await versionsMergedBy(history, edit));
    traced.set(edit, found);
    return found;
  }

  const records = new Map<string, WorkspaceOperation>();
  for (const edit of arrived.toReversed()) records.set(recordOf(edit), edit);
  for (const [place, { entityType, entityId }] of [...records.values()].entries()) {
    if (place % RECORDS_AT_ONCE === RECORDS_AT_ONCE - 1) await setImmediate();
    const history = find(entityType, entityId);
    const latest = await latestVersions(history);
    const [last] = latest;
    const isByOne = latest.length === 1 && last && !isMerge(last);
    if (last && !isByOne) sources.set(last.opId, await traceAll(history, latest));
  }
}
