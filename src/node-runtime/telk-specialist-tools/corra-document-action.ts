// The document controller's tool: it stores a controlled draft, once for each task, and checks all
// stored versions of a source. It holds no credential; its host lends it one for each call.

import type { ControlledDocumentEntry } from '../../public/documents/document-entry.js';
import type { WorkspacePrincipal } from '../accounts/auth-service/principals.js';
import { sha256Hex } from '../common/digests.js';
import { seal } from '../common/envelopes.js';
import { createQueueLock } from '../common/queue-lock.js';
import { refusal } from '../common/refusal.js';
import { documentName } from '../documents/document-store/upload.js';
import type { DocumentStore } from '../documents/document-store.js';
import {
  type DraftRequest,
  readDraftRequest,
  readVerificationRequest,
  type SourceRequest,
} from './corra-document-action/requests.js';
import { type StoreClient, storeClient } from './corra-document-action/store-client.js';
import {
  DRAFT_RECORD_TYPE,
  draftPayload,
  isDraftOf,
  isRevisionOf,
  isVersion,
  openStoredDraft,
  replayMarker,
} from './corra-document-action/stored-draft.js';
import { DOCUMENT_DRAFT, DOCUMENT_VERIFY } from './specialist-tool-router/catalog.js';

const UNREADABLE = 'Encrypted source could not be authenticated or decrypted';

/** Each callback refuses by throwing. */
interface DocumentHost {
  readonly documentStore: Pick<DocumentStore, 'handle'>;
  /** Checks the requester, the employee's grant and the source as they are now. */
  readonly authorize: (request: SourceRequest) => Promise<void>;
  readonly getAuthenticatedToken: (requester: WorkspacePrincipal) => Promise<string>;
  readonly getTrustedOrganizationKey: (requester: WorkspacePrincipal) => Uint8Array;
}

interface Access {
  readonly store: StoreClient;
  readonly key: Uint8Array;
}

async function storeDraft({ store, key }: Access, request: DraftRequest) {
  const { organizationId, employeeId, taskId, sourceId, sourceSha256 } = request;
  const payload = draftPayload(request);
  const plain = JSON.stringify(payload);
  const plaintextSha256 = sha256Hex(plain);
  const marker = replayMarker(taskId, plaintextSha256);
  const fileName = `${request.title}.json`;

  function upload(): Promise<ControlledDocumentEntry> {
    const { iv, data } = seal(key, plain);
    const headers = {
      'content-type': 'application/octet-stream',
      'x-wovent-file-type': 'application/json',
      'x-wovent-file-iv': iv.toString('base64url'),
      'x-wovent-data-classification': 'general',
      'x-wovent-filename': encodeURIComponent(fileName),
      'x-wovent-record-type': DRAFT_RECORD_TYPE,
      'x-wovent-record-id': sourceId,
      'x-wovent-event': marker,
    };
    return store.upload(headers, data);
  }

  const [earlier, duplicate] = (await store.list()).filter(
    (entry) => isRevisionOf(entry, sourceId) && entry.linkedEvent?.startsWith(`${taskId}:`),
  );
  if (duplicate) throw refusal(409, 'Duplicate document effect for this task');
  if (earlier && (earlier.linkedEvent !== marker || earlier.name !== documentName(fileName))) {
    throw refusal(409, 'Same task ID cannot modify an existing controlled draft');
  }
  const entry = earlier ?? (await upload());
  if (!isDraftOf(entry, sourceId)) {
    throw refusal(502, 'Controlled document metadata failed verification');
  }
  const bytes = await store.download(entry);
  if (sha256Hex(bytes) !== entry.sha256) throw refusal(502, 'Stored ciphertext checksum mismatch');
  const stored = openStoredDraft(key, entry, bytes, request);
  if (!stored) throw new Error('The stored draft failed authentication');
  if (stored.plaintextSha256 !== plaintextSha256) {
    throw refusal(502, 'Stored document plaintext does not match authorized draft');
  }
  return {
    schema: DOCUMENT_DRAFT.receiptSchema,
    effect: DOCUMENT_DRAFT.toolEffect,
    effectsExecuted: true,
    organizationId,
    employeeId,
    taskId,
    documentId: entry.id,
    version: entry.version ?? null,
    lifecycle: 'draft',
    ownerApprovalRequired: true,
    encryptedSha256: entry.sha256,
    plaintextSha256,
    contentSha256: payload.contentSha256,
    sourceSha256,
    replayed: earlier !== undefined,
    trustedKeyExposedToModel: false,
    multiNodeExactlyOnceQualified: false,
  } as const;
}

