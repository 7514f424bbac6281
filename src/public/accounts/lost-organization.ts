// Tells an organization that the node has lost from one that somebody merely left.

import { messageOf } from '../common/text.js';
import type { AccountApi } from '../ui/page.js';

/** The node's answer to everybody, members or not, about an organization that it doesn't know. */
const UNKNOWN = 'Registered organization required';

/** False also when the node can't be asked. */
export const hasLostOrganization = (
  request: AccountApi['request'],
  organizationId: string,
): Promise<boolean> =>
  request(`/api/workspaces/${organizationId}`).then(
    () => false,
    (error: unknown) => messageOf(error) === UNKNOWN,
  );
