// What a device does when its organization's key changes: it moves its copy to the new key and holds
// back the edits that it had not sent yet. They were made under the old key, perhaps by somebody who
// has lost access since, so nothing uploads them before their own member has looked at them.

import { isTypedUuid } from '../common/identifiers.js';
import { mergeOperationLogs, validOperation, type WorkspaceOperation } from '../log/core.js';
import type { KeyEpochQuarantine, LocalWorkspace, OrganizationView } from '../ui/page.js';
import { withChanges } from './store/changes.js';

const failure = (text: string): Error => new Error(`WORKSPACE_KEY_EPOCH: ${text}`);

const FIRST_EPOCH = 1;

export const heldEdits = (workspace: LocalWorkspace): readonly WorkspaceOperation[] =>
  workspace.keyEpochQuarantine?.edits ?? [];

/** The edits of this device that the relay is not known to hold, in log order. */
export const unsentEdits = ({ ops, sent }: LocalWorkspace): WorkspaceOperation[] =>
  ops.filter((operation) => !sent.has(operation.opId) && validOperation(operation));

/** Holds edits back for their member; null when there are none. */
export function holdEdits(
  edits: readonly WorkspaceOperation[],
  held: {
    readonly organizationId: string;
    readonly userId: string;
    readonly oldKeyEpoch: number | undefined;
  },
): KeyEpochQuarantine | null {
  // Of an edit held twice the later copy counts, in the place of the first.
  const byId = new Map(edits.map((edit) => [edit.opId, edit]));
  if (byId.size === 0) return null;
  const { organizationId, userId, oldKeyEpoch = FIRST_EPOCH } = held;
  return {
    organizationId,
    userId,
    oldKeyEpoch,
    edits: [...byId.values()],
    createdAt: new Date().toISOString(),
    requiresHumanReview: true,
  };
}

export interface KeyEpochResult {
  readonly rotated: boolean;
  /** How many edits wait for review. */
  readonly held: number;
  readonly requiresHumanReview?: boolean;
}

/** Brings the key and epoch of a membership list into this device's copy of the organization. */
export function applyOrganizationKeyEpoch(
  workspace: LocalWorkspace,
  organization: Pick<OrganizationView, 'id' | 'secret'> & { readonly keyEpoch?: number },
  userId: string,
): KeyEpochResult {
  const { secret, keyEpoch } = organization ?? {};
  if (
    !workspace ||
    workspace.id !== organization?.id ||
    !isTypedUuid(userId) ||
    typeof secret !== 'string' ||
    secret.length !== 43
  ) {
    throw failure('trusted account identity and organization key required');
  }
  const epoch = Number.isInteger(keyEpoch) ? keyEpoch : undefined;
  const held = heldEdits(workspace);

  if (workspace.secret === secret) {
    if (
      epoch !== undefined &&
      Number.isInteger(workspace.keyEpoch) &&
      workspace.keyEpoch !== epoch
    ) {
      throw failure('server key epoch changed without a new key');
    }
    workspace.keyEpoch = epoch ?? workspace.keyEpoch ?? FIRST_EPOCH;
    return { rotated: false, held: held.length };
  }

  if (held.length > 0 && workspace.keyEpochQuarantine?.userId !== userId) {
    throw failure('unresolved prior-user rekey data must not migrate across accounts');
  }
  const oldKeyEpoch = workspace.keyEpoch;
  workspace.keyEpochQuarantine = holdEdits([...held, ...unsentEdits(workspace)], {
    organizationId: workspace.id,
    userId,
    oldKeyEpoch,
  });
  workspace.secret = secret;
  workspace.keyEpoch = epoch ?? (oldKeyEpoch ?? FIRST_EPOCH) + 1;
  // The room was sealed anew under the new key; it is downloaded again from its start.
  workspace.ops = [];
  workspace.sent = new Set();
  workspace.cursor = 0;
  const count = heldEdits(workspace).length;
  return { rotated: true, held: count, requiresHumanReview: count > 0 };
}

export type ReviewAction = 'reapply' | 'discard';

const belongsTo = (organizationId: string, { patch }: WorkspaceOperation): boolean => {
  const scope = patch?.scopeOrganizationId;
  return !scope || scope === organizationId;
};

/** Carries out what the member decided about the held edits. */
export function resolveOrganizationKeyQuarantine(
  workspace: LocalWorkspace,
  review: { readonly action: ReviewAction; readonly userId: string; readonly deviceActor: string },
): {
  readonly reviewed: true;
  readonly action: ReviewAction;
  readonly count: number;
  readonly requiresSync: boolean;
} {
  const { action, userId, deviceActor } = review;
  const quarantine = workspace.keyEpochQuarantine;
  if (
    !quarantine ||
    quarantine.organizationId !== workspace.id ||
    quarantine.userId !== userId ||
    !isTypedUuid(userId) ||
    !isTypedUuid(deviceActor) ||
    (action !== 'reapply' && action !== 'discard')
  ) {
    throw failure('same authenticated member, organization and explicit review required');
  }
  const { edits } = quarantine;
  if (
    !Array.isArray(edits) ||
    !edits.every((edit) => validOperation(edit) && belongsTo(workspace.id, edit))
  ) {
    throw failure('old offline operation integrity or tenant scope mismatch');
  }
  if (action === 'reapply') {
    workspace.ops = withChanges(mergeOperationLogs(workspace.ops), edits, deviceActor);
  }
  workspace.keyEpochQuarantine = null;
  // Another window may still hold these edits; it learns from here that they were dealt with.
  workspace.reviewedEdits = [...(workspace.reviewedEdits ?? []), ...edits.map((edit) => edit.opId)];
  return { reviewed: true, action, count: edits.length, requiresSync: action === 'reapply' };
}
