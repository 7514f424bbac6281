// Says that the node's copy of the active organization is damaged. New devices then get nothing of it,
// and no member can mend that.

import type { LocalWorkspace, Page, StandingNotice } from '../ui/page.js';

/** Makes the function that takes the condition of a workspace's copy after each synchronization. */
export function watchRooms(
  page: Pick<Page, 'workspace' | 'render' | 'stand'>,
  /** What else may keep a part of the organization from this device. */
  otherwise: () => StandingNotice | null,
): (workspace: LocalWorkspace, isDamaged: boolean) => void {
  const damaged = new Set<LocalWorkspace>();

  page.stand('damaged-room', () => {
    const workspace = page.workspace();
    if (!workspace || !damaged.has(workspace)) return otherwise();
    return {
      text: `The copy of “${workspace.name}” on Wovent’s node is damaged, so not everything arrives on this device. What you write here is kept. Tell whoever runs the node: they can mend the copy with a backup.`,
    };
  });

  return (workspace, isDamaged) => {
    if (damaged.has(workspace) === isDamaged) return;
    if (isDamaged) damaged.add(workspace);
    else damaged.delete(workspace);
    page.render();
  };
}
