// Saving a large workspace waits for a quiet moment. Until then each edit also stands in a small
// entry of its own, which takes no time to write, so that not even a crash of the browser loses it.

import { mergeOperationLogs, type WorkspaceOperation } from '../../core.js';
import { fieldsOf, listOf } from '../../fields.js';
import type { LocalWorkspace } from '../page.js';

const PREFIX = 'wovent-unsaved-edits-v1:';

/** The browser's storage, as far as the page's store needs it. */
export interface StoreStorage {
  readonly length: number;
  key(index: number): string | null;
  getItem(key: string): string | null;
  /** Throws when there is no room. */
  setItem(key: string, value: string): void;
  removeItem(key: string): void;
}

export interface UnsavedEdits {
  keep(workspace: LocalWorkspace, operations: readonly WorkspaceOperation[]): void;
  /** Everything kept until now is part of the store. */
  forget(): void;
}

/**
 * Brings what an earlier page could not save any more into the workspaces, and keeps this page's
 * edits from now on. Each page has an entry of its own, so that two windows don't overwrite theirs.
 */
export function createUnsavedEdits(
  storage: StoreStorage,
  workspaces: readonly LocalWorkspace[],
): UnsavedEdits {
  const own = `${PREFIX}${crypto.randomUUID()}`;
  const found = Array.from({ length: storage.length }, (_, index) => storage.key(index)).filter(
    (key) => key?.startsWith(PREFIX),
  );
  for (const key of found) {
    for (const item of listOf(parsed(storage.getItem(key ?? '')))) {
      const { id, keyEpoch, operation } = fieldsOf(item);
      const workspace = workspaces.find((each) => each.id === id);
      // An edit made under an earlier key is not this one's to send. One made under a later key, which
      // was not saved with it, is held back when the key arrives again.
      if (!workspace || !(Number(keyEpoch) >= (workspace.keyEpoch ?? 1))) continue;
      workspace.ops = mergeOperationLogs(workspace.ops, [operation as WorkspaceOperation]);
    }
  }
  const kept: string[] = [];
  return {
    keep({ id, keyEpoch = 1 }, operations) {
      kept.push(...operations.map((operation) => JSON.stringify({ id, keyEpoch, operation })));
      try {
        storage.setItem(own, `[${kept.join()}]`);
      } catch {
        // The save that follows says when the storage is full.
      }
    },
    forget() {
      for (const key of found.splice(0)) storage.removeItem(key ?? '');
      if (kept.length === 0) return;
      kept.length = 0;
      storage.removeItem(own);
    },
  };
}

function parsed(text: string | null): unknown {
  try {
    return JSON.parse(text ?? '[]');
  } catch {
    return [];
  }
}
