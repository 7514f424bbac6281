// The node runs this module too.

// What the node signs of an AI employee's answer. The receipt holds the digest of its JSON text, so
// signer and verifiers must build it alike: these ten fields, in this order.

import { fieldsOf } from '../common/fields.js';

type Field =
  | 'answer'
  | 'model'
  | 'sourceHashes'
  | 'cpuOnly'
  | 'remoteManaged'
  | 'externalActionExecuted'
  | 'executionReceipt'
  | 'portableDispatchSha256'
  | 'bridgeReceiptId'
  | 'bridgeOutputSha256';

/**
 * Doesn't check or convert the values. A verifier gets them from outside, and a wrong one has to
 * lead to another digest.
 */
export const signedResult = (parts: { readonly [Name in Field]?: unknown }) => ({
  answer: parts.answer,
  model: parts.model,
  sourceHashes: parts.sourceHashes,
  cpuOnly: parts.cpuOnly === true,
  remoteManaged: parts.remoteManaged === true,
  externalActionExecuted: parts.externalActionExecuted,
  executionReceipt: parts.executionReceipt ?? null,
  portableDispatchSha256: parts.portableDispatchSha256 ?? null,
  bridgeReceiptId: parts.bridgeReceiptId ?? null,
  bridgeOutputSha256: parts.bridgeOutputSha256 ?? null,
});

/**
 * Rebuilds the signed result from a reply that somebody returns, so that its digest can be checked.
 */
export function signedResultOfReply(reply: unknown): ReturnType<typeof signedResult> {
  const fields = fieldsOf(reply);
  return signedResult({
    answer: fields.response,
    model: fields.model,
    sourceHashes: fields.sourceHashes,
    cpuOnly: fields.modelCpuOnly,
    remoteManaged: fields.modelRemoteManaged,
    externalActionExecuted: fields.externalActionsExecuted,
    executionReceipt: fields.executionReceipt,
    portableDispatchSha256: fields.telkPortableDispatchSha256,
    bridgeReceiptId: fields.externalInferenceReceiptId,
    bridgeOutputSha256: fields.externalInferenceOutputSha256,
  });
}
