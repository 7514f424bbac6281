// A controlled draft as the document store keeps it: the text with its binding to source and task,
// sealed under the organization's key. All drafts of one source are the versions of one document.

import { is } from '../../../public/common/shapes.js';
import { textOf } from '../../../public/common/text.js';
import type { ControlledDocumentEntry } from '../../../public/documents/document-entry.js';
import { sha256Hex } from '../../common/digests.js';
import { unseal } from '../../common/envelopes.js';
import type { DraftRequest, SourceRequest } from './requests.js';

const SCHEMA = 'wovent.corra.controlled-draft.v1';
export const DRAFT_RECORD_TYPE = 'ai-report';

export const draftPayload = (request: DraftRequest) => ({
  schema: SCHEMA,
  organizationId: request.organizationId,
  employeeId: request.employeeId,
  requestedBy: request.requester.userId,
  taskId: request.taskId,
  sourceId: request.sourceId,
  sourceSha256: request.sourceSha256,
  title: request.title,
  classification: 'general',
  lifecycle: 'draft',
  reviewerDecision: 'not-reviewed',
  ownerApprovalRequired: true,
  contentSha256: sha256Hex(request.draftText),
  content: request.draftText,
});

/**
 * Distinguishes a repeated request from a different one for the same task. The digest is shortened
 * because the store keeps only 60 characters.
 */
export const replayMarker = (taskId: unknown, plaintextSha256: string): string =>
  `${textOf(taskId)}:${plaintextSha256.slice(0, 22)}`;

export const isVersion = is.integer({ min: 1 });

export const isRevisionOf = (entry: ControlledDocumentEntry, sourceId: string): boolean =>
  entry.recordType === DRAFT_RECORD_TYPE && entry.recordId === sourceId;

/** Whether an entry is a revision of the source and still an unreviewed draft. */
export const isDraftOf = (entry: ControlledDocumentEntry, sourceId: string): boolean =>
  isRevisionOf(entry, sourceId) &&
  entry.lifecycle === 'draft' &&
  entry.classification === 'general';

/**
 * Null when the key does not open the bytes; fails when they hold no JSON. `draft` is null unless it
 * is an unreviewed draft of exactly this state of the source.
 */
export function openStoredDraft(
  key: Uint8Array,
  { iv }: ControlledDocumentEntry,
  bytes: Uint8Array,
  source: Pick<SourceRequest, 'organizationId' | 'sourceId' | 'sourceSha256'>,
) {
  let plain: Buffer;
  try {
    plain = unseal(key, Buffer.from(iv, 'base64url'), bytes);
  } catch {
    return null;
  }
  const Bound = is.object({
    schema: is.oneOf(SCHEMA),
    organizationId: is.oneOf(source.organizationId),
    employeeId: is.anything,
    taskId: is.anything,
    sourceId: is.oneOf(source.sourceId),
    sourceSha256: is.oneOf(source.sourceSha256),
    classification: is.oneOf('general'),
    lifecycle: is.oneOf('draft'),
    reviewerDecision: is.oneOf('not-reviewed'),
    ownerApprovalRequired: is.oneOf(true),
    contentSha256: is.digest,
    content: is.text(),
  });
  const payload: unknown = JSON.parse(plain.toString('utf8'));
  const isBound = Bound(payload) && sha256Hex(payload.content) === payload.contentSha256;
  return { plaintextSha256: sha256Hex(plain), draft: isBound ? payload : null };
}
