// Has an AI employee answer on the node, and hands the answer on only once the node has found its
// receipt in the job journal. Callers wait for `catchUp` first: the node knows only what was pushed.

import { fieldsOf } from '../common/fields.js';
import type { AccountApi } from '../ui/page.js';

export type SignedReply = Readonly<Record<string, unknown>>;

export type Task = { readonly employeeId: string; readonly runTests: boolean } & (
  | { readonly question: string }
  | { readonly assignmentId: string }
);

export async function executeSigned(order: {
  readonly request: AccountApi['request'];
  readonly organizationId: string;
  readonly task: Task;
  /** Throws for a reply that the caller doesn't accept. */
  readonly check: (reply: SignedReply) => unknown;
  /** The failure's text when the node doesn't confirm the receipt as this job's. */
  readonly unverified: string;
}): Promise<SignedReply> {
  const { request, organizationId, task, check, unverified } = order;
  const base = `/api/ai/orgs/${organizationId}`;
  const reply = fieldsOf(await request(`${base}/execute`, 'POST', task));
  await check(reply);
  // The receipt goes back as it came: the signature covers its keys in their order.
  const { receipt, signature } = fieldsOf(reply.nodeSignedReceipt);
  const { valid, taskId, hardwareAttested } = fieldsOf(
    await request(`${base}/receipts/verify`, 'POST', { receipt, signature }),
  );
  if (valid !== true || taskId !== reply.jobId || hardwareAttested !== false) {
    throw new Error(unverified);
  }
  return reply;
}
