// The document store keeps an organization's shared files. Pages encrypt every file under the
// organization's key before it leaves the device; the node holds ciphertext and an index.

import { createHash, randomUUID } from 'node:crypto';
import type { IncomingHttpHeaders } from 'node:http';
import type { Readable } from 'node:stream';
import { OWNERS_AND_ADMINS } from '../../public/common/roles.js';
import {
  type ControlledDocumentEntry,
  KEY_CHANGED,
  LARGEST_DOCUMENT,
  lifecycleOf,
} from '../../public/documents/document-entry.js';
import type { AuthService } from '../accounts/auth-service.js';
import { sameSecret } from '../common/digests.js';
import { FEWEST_SEALED_BYTES, roomProof } from '../common/envelopes.js';
import { fileIdentity, removeFile } from '../common/files.js';
import { type Answering, json, jsonBytes, readBodyParts } from '../common/http.js';
import { createQueueLock } from '../common/queue-lock.js';
import { type Refusal, refusal } from '../common/refusal.js';
import { isoTime } from '../common/time.js';
import { guard, route } from '../http/route.js';
import { sendDocument } from './document-store/download.js';
import { listText, nextVersion } from './document-store/entry.js';
import { openDocumentFiles } from './document-store/files.js';
import { readReview, review } from './document-store/review.js';
import { readUploadOrder } from './document-store/upload.js';

const PATH = /^\/api\/organizations\/([0-9a-f-]{36})\/documents(?:\/([0-9a-f-]{36}))?$/;
/** With room for what encryption adds. */
const MOST_BYTES = LARGEST_DOCUMENT + 32;
const WRITING: ReadonlySet<string | undefined> = new Set(['POST', 'PATCH', 'DELETE']);

/** What the store reads of a request, so that services of this node can call it directly. */
interface DocumentRequest extends Readable {
  readonly method?: string | undefined;
  readonly headers: IncomingHttpHeaders;
}

const notFound = (): Refusal => refusal(404, 'Document not found');

const withId = (
  entries: readonly ControlledDocumentEntry[],
  documentId: string,
): ControlledDocumentEntry => {
  const document = entries.find(({ id }) => id === documentId);
  if (!document) throw notFound();
  return document;
};

