// Has an AI employee answer on the node, and hands the answer on only once it matches its receipt
// and the node has found that in the job journal. Callers wait for `catchUp` first: the node knows
// only what was pushed.

import { type Fields, fieldsOf } from '../common/fields.js';
import { sha256Of } from '../common/sha256.js';
import { textOf } from '../common/text.js';
import { statusOf } from '../ui/node-calls.js';
import type { AccountApi } from '../ui/page.js';
import { pause } from '../ui/pause.js';
import { signedResultOfReply } from './signed-result.js';

export type SignedReply = Fields;

export type Task = { readonly employeeId: string; readonly runTests: boolean } & (
  | { readonly question: string }
  | { readonly assignmentId: string; readonly wordsSha256: string }
);

/** The node keeps the place free for three seconds for somebody whom it has turned away. */
const ASK_AGAIN_MS = 2000;
/** A busy node says so at once. When it doesn't, it is at work on the question. */
const ACCEPTED_AFTER_MS = 1000;

export const EMPLOYEES_ARE_BUSY =
  'AI employees answer one at a time, and another one is still at work. Your question waits for its turn.';

/** Somebody who waits for an answer. */
export interface Waiting {
  /** Whether they still do. Until then a busy node is asked again. */
  readonly isWanted: () => boolean;
  /** Told when the node turns out to be busy, and when it has taken up the question. */
  readonly onBusy?: ((isBusy: boolean) => void) | undefined;
}

async function askUntilFree<Reply>(
  ask: () => Promise<Reply>,
  { isWanted, onBusy }: Waiting,
): Promise<Reply> {
  let accepted: ReturnType<typeof setTimeout> | undefined;
  for (;;) {
    try {
      return await ask().finally(() => clearTimeout(accepted));
    } catch (error) {
      if (statusOf(error) !== 429 || !isWanted()) throw error;
      onBusy?.(true);
      await pause(ASK_AGAIN_MS);
      if (!isWanted()) throw error;
      accepted = setTimeout(() => onBusy?.(false), ACCEPTED_AFTER_MS);
    }
  }
}

/**
 * Whether a receipt belongs to this reply. The node only confirms that the receipt is genuine, and
 * it would do so next to any other text.
 */
async function isCoveredBy(receipt: unknown, reply: SignedReply): Promise<boolean> {
  const { resultSha256, taskSha256, employeeId } = fieldsOf(receipt);
  const { question } = reply;
  const digest = await sha256Of(JSON.stringify(signedResultOfReply(reply)));
  return (
    digest === resultSha256 &&
    (question === undefined || (await sha256Of(textOf(question))) === taskSha256) &&
    employeeId === reply.employeeId
  );
}

export async function executeSigned(order: {
  readonly request: AccountApi['request'];
  readonly organizationId: string;
  readonly task: Task;
  /** Throws for a reply that the caller doesn't accept. */
  readonly check: (reply: SignedReply) => void;
  /** The failure's text when the receipt is not this answer's, or the node doesn't confirm it. */
  readonly unverified: string;
  readonly waiting: Waiting;
}): Promise<SignedReply> {
  const { request, organizationId, task, check, unverified, waiting } = order;
  const base = `/api/ai/orgs/${organizationId}`;
  const reply = fieldsOf(
    await askUntilFree(() => request(`${base}/execute`, 'POST', task), waiting),
  );
  check(reply);
  const { receipt, signature } = fieldsOf(reply.nodeSignedReceipt);
  if (!(await isCoveredBy(receipt, reply))) throw new Error(unverified);
  // The receipt goes back as it came: the signature covers its keys in their order.
  const { valid, taskId, hardwareAttested } = fieldsOf(
    await request(`${base}/receipts/verify`, 'POST', { receipt, signature }),
  );
  if (valid !== true || taskId !== reply.jobId || hardwareAttested !== false) {
    throw new Error(unverified);
  }
  return reply;
}
