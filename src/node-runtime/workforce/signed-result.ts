// An AI employee's answer as the executor hands it out. What is signed of it, the pages check too.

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
  readonly question: string;
  readonly response: string;
  /** The answer without the notes around it, for the colleague who goes on with it. */
  readonly plainText: string;
  /** Whether the answer mostly repeats the draft or the record that came with its task. */
  readonly repeatsDraft: boolean;
  readonly citationStatus: string;
  readonly krtCompanyReferences: readonly CompanyReference[];
  readonly sourceHashes: readonly SourceHash[];
  readonly model: string;
  readonly externalInferenceReceiptId: string | null;
  readonly externalInferenceOutputSha256: string | null;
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

export { signedResult, signedResultOfReply } from '../../public/workforce/signed-result.js';
