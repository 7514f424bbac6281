// Names the organizations that the node has lost and this device still has. After a restore from an
// older backup they would otherwise just be missing, and somebody might clear the browser that holds
// their last copy.

import { hasLostOrganization } from '../accounts/lost-organization.js';
import type { Page } from '../ui/page.js';
import { rememberAccount } from '../ui/same-member.js';
import type { DeviceMembers } from '../workspace/device-members.js';
import type { WorkspaceState } from '../workspace/state.js';
import type { PageStore } from '../workspace/store.js';

/** Whether a workspace itself shows that somebody belonged to it, for devices that kept no note. */
const mentions = ({ managers, ops }: WorkspaceState, userId: string): boolean =>
  managers.includes(userId) || ops.some(({ patch }) => patch?.veskContextUserId === userId);

/**
 * Makes the function that notes the signed-in account's memberships and looks for lost organizations
 * anew; it never fails.
 */
export function watchLostOrganizations(
  page: Pick<Page, 'account' | 'render' | 'stand'>,
  store: Pick<PageStore, 'otherWorkspaces'>,
  members: DeviceMembers,
): () => Promise<void> {
  let lost: readonly WorkspaceState[] = [];
  let isSameAccount = (): boolean => false;

  page.stand('lost-organizations', () => {
    const { user } = page.account();
    if (lost.length === 0 || !user || !isSameAccount()) return null;
    const names = new Intl.ListFormat('en').format(lost.map(({ name }) => `“${name}”`));
    const [is, them] = lost.length === 1 ? ['is', 'it'] : ['are', 'them'];
    return {
      text: `${names} ${is} missing on Wovent’s node, probably since it was restored from an older backup. This browser still has ${them}, so don’t clear its data, and tell whoever runs the node.`,
      action: {
        label: 'Don’t show again',
        run() {
          for (const { id } of lost) members.dismiss(user, id);
          lost = [];
          page.render();
        },
      },
    };
  });

  return async () => {
    const { user, organizations, request } = page.account();
    if (!user) return;
    const memberships = organizations.map(({ id }) => id);
    members.note(user, memberships);
    const isSame = rememberAccount(page.account);
    const missed = store
      .otherWorkspaces()
      .filter(({ id }) => !members.isDismissed(user, id))
      .filter((each) => members.belonged(user, each.id) || mentions(each, user.id));
    const isLost = await Promise.all(missed.map(({ id }) => hasLostOrganization(request, id)));
    if (!isSame()) return;
    isSameAccount = isSame;
    const before = lost.length;
    lost = missed.filter((_, index) => isLost[index]);
    if (lost.length > 0 || before > 0) page.render();
  };
}
