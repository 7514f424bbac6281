// Sends what a member wrote in one organization before they went on to another. It says “Saved” there, and
// nobody else would see it until the member went back.

import type { WorkspaceOperation } from '../../log/core.js';
import { statusOf } from '../../ui/node-calls.js';
import type { WorkspaceState } from '../state.js';

/** An edit that isn't valid, and an organization that is full. */
const FINAL: ReadonlySet<number> = new Set([400, 413]);

export function createElsewhere(options: {
  /** The member's organizations besides the active one. */
  readonly others: () => readonly WorkspaceState[];
  /** The last edit that could be sent from an organization. */
  readonly lastWaiting: (record: WorkspaceState) => WorkspaceOperation | undefined;
  readonly synchronize: (record: WorkspaceState) => Promise<unknown>;
}) {
  const { others, lastWaiting, synchronize } = options;
  let current: { readonly record: WorkspaceState; readonly done: Promise<void> } | null = null;
  let latest: WorkspaceState | undefined;
  /** The last edit of each organization that its relay doesn't take. */
  const refused = new WeakMap<WorkspaceState, WorkspaceOperation>();

  async function sendFrom(record: WorkspaceState): Promise<void> {
    try {
      await synchronize(record);
    } catch (error) {
      // What these say of the edits stays true. After any other failure the next step tries again.
      if (!FINAL.has(statusOf(error))) return;
    }
    const last = lastWaiting(record);
    if (last) refused.set(record, last);
  }

  return {
    /** Begins with the next organization in which something waits, unless one is at work. */
    send(): void {
      if (current) return;
      const records = others();
      // One whose copy on the node is damaged fails each time, and must not keep the others waiting.
      const next = records.findIndex((each) => each === latest) + 1;
      const record = [...records.slice(next), ...records.slice(0, next)].find((each) => {
        const last = lastWaiting(each);
        return last !== undefined && last !== refused.get(each);
      });
      if (!record) return;
      latest = record;
      const done = sendFrom(record).finally(() => {
        current = null;
      });
      current = { record, done };
    },
    /** Waits until an organization is no longer at work here. */
    async leave(record: WorkspaceState): Promise<void> {
      if (current?.record === record) await current.done;
    },
  };
}
