// Held edits: edits that were still unsent when the organization's key changed. They belong to one
// member. Several members may share a device, so only the signed-in member's are up for review
// (`keyEpochQuarantine`); the others' are set aside, where they neither show nor stop any push.

import { compareTexts } from '../common/text.js';
import type { WorkspaceOperation } from '../log/core.js';
import type { KeyEpochQuarantine } from '../ui/page.js';

export const FIRST_EPOCH = 1;

export interface HeldEdits {
  readonly keyEpochQuarantine?: KeyEpochQuarantine | null;
  /** What is held for the other members who use this device. */
  readonly setAsideEdits?: readonly KeyEpochQuarantine[];
}

/** The edits that wait for the signed-in member's review. */
export const heldEdits = (workspace: HeldEdits): readonly WorkspaceOperation[] =>
  workspace.keyEpochQuarantine?.edits ?? [];

export const heldForAnybody = ({
  keyEpochQuarantine,
  setAsideEdits = [],
}: HeldEdits): readonly KeyEpochQuarantine[] =>
  keyEpochQuarantine ? [keyEpochQuarantine, ...setAsideEdits] : setAsideEdits;

/**
 * Whether an edit is the record of the organization itself, which the store adds to an empty log with the
 * lowest clock. No member wrote it, so it is no change that anybody has to look at.
 */
export const isMadeByStore = (
  organizationId: string,
  { entityType, entityId, clock }: WorkspaceOperation,
): boolean => entityType === 'workspace' && entityId === organizationId && clock === 1;

/** Holds edits back for their member; null when there are none. */
export function holdEdits(
  edits: readonly WorkspaceOperation[],
  held: {
    readonly organizationId: string;
    readonly userId: string;
    readonly oldKeyEpoch: number | undefined;
  },
): KeyEpochQuarantine | null {
  const { organizationId, userId, oldKeyEpoch = FIRST_EPOCH } = held;
  const written = edits.filter((edit) => !isMadeByStore(organizationId, edit));
  // When an `opId` occurs twice, the first position and the last content count.
  const byId = new Map(written.map((edit) => [edit.opId, edit]));
  if (byId.size === 0) return null;
  return {
    organizationId,
    userId,
    oldKeyEpoch,
    edits: [...byId.values()],
    createdAt: new Date().toISOString(),
    requiresHumanReview: true,
  };
}

/** Joins what is held for one member. Edits are reapplied in this order, and so after those that they were made from. */
function joinHeld(quarantines: readonly [KeyEpochQuarantine, ...KeyEpochQuarantine[]]) {
  const [first] = quarantines;
  if (quarantines.length === 1) return first;
  const edits = quarantines.flatMap((held) => held.edits).sort((a, b) => a.clock - b.clock);
  return { ...first, edits };
}

/** Merges quarantines into one for each member, in which every edit occurs once. */
export function groupByMember(
  quarantines: readonly KeyEpochQuarantine[],
  isStillHeld: (opId: string) => boolean,
): Map<string, KeyEpochQuarantine> {
  // Two windows, signed in as two members, can each hold the same edit after a key change. If both
  // kept it, one member could discard what the other still means to review. The older quarantine gets
  // it, by an order that is the same in every window.
  const oldestFirst = quarantines.toSorted(
    (a, b) => compareTexts(a.createdAt, b.createdAt) || compareTexts(a.userId, b.userId),
  );
  const assigned = new Set<string>();
  const byMember = new Map<string, [KeyEpochQuarantine, ...KeyEpochQuarantine[]]>();
  for (const quarantine of oldestFirst) {
    const edits = quarantine.edits.filter(({ opId }) => !assigned.has(opId) && isStillHeld(opId));
    if (edits.length === 0) continue;
    for (const { opId } of edits) assigned.add(opId);
    const held = { ...quarantine, edits };
    const earlier = byMember.get(quarantine.userId);
    if (earlier) earlier.push(held);
    else byMember.set(quarantine.userId, [held]);
  }
  return new Map([...byMember].map(([userId, held]) => [userId, joinHeld(held)]));
}
