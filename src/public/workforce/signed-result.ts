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

/** Takes the values as they are, since a verifier's come from outside and must change the digest. */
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

/** The signed result again, from an executor's reply as somebody hands it back. */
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
