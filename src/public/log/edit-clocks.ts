// The clocks of what somebody has just done. A clock that only counted changes would let the busier of
// two devices win over the later one. So an edit's clock is at least the time at which it was made, and
// still above everything that its member had seen.

import { mergeOperationLogs, type WorkspaceOperation } from './core.js';

const START = Date.UTC(2026, 0);
/** Whole seconds would leave it to chance which of two quick edits wins. */
const TICK_MS = 100;
/**
 * The highest clock that a relay takes from the first operation of a room. Time gets there in 2039, and
 * from then on clocks count changes again.
 */
const LAST_TICK = 2 ** 32 - 1;
/** So many edits of one append have clocks that count up, whatever they change. */
const MOST_COUNTED = 10;

const ticksAt = (time: number): number =>
  Math.min(Math.max(Math.floor((time - START) / TICK_MS), 0), LAST_TICK);

/** When an edit with this clock was made, by the node's time. A clock that only counted changes gives 2026. */
export const timeOfClock = (clock: number): number => START + clock * TICK_MS;

/**
 * Dates edits that were made together, in their order; each must have a clock above everything before
 * it. Most keep counting up. But an import of a full sheet would then be minutes ahead of the time, and
 * win over what others write into the same cells in those minutes. So its cells share their clock, which
 * says nothing about cells that are not the same.
 */
export function dateEdits(
  edits: readonly WorkspaceOperation[],
  time: number,
): readonly WorkspaceOperation[] {
  let clock = Math.max(edits[0]?.clock ?? 0, ticksAt(time)) - 1;
  const cells = new Set<string>();
  const dated = edits.map((edit, index) => {
    const { entityType, entityId } = edit;
    const shares = index >= MOST_COUNTED && entityType === 'cell' && !cells.has(entityId);
    if (!shares) {
      clock = Math.min(clock + 1, Number.MAX_SAFE_INTEGER);
      cells.clear();
    }
    if (entityType === 'cell') cells.add(entityId);
    return { ...edit, clock };
  });
  // Among equal clocks, the ids decide.
  return edits.length > MOST_COUNTED ? mergeOperationLogs(dated) : dated;
}
