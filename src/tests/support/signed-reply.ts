// A made-up reply of the executor, for pages that are tested without a node.

import { resultDigest } from '../../node-runtime/workforce/node-authority.js';
import type { Fields } from '../../public/common/fields.js';
import { signedResultOfReply } from '../../public/workforce/signed-result.js';

/** The receipt has the reply's digest, but its signature is only a placeholder. */
export function signedReply(organizationId: string, employeeId: string): Fields {
  const reply = {
    ok: true,
    jobId: 'job',
    organizationId,
    employeeId,
    response: 'Rinse them every time.',
    externalActionsExecuted: false,
    nodeSoftwareSigned: true,
  };
  const receipt = { employeeId, resultSha256: resultDigest(signedResultOfReply(reply)) };
  return { ...reply, nodeSignedReceipt: { receipt, signature: 'signed' } };
}
