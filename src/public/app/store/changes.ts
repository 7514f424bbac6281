import { newOperation, validOperation, type WorkspaceOperation } from '../../core.js';
import type { Change } from '../page.js';

/** A merged log with changes by one device added, each with a clock above everything before it. */
export function withChanges(
  log: readonly WorkspaceOperation[],
  changes: readonly Change[],
  actor: string,
): WorkspaceOperation[] {
  // Asking every operation for its clock would take longer than all the rest of an edit.
  const latest = log.at(-1)?.clock ?? 0;
  const operations = changes.map((change, index) => ({
    ...newOperation({ ...change, actor, log: null }),
    clock: Math.min(latest + index + 1, Number.MAX_SAFE_INTEGER),
  }));
  return log.concat(operations.filter(validOperation));
}
