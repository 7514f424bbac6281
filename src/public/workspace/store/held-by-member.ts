// Held edits stay with their member. Several people may use one device, each with an account of their
// own: while somebody else is signed in, a member's held edits wait aside, where they neither show nor
// stop anything, and they come back when their member does.

import { compareTexts } from '../../common/text.js';
import type { KeyEpochQuarantine, LocalWorkspace } from '../../ui/page.js';

/** Everything that a workspace holds back, whoever it is held for. */
export const heldForAnybody = ({
  keyEpochQuarantine,
  setAsideEdits = [],
}: LocalWorkspace): readonly KeyEpochQuarantine[] =>
  keyEpochQuarantine ? [keyEpochQuarantine, ...setAsideEdits] : setAsideEdits;

/**
 * Makes the given member's held edits those that wait for review, and sets all others aside. What the
 * room holds had been sent after all, only the node's answer was lost: it isn't held any longer.
 */
export function showHeldEditsTo(
  userId: string,
  workspace: LocalWorkspace,
  held: readonly KeyEpochQuarantine[] = heldForAnybody(workspace),
): void {
  const settled = new Set(workspace.reviewedEdits);
  const byMember = new Map<string, KeyEpochQuarantine>();
  // Two windows with different members may both have held an edit. It is whose it was first, so that
  // both windows decide alike and nobody discards what another one still wants to see.
  const byAge = held.toSorted(
    (a, b) => compareTexts(a.createdAt, b.createdAt) || compareTexts(a.userId, b.userId),
  );
  for (const each of byAge) {
    const earlier = byMember.get(each.userId);
    const edits = each.edits.filter(({ opId }) => !settled.has(opId) && !workspace.sent.has(opId));
    if (edits.length === 0) continue;
    for (const { opId } of edits) settled.add(opId);
    byMember.set(each.userId, {
      ...(earlier ?? each),
      edits: [...(earlier?.edits ?? []), ...edits],
    });
  }
  workspace.keyEpochQuarantine = byMember.get(userId) ?? null;
  byMember.delete(userId);
  workspace.setAsideEdits = [...byMember.values()];
}
