// Says that a device has only a part of the active organization. Nothing else tells a half-filled page from
// one whose records are gone.

import type { StandingNotice } from '../ui/page.js';
import type { WorkspaceState } from '../workspace/state.js';

/** Most downloads end before anybody could read a line about them. */
const UNMENTIONED_MS = 3000;

/** Whether the room has, or may have, more than this device shows. */
function isIncomplete({ cursor, roomSize = 1, formerlyInRoom }: WorkspaceState): boolean {
  // A device that downloads everything anew goes on showing what it had.
  return Math.max(cursor, formerlyInRoom?.size ?? 0) < roomSize;
}

/** Makes the function that reads the notice; `redraw` has to lead to another call of it. */
export function createDownloadNotice(
  workspace: () => WorkspaceState | null,
  redraw: () => void,
): () => StandingNotice | null {
  /** Since when a workspace is incomplete: a moment ago, or for long enough to say so. */
  const waits = new WeakMap<WorkspaceState, { isLong: boolean }>();

  function beginWait(active: WorkspaceState): void {
    const wait = { isLong: false };
    waits.set(active, wait);
    setTimeout(() => {
      if (waits.get(active) !== wait) return;
      wait.isLong = true;
      redraw();
    }, UNMENTIONED_MS);
  }

  return () => {
    const active = workspace();
    if (!active) return null;
    if (!isIncomplete(active)) {
      waits.delete(active);
      return null;
    }
    if (!waits.has(active)) beginWait(active);
    if (!waits.get(active)?.isLong) return null;
    const { name, cursor } = active;
    // A new organization may have nothing to send.
    return {
      text:
        cursor === 0
          ? `This device is still waiting for “${name}”. What is missing here comes as soon as the connection to Wovent’s node allows.`
          : `Only a part of “${name}” has reached this device so far. The rest comes as soon as the connection to Wovent’s node allows.`,
    };
  };
}
