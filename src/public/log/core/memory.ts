// Remembers the view of each log, so that a question costs only what the log has gained since the
// last one.
//
// Logs only grow and operations never change: that is what makes remembering possible. A caller may
// push onto its log or build a longer one from it. Every answer still begins by comparing the log's
// elements with those taken in earlier, so a log that was cut, reordered or had elements replaced is
// replayed anew. Only a change inside an operation goes unseen.
import type { WorkspaceOperation } from './operation.js';
import { emptyView, takeIn, type View } from './view.js';

export type OperationLog = readonly WorkspaceOperation[];

interface Memory {
  readonly view: View;
  /** The log's first elements as they were taken in, whether valid or not. */
  readonly taken: readonly unknown[];
  readonly length: number;
  /**
   * How many operations the view had at that time. If it has more now, it has been extended for
   * another log and no longer fits this one.
   */
  readonly count: number;
  /**
   * The log itself if it was frozen at that time, as the node's logs are. A frozen log can't have
   * changed, so its elements need no comparing.
   */
  readonly frozen: OperationLog | null;
}

const byLog = new WeakMap<OperationLog, Memory>();
/** Finds the view of the log from which a longer copy was made. */
const byFirstOperation = new WeakMap<WorkspaceOperation, Memory>();

function beginsWith(log: OperationLog, elements: readonly unknown[], length: number): boolean {
  if (log.length < length) return false;
  for (let index = 0; index < length; index += 1) {
    // `===` would read from both operations, whose memory is spread wide, in case they are numbers.
    if (!Object.is(elements[index], log[index])) return false;
  }
  return true;
}

const isCurrent = (log: OperationLog, { view, taken, length, count, frozen }: Memory): boolean =>
  view.operations.length === count && (log === frozen || beginsWith(log, taken, length));

/**
 * Remembers a view for a log whose elements it has all taken in. `taken` is a list that begins with
 * the same elements and keeps them, whatever the log's owner does.
 */
export function remember(log: OperationLog, view: View, taken: readonly unknown[]): void {
  const frozen = Object.isFrozen(log) ? log : null;
  const memory = { view, taken, length: log.length, count: view.operations.length, frozen };
  byLog.set(log, memory);
  const [first] = log;
  if (typeof first === 'object' && first !== null) byFirstOperation.set(first, memory);
}

/** The view of a log, with everything that the log has gained since it was last asked for. */
export function viewOf(log: OperationLog): View {
  const known = [byLog.get(log), log[0] && byFirstOperation.get(log[0])];
  const memory = known.find((each) => each && isCurrent(log, each));
  // A log that was frozen since then needs no comparing from now on.
  const isNoted = memory?.frozen === log || !Object.isFrozen(log);
  if (memory?.length === log.length && isNoted) return memory.view;
  const view = memory?.view ?? emptyView();
  takeIn(view, log, memory?.length);
  // The log is copied only when some of its elements were invalid or repeated, or when the view has
  // been sorted since. Otherwise the view's own list has the same elements.
  const { operations } = view;
  const isSame = operations.length === log.length && (!memory || memory.taken === operations);
  remember(log, view, isSame ? operations : log.slice());
  return view;
}
