// What the tool for removing a member does to a node, as a test needs it.

import { rotateOfflineOrganizationKey } from '../../../node-runtime/telk-runtime/org-key-rotation.js';
import { fieldsOf } from '../../../public/common/fields.js';
import type { startTestNode } from '../../support/node.js';

/** Stops the node, removes the member with this session, which gives the organization a new key, and starts it. */
export async function removeMember(
  node: Awaited<ReturnType<typeof startTestNode>>,
  organizationId: string,
  token: string,
): Promise<void> {
  const { user } = await node.call('GET', '/api/auth/me', token);
  await node.restart(() =>
    rotateOfflineOrganizationKey({
      root: node.root,
      organizationId,
      removeUserId: String(fieldsOf(user).id),
      offlineExclusive: true,
      ownerConfirmed: true,
    }),
  );
}
