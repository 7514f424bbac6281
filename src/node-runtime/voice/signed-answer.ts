// Whether the words that a page hands back are those that the node signed for this member.

import { canBeWritten, fieldsOf } from '../../public/common/fields.js';
import { signedResult } from '../../public/workforce/signed-result.js';
import type { WorkspacePrincipal } from '../accounts/auth-service/principals.js';
import { refusal } from '../common/refusal.js';
import {
  type NodeAuthority,
  resultDigest,
  type SignedNodeReceipt,
  verifyJobReceipt,
} from '../workforce/node-authority.js';

/** Parts of the executor's reply. */
interface HandedBackAnswer {
  readonly employeeId: string;
  readonly response: string;
  readonly model: string;
  readonly sourceHashes: readonly unknown[];
  readonly executionReceipt?: unknown;
  readonly signed?: unknown;
}

/** Only an answer that the model on this machine gave to a direct question can pass. */
export async function verifySignedAnswer(
  authority: Pick<NodeAuthority, 'verifySigned'>,
  requester: WorkspacePrincipal,
  answer: HandedBackAnswer,
  texts: { readonly unsigned: string; readonly foreign: string; readonly altered: string },
): Promise<Pick<SignedNodeReceipt, 'receipt' | 'signature'>> {
  const { signed, response, model, sourceHashes, executionReceipt } = answer;
  const { receipt: claimed, signature } = fieldsOf(signed);
  if (!claimed || !signature) throw refusal(403, texts.unsigned);
  const { organizationId, userId } = requester;
  const order = { organizationId, requester, signed, jobId: fieldsOf(claimed).taskId };
  const receipt = await verifyJobReceipt(authority, order, () => refusal(403, texts.foreign));
  if (receipt.employeeId !== answer.employeeId || receipt.requestedBy !== userId) {
    throw refusal(403, texts.foreign);
  }
  const result = signedResult({
    answer: response,
    model,
    sourceHashes,
    cpuOnly: true,
    externalActionExecuted: false,
    executionReceipt,
  });
  if (!canBeWritten(result) || resultDigest(result) !== receipt.resultSha256) {
    throw refusal(403, texts.altered);
  }
  return { receipt, signature: signature as string };
}
