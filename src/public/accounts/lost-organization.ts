// Tells an organization that the node has lost from one that somebody merely left.

import { codeOf } from '../common/refusal-codes.js';
import type { AccountApi } from '../ui/page.js';

/** False also when the node can't be asked. */
export const hasLostOrganization = (
  request: AccountApi['request'],
  organizationId: string,
): Promise<boolean> =>
  request(`/api/workspaces/${organizationId}`).then(
    () => false,
    (error: unknown) => codeOf(error) === 'ORGANIZATION_UNKNOWN',
  );
