// Two windows of the page write the same store. Neither may lose what the other one did, so a window
// that hears of the other's text joins it with its own records.

import { compareTexts } from '../../common/text.js';
import { mergeOperationLogs, type WorkspaceOperation } from '../../log/core.js';
import type { LocalWorkspace } from '../../ui/page.js';
import { holdEdits, unsentEdits } from '../organization-key-epoch.js';
import { heldForAnybody, showHeldEditsTo } from './held-by-member.js';

const idOf = ({ opId }: WorkspaceOperation): string => opId;

/** Both windows must prefer the same record, also when the epochs say nothing. */
function hasNewerKey(one: LocalWorkspace, other: LocalWorkspace): boolean {
  const { keyRestored = 0, keyEpoch = 1, secret } = one;
  const restored = keyRestored - (other.keyRestored ?? 0);
  const epochs = keyEpoch - (other.keyEpoch ?? 1);
  return (restored || epochs || compareTexts(secret, other.secret)) > 0;
}

/**
 * Brings the other window's record of an organization into this window's, in place, since parts of
 * the page hold on to it. `userId` is the member who is signed in here, or "".
 */
export function joinWorkspace(mine: LocalWorkspace, theirs: LocalWorkspace, userId: string): void {
  const sameKey = mine.secret === theirs.secret;
  const [newer, older] = hasNewerKey(theirs, mine) ? [theirs, mine] : [mine, theirs];
  mine.reviewedEdits = [
    ...new Set([...(mine.reviewedEdits ?? []), ...(theirs.reviewedEdits ?? [])]),
  ];
  const held = [...heldForAnybody(mine), ...heldForAnybody(theirs)];
  const known = new Set([...mine.reviewedEdits, ...held.flatMap(({ edits }) => edits.map(idOf))]);
  // What the older record had not sent under its key is held back, too.
  const late = sameKey ? [] : unsentEdits(older).filter(({ opId }) => !known.has(opId));
  if (late.length > 0 && userId === '') {
    // Nobody is here to hold the late edits for; the next list of memberships decides.
    showHeldEditsTo(userId, mine, held);
    return;
  }
  const lateOf = { organizationId: mine.id, userId, oldKeyEpoch: older.keyEpoch };
  const heldNow = holdEdits(late, lateOf);
  if (sameKey) {
    mine.ops = mergeOperationLogs(mine.ops, theirs.ops);
    mine.sent = new Set([...mine.sent, ...theirs.sent]);
    mine.keyRestored = Math.max(mine.keyRestored ?? 0, theirs.keyRestored ?? 0) || undefined;
    if (theirs.cursor > mine.cursor) {
      mine.cursor = theirs.cursor;
      mine.lastIv = theirs.lastIv;
    }
  } else if (newer === theirs) {
    const { secret, ops, sent, cursor, lastIv, keyEpoch, keyRestored } = theirs;
    Object.assign(mine, { secret, ops, sent, cursor, lastIv, keyRestored });
    if (keyEpoch !== undefined) mine.keyEpoch = keyEpoch;
  }
  showHeldEditsTo(userId, mine, heldNow ? [...held, heldNow] : held);
}

/** What a record knows of held edits: whose they are, and which were reviewed. */
const decisionsOf = (workspace: LocalWorkspace): string[] => [
  ...(workspace.reviewedEdits ?? []).map((opId) => `reviewed ${opId}`),
  ...heldForAnybody(workspace).flatMap(({ userId, edits }) =>
    edits.map(({ opId }) => `${userId} ${opId}`),
  ),
];

/** Whether a record has something that another's text lacks and that exists nowhere else. */
export function hasMoreThan(mine: LocalWorkspace, theirs: LocalWorkspace): boolean {
  if (mine.secret !== theirs.secret) return hasNewerKey(mine, theirs);
  const known = new Set([...theirs.ops.map(idOf), ...theirs.sent, ...decisionsOf(theirs)]);
  return [...unsentEdits(mine).map(idOf), ...decisionsOf(mine)].some((each) => !known.has(each));
}
