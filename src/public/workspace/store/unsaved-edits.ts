// Saving a large workspace waits for a quiet moment. Until then each edit also stands in a small
// entry of its own, which takes no time to write, so that not even a crash of the browser loses it.

import { fieldsOf, listOf } from '../../common/fields.js';
import { textOf } from '../../common/text.js';
import { mergeOperationLogs, type WorkspaceOperation } from '../../log/core.js';
import type { LocalWorkspace } from '../../ui/page.js';
import { holdEdits } from '../organization-key-epoch.js';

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
  keep(workspace: LocalWorkspace, operations: readonly WorkspaceOperation[], userId: string): void;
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
      const { id, keyEpoch, operation, userId } = fieldsOf(item);
      const workspace = workspaces.find((each) => each.id === id);
      if (!workspace) continue;
      const edits = mergeOperationLogs([operation as WorkspaceOperation]);
      const oldKeyEpoch = Number(keyEpoch);
      if (oldKeyEpoch < (workspace.keyEpoch ?? 1)) {
        // Another window had saved a newer key already, so the edit is held back for its member.
        const editOf = { organizationId: workspace.id, userId: textOf(userId), oldKeyEpoch };
        const held = holdEdits(edits, editOf);
        if (held) workspace.setAsideEdits = [...(workspace.setAsideEdits ?? []), held];
      } else {
        // One made under a later key, which was not saved with it, is held when the key arrives again.
        workspace.ops = mergeOperationLogs(workspace.ops, edits);
      }
    }
  }
  const kept: string[] = [];
  return {
    keep({ id, keyEpoch = 1 }, operations, userId) {
      kept.push(
        ...operations.map((operation) => JSON.stringify({ id, keyEpoch, operation, userId })),
      );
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
