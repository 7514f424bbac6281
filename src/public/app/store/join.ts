// Two windows of the page write the same store. Neither may lose what the other one did, so a window
// that hears of the other's text joins it with its own records.

import { mergeOperationLogs } from '../../core.js';
import { heldEdits, holdEdits, unsentEdits } from '../../organization-key-epoch.js';
import type { KeyEpochQuarantine, LocalWorkspace } from '../page.js';

/** Both windows must prefer the same record, also when the epochs say nothing. */
function hasNewerKey(one: LocalWorkspace, other: LocalWorkspace): boolean {
  const [epoch, otherEpoch] = [one.keyEpoch ?? 1, other.keyEpoch ?? 1];
  return epoch === otherEpoch ? one.secret > other.secret : epoch > otherEpoch;
}

type Held = KeyEpochQuarantine | null;

/**
 * What stays held back once both records are one: the held edits of both, and those that the older
 * record had not sent under its key. Null stands for nothing, undefined for edits of two members,
 * which never mix.
 */
function joinHeldEdits(
  newer: LocalWorkspace,
  older: LocalWorkspace,
  { reviewed, userId }: { readonly reviewed: readonly string[]; readonly userId: string },
): Held | undefined {
  const late = newer.secret === older.secret ? [] : unsentEdits(older);
  const edits = [...heldEdits(newer), ...heldEdits(older), ...late].filter(
    ({ opId }) => !reviewed.includes(opId),
  );
  if (edits.length === 0) return null;
  const earlier = [newer, older].flatMap(({ keyEpochQuarantine: held }) => held ?? []);
  const members = new Set(earlier.map((held) => held.userId));
  if (late.length > 0 && userId) members.add(userId);
  const [member] = members;
  if (!member || members.size > 1) return undefined;
  return holdEdits(edits, {
    organizationId: newer.id,
    userId: member,
    oldKeyEpoch: older.keyEpoch,
    ...earlier[0],
  });
}

/**
 * Brings the other window's record of an organization into this window's, in place, since parts of
 * the page hold on to it. `userId` is the member who is signed in here, or "".
 */
export function joinWorkspace(mine: LocalWorkspace, theirs: LocalWorkspace, userId: string): void {
  const reviewed = [...new Set([...(mine.reviewedEdits ?? []), ...(theirs.reviewedEdits ?? [])])];
  const sameKey = mine.secret === theirs.secret;
  const [newer, older] = hasNewerKey(theirs, mine) ? [theirs, mine] : [mine, theirs];
  const held = joinHeldEdits(newer, older, { reviewed, userId });
  // Without its held edits a record can't move to another key; the next list of memberships decides.
  if (held === undefined && !sameKey) return;
  if (held !== undefined) mine.keyEpochQuarantine = held;
  mine.reviewedEdits = reviewed;
  if (sameKey) {
    mine.ops = mergeOperationLogs(mine.ops, theirs.ops);
    mine.sent = new Set([...mine.sent, ...theirs.sent]);
    if (theirs.cursor > mine.cursor) {
      mine.cursor = theirs.cursor;
      mine.lastIv = theirs.lastIv;
    }
  } else if (newer === theirs) {
    const { secret, ops, sent, cursor, lastIv, keyEpoch } = theirs;
    Object.assign(mine, { secret, ops, sent, cursor, lastIv });
    if (keyEpoch !== undefined) mine.keyEpoch = keyEpoch;
  }
}

/** Whether a record has something that another's text lacks and that exists nowhere else. */
export function hasMoreThan(mine: LocalWorkspace, theirs: LocalWorkspace): boolean {
  if (mine.secret !== theirs.secret) return hasNewerKey(mine, theirs);
  const reviewed = new Set(theirs.reviewedEdits);
  const known = new Set([
    ...theirs.ops.map(({ opId }) => opId),
    ...theirs.sent,
    ...heldEdits(theirs).map(({ opId }) => opId),
  ]);
  return (
    (mine.reviewedEdits ?? []).some((opId) => !reviewed.has(opId)) ||
    [...unsentEdits(mine), ...heldEdits(mine)].some(({ opId }) => !known.has(opId))
  );
}
