// Edits that stay on this device until their member decides on them.

import type { WorkspaceOperation } from '../log/core.js';
import type { Page } from '../ui/page.js';
import type { DeviceMembers } from '../workspace/device-members.js';
import { heldEdits } from '../workspace/held-edits.js';
import { unsentEditsBy } from '../workspace/state.js';
import type { PageStore } from '../workspace/store.js';

/**
 * Why edits wait:
 *
 *   held      the organization's key changed before they were sent
 *   former    their account is lost, and its address has a new one
 *   unshared  their member is a viewer, and can't share changes
 */
export type WaitingKind = 'held' | 'former' | 'unshared';

/** The edits of a kind that wait for the signed-in member in the active workspace. */
export type WaitingEdits = (kind: WaitingKind) => readonly WorkspaceOperation[];

/** What marks a sheet as changed goes wherever its cells do. There is nothing to decide about it. */
export const isTimeStamp = ({ entityType, deleted, patch = {} }: WorkspaceOperation): boolean =>
  entityType === 'sheet' &&
  !deleted &&
  Object.keys(patch).every((name) => name.startsWith('veskContext'));

export function createWaitingEdits(
  page: Pick<Page, 'account' | 'role'>,
  store: Pick<PageStore, 'workspace'>,
  members: Pick<DeviceMembers, 'formerIds'>,
): WaitingEdits {
  return (kind) => {
    const [workspace, user] = [store.workspace(), page.account().user];
    if (!workspace || !user) return [];
    if (kind === 'held') {
      const { organizationId, userId } = workspace.keyEpochQuarantine ?? {};
      return organizationId === workspace.id && userId === user.id ? heldEdits(workspace) : [];
    }
    // A viewer could send neither kind, so there is only one to decide on.
    const isViewer = page.role() === 'viewer';
    if (isViewer !== (kind === 'unshared')) return [];
    const former = members.formerIds(user);
    const edits = unsentEditsBy(isViewer ? new Set([user.id, ...former]) : former, workspace);
    return edits.every(isTimeStamp) ? [] : edits;
  };
}
