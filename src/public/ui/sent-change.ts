// Changes that a full device couldn't keep, and that the node has all the same.

import type { LocalWorkspace, Page } from './page.js';

/**
 * Whether a writer's change that is not on the disk has reached the node. Its draft has to go then: the next
 * page would call the text unsaved, and whoever saved it again would have it twice.
 */
export async function isSentAnyway(
  changed: LocalWorkspace,
  { workspace, catchUp }: Pick<Page, 'workspace' | 'catchUp'>,
): Promise<boolean> {
  // While edits are held, a synchronization ends well without sending any.
  const isHeldBack = Boolean(changed.keyEpochQuarantine?.edits.length);
  return !isHeldBack && workspace() === changed && catchUp();
}
