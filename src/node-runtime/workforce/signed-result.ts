// What the node signs of an AI employee's answer. The receipt holds the digest of its JSON text
// (`resultDigest`), so signer and verifiers must build it alike: these ten fields, in this order.

import { fieldsOf } from '../../public/common/fields.js';
import type { ManagerPrincipal } from '../accounts/auth-service/principals.js';
import type { SignedNodeReceipt } from './node-authority.js';
import type { SourceHash } from './reasoning.js';

/** Where in the maker's own files a part of an answer came from. */
export interface CompanyReference {
  readonly title: string;
  readonly sourcePath: string;
  readonly sourceSha256: string;
  readonly documentStatus: string;
}

/** An answer as the executor hands it out. */
export interface ExecutorResult {
  readonly ok: true;
  readonly organizationId: string;
  readonly employeeId: string;
  readonly employeeName: string;
  readonly nodeSignedReceipt: SignedNodeReceipt;
  readonly grantId: string;
  readonly nodeSoftwareSigned: true;
  readonly hardwareAttested: false;
  readonly jobId: string;
  readonly requestedBy: Omit<ManagerPrincipal, 'organizationId' | 'organizationName'>;
  readonly assignmentId: string | null;
  readonly mode: 'human-invoked-scoped-node';
  readonly telkPortableDispatchSha256: string | null;
  readonly response: string;
  readonly citationStatus: string;
  readonly krtCompanyReferences: readonly CompanyReference[];
  readonly sourceHashes: readonly SourceHash[];
  readonly model: string;
  readonly externalInferenceReceiptId: string | null;
  readonly externalModelDraft: boolean;
  readonly executionReceipt: object | null;
  readonly modelCpuOnly: boolean;
  readonly modelRemoteManaged: boolean;
  readonly externalActionsExecuted: false;
  readonly reviewState: 'pending';
  readonly verifiedTenantBoundary: true;
  readonly executionNodeSigned: true;
  readonly completedAt: string;
}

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

/**
 * The signed result again, from an executor's reply as somebody hands it back. An outside provider's
 * never matches its receipt: the reply does not carry the digest of that provider's output.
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
  });
}
