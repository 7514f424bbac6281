// What a device does when its organization's key changes: it moves its copy to the new key and holds
// back the edits that it had not sent yet. They were made under the old key, perhaps by somebody who
// has lost access since, so nothing uploads them before their own member has looked at them.

import { isUuidInAnyCase } from '../common/identifiers.js';
import { validOperation, type WorkspaceOperation } from '../log/core.js';
import type { KeyEpochQuarantine, OrganizationView } from '../ui/page.js';
import { FIRST_EPOCH, heldEdits, holdEdits } from './held-edits.js';
import {
  appendChanges,
  holdForMakers,
  idOf,
  markReviewed,
  mergeTrusted,
  restartUnderKey,
  setDetails,
  setQuarantine,
  showHeldEditsTo,
  unsentEdits,
  unsentMerges,
  type WorkspaceState,
} from './state.js';

const failure = (text: string): Error => new Error(`WORKSPACE_KEY_EPOCH: ${text}`);

/**
 * Brings the key and epoch of a membership list into this device's copy of the organization. `held` says how many edits
 * wait for review.
 */
export function applyOrganizationKeyEpoch(
  workspace: WorkspaceState,
  organization: Pick<OrganizationView, 'id' | 'secret'> & { readonly keyEpoch?: number },
  userId: string,
) {
  const { secret, keyEpoch } = organization ?? {};
  if (
    !workspace ||
    workspace.id !== organization?.id ||
    !isUuidInAnyCase(userId) ||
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
    setDetails(workspace, { keyEpoch: epoch ?? workspace.keyEpoch ?? FIRST_EPOCH });
    return { rotated: false, held: held.length };
  }

  if (held.length > 0 && workspace.keyEpochQuarantine?.userId !== userId) {
    throw failure('unresolved prior-user rekey data must not migrate across accounts');
  }
  const oldKeyEpoch = workspace.keyEpoch;
  const owner = { organizationId: workspace.id, userId, oldKeyEpoch };
  const merges = unsentMerges(workspace);
  const unsent = holdForMakers(workspace, unsentEdits(workspace), owner);
  const isOwn = (each: KeyEpochQuarantine): boolean => each.userId === userId;
  const own = unsent.filter(isOwn).flatMap(({ edits }) => edits);
  setQuarantine(workspace, holdEdits([...held, ...own], owner));
  restartUnderKey(workspace, { secret, keyEpoch: epoch ?? (oldKeyEpoch ?? FIRST_EPOCH) + 1 });
  mergeTrusted(workspace, merges);
  const others = unsent.filter((each) => !isOwn(each));
  if (others.length > 0) showHeldEditsTo(userId, workspace, others);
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
  workspace: WorkspaceState,
  review: { readonly action: ReviewAction; readonly userId: string; readonly deviceActor: string },
) {
  const { action, userId, deviceActor } = review;
  const quarantine = workspace.keyEpochQuarantine;
  if (
    !quarantine ||
    quarantine.organizationId !== workspace.id ||
    quarantine.userId !== userId ||
    !isUuidInAnyCase(userId) ||
    !isUuidInAnyCase(deviceActor) ||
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
  if (action === 'reapply') appendChanges(workspace, edits, deviceActor);
  setQuarantine(workspace, null);
  // Another window may still hold these edits, and would bring them back when the two are joined.
  markReviewed(workspace, edits.map(idOf));
  return { reviewed: true, action, count: edits.length, requiresSync: action === 'reapply' };
}