export function createDocumentStore(
  root: string,
  authorize: AuthService['authorizeDocumentService'],
  principal: AuthService['authorizePrivateVault'],
  currentKey: AuthService['currentWorkspaceEncryptionSecret'],
  { now = Date.now }: { readonly now?: () => number } = {},
) {
  const files = openDocumentFiles(root);
  const withLock = createQueueLock();
  const timestamp = (): string => isoTime(now());

  /** The signed-in member, or the owner or admin for whom a service works. */
  async function senderOf(request: DocumentRequest, organizationId: string): Promise<string> {
    const service = await authorize(request, organizationId, true);
    return service?.actorUserId ?? (await principal(request, organizationId)).userId;
  }

  /**
   * A page that was open while a member was removed still has the old key. No later rotation could
   * open a file that it uploads, and soon no member could.
   */
  async function requireCurrentKey(
    request: DocumentRequest,
    organizationId: string,
    userId: string,
  ): Promise<void> {
    const proof = request.headers['x-workspace-proof'];
    if (proof === undefined) return;
    const key = await currentKey(organizationId, userId);
    if (!sameSecret(proof, roomProof(key))) throw refusal(409, KEY_CHANGED);
  }

  async function upload(
    request: DocumentRequest,
    organizationId: string,
  ): Promise<ControlledDocumentEntry> {
    const { logicalKey, ...order } = readUploadOrder(request.headers);
    const hash = createHash('sha256');
    request.on('data', (part: Buffer) => hash.update(part));
    const parts = await readBodyParts(request, MOST_BYTES, 'Document exceeds 12 MB');
    const size = parts.reduce((sum, part) => sum + part.length, 0);
    if (size < FEWEST_SEALED_BYTES) throw refusal(415, 'Invalid encrypted file');
    const sha256 = hash.digest('hex');
    const id = randomUUID();
    const uploadedAt = timestamp();
    return withLock(organizationId, async () => {
      // The member may have lost the right to do this during a long upload.
      const userId = await senderOf(request, organizationId);
      await requireCurrentKey(request, organizationId, userId);
      const entries = await files.readIndex(organizationId);
      const document: ControlledDocumentEntry = {
        id,
        ...order,
        encrypted: true,
        size,
        sha256,
        uploadedAt,
        logicalKey,
        version: nextVersion(entries, logicalKey),
        lifecycle: 'draft',
        reviewHistory: [{ state: 'draft', at: uploadedAt }],
        sourceFormat: 'organization-shared-key-encrypted',
      };
      await files.addDocument(organizationId, id, parts, [...entries, document]);
      return document;
    });
  }

  async function download(response: Answering, organizationId: string, documentId: string) {
    const document = withId(await files.readIndex(organizationId), documentId);
    await sendDocument(response, document, files.ciphertextPath(organizationId, documentId));
  }

  /** The id of the owner or admin who asks. */
  async function reviewer(request: DocumentRequest, organizationId: string): Promise<string> {
    const { userId, organizationRole } = await principal(request, organizationId);
    if (!OWNERS_AND_ADMINS.includes(organizationRole)) {
      throw refusal(403, 'Document approval requires owner or admin');
    }
    return userId;
  }

  async function changeLifecycle(
    request: DocumentRequest,
    organizationId: string,
    documentId: string,
  ): Promise<ControlledDocumentEntry> {
    await reviewer(request, organizationId);
    const state = await readReview(request);
    return withLock(organizationId, async () => {
      const reviewedBy = await reviewer(request, organizationId);
      const entries = await files.readIndex(organizationId);
      const document = withId(entries, documentId);
      // A kill in the middle of a deletion leaves such a draft. Archived, it could never be deleted.
      if ((await fileIdentity(files.ciphertextPath(organizationId, documentId))) === null) {
        throw refusal(409, 'Document file is missing');
      }
      const changed = review(entries, document, { state, at: timestamp(), reviewedBy });
      await files.writeIndex(organizationId, changed);
      return withId(changed, documentId);
    });
  }

  const remove = (organizationId: string, documentId: string): Promise<void> =>
    withLock(organizationId, async () => {
      const entries = await files.readIndex(organizationId);
      const document = withId(entries, documentId);
      if (!['draft', 'superseded'].includes(lifecycleOf(document))) {
        const message =
          'Reviewed documents cannot be hard-deleted; archive through document control';
        throw refusal(409, message);
      }
      // The file goes first: should the rest fail, the entry is still there to delete it again.
      await removeFile(files.ciphertextPath(organizationId, documentId));
      const others = entries.filter((entry) => entry !== document);
      await files.writeIndex(organizationId, others);
    });

  /** Without a document's id it is about all of them. */
  async function serve(
    request: DocumentRequest,
    response: Answering,
    organizationId: string,
    documentId = '',
  ): Promise<void> {
    switch (`${request.method} ${documentId && 'one'}`) {
      case 'GET ':
        return jsonBytes(response, 200, listText(await files.readIndex(organizationId)));
      case 'POST ':
        return json(response, 201, { document: await upload(request, organizationId) });
      case 'GET one':
        return download(response, organizationId, documentId);
      case 'PATCH one': {
        const document = await changeLifecycle(request, organizationId, documentId);
        return json(response, 200, { document });
      }
      case 'DELETE one':
        await remove(organizationId, documentId);
        return json(response, 200, { ok: true });
      default:
        throw refusal(405, 'Method not allowed');
    }
  }

  const admit = (request: DocumentRequest, organizationId: string) =>
    authorize(request, organizationId, WRITING.has(request.method));
  const guards = [
    guard.principal(async ({ request, ids: { organizationId = '' } }) => {
      const service = await admit(request, organizationId);
      return service ? { userId: service.actorUserId } : principal(request, organizationId);
    }),
  ];

  return {
    /** The routes that members' pages call. */
    routes: [
      route({
        path: '/api/organizations/{organizationId}/documents',
        methods: ['GET', 'POST'],
        otherMethods: { refuse: 'Method not allowed' },
        guards,
        serve: ({ request, response, ids }) => serve(request, response, ids.organizationId),
      }),
      route({
        path: '/api/organizations/{organizationId}/documents/{documentId}',
        methods: ['GET', 'PATCH', 'DELETE'],
        otherMethods: { refuse: 'Method not allowed' },
        guards,
        streams: true,
        serve: ({ request, response, ids }) =>
          serve(request, response, ids.organizationId, ids.documentId),
      }),
    ],
    /** The same for services of this node; completes with false when the path is not the store's. */
    async handle(request: DocumentRequest, response: Answering, url: URL): Promise<boolean> {
      const [, organizationId, documentId] = PATH.exec(url.pathname) ?? [];
      if (organizationId === undefined) return false;
      await admit(request, organizationId);
      await serve(request, response, organizationId, documentId);
      return true;
    },
  };
}

export type DocumentStore = ReturnType<typeof createDocumentStore>;
