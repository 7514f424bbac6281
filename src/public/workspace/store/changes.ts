import { newOperation, validOperation, type WorkspaceOperation } from '../../log/core.js';
import type { Change } from '../../ui/page.js';

/** A merged log with changes by one device added, each with a clock above everything before it. */
export function withChanges(
  log: readonly WorkspaceOperation[],
  changes: readonly Change[],
  actor: string,
): WorkspaceOperation[] {
  // In a merged log the last operation has the largest clock. Asking all of them would take longer
  // than the rest of an edit.
  let latest = log.slice(-1);
  const operations = changes.map((change) => {
    const operation = newOperation({ ...change, actor, log: latest });
    latest = [operation];
    return operation;
  });
  return log.concat(operations.filter(validOperation));
}