async function issuesOf(
  { store, key }: Access,
  request: SourceRequest,
  entry: ControlledDocumentEntry,
): Promise<string[]> {
  const issues: string[] = [];
  if (!isVersion(entry.version)) issues.push('Controlled version metadata invalid');
  if (entry.classification !== 'general') {
    issues.push('Protected data must not appear in shared register');
  }
  try {
    const bytes = await store.download(entry);
    if (sha256Hex(bytes) !== entry.sha256) issues.push('Content digest mismatch');
    const stored = openStoredDraft(key, entry, bytes, request);
    if (!stored) return [...issues, UNREADABLE];
    const { draft, plaintextSha256 } = stored;
    if (!draft || entry.linkedEvent !== replayMarker(draft.taskId, plaintextSha256)) {
      issues.push('Source identity, content digest or task binding mismatch');
    }
    return issues;
  } catch {
    return [...issues, UNREADABLE];
  }
}

async function verifyVersions(access: Access, request: SourceRequest) {
  const { organizationId, employeeId, sourceId, sourceSha256 } = request;
  const entries = (await access.store.list())
    .filter((entry) => isRevisionOf(entry, sourceId))
    .sort((a, b) => (a.version ?? 0) - (b.version ?? 0));
  const versions = [];
  for (const [place, entry] of entries.entries()) {
    const isDuplicate = place > 0 && entries[place - 1]?.version === entry.version;
    const issues = await issuesOf(access, request, entry);
    if (isDuplicate) issues.unshift('Duplicate controlled version');
    versions.push({
      documentId: entry.id,
      // Null where the entry has none: a receipt with an undefined value has no portable digest.
      version: entry.version ?? null,
      lifecycle: entry.lifecycle ?? null,
      encryptedSha256: entry.sha256,
      integrityPassed: issues.length === 0,
      issues,
    });
  }
  const issues =
    versions.length === 0
      ? ['No controlled document versions exist for this source']
      : versions.flatMap((each) => each.issues.map((issue) => `v${each.version}: ${issue}`));
  return {
    schema: DOCUMENT_VERIFY.receiptSchema,
    effect: DOCUMENT_VERIFY.toolEffect,
    effectsExecuted: false,
    organizationId,
    employeeId,
    sourceId,
    sourceSha256,
    integrityPassed: issues.length === 0,
    versionCount: versions.length,
    versions,
    issues,
    humanApprovalNotImplied: true,
    professionallyQualified: false,
  } as const;
}

export type CorraDraftReceipt = Awaited<ReturnType<typeof storeDraft>>;
export type CorraVerificationReceipt = Awaited<ReturnType<typeof verifyVersions>>;

export function createCorraDocumentAction(host: DocumentHost) {
  const oneAtATime = createQueueLock();

  async function access(request: SourceRequest): Promise<Access> {
    const { organizationId, requester } = request;
    await host.authorize(request);
    const token = await host.getAuthenticatedToken(requester);
    const key = host.getTrustedOrganizationKey(requester);
    return { store: storeClient(host.documentStore, organizationId, token), key };
  }

  return {
    async draft(given: unknown): Promise<CorraDraftReceipt> {
      const request = readDraftRequest(given);
      // Two equal requests would both find no draft of their task, and both upload one.
      return oneAtATime(`${request.organizationId}:${request.taskId}`, async () =>
        storeDraft(await access(request), request),
      );
    },

    /** Approves and changes nothing. */
    async verifySource(given: unknown): Promise<CorraVerificationReceipt> {
      const request = readVerificationRequest(given);
      return verifyVersions(await access(request), request);
    },
  };
}

export type CorraDocumentAction = ReturnType<typeof createCorraDocumentAction>;
