// What the document action accepts. Title and text may be a model's words or a request's body.

import { type Fields, hasOnlyFields } from '../../../public/common/fields.js';
import { isUuidInAnyCase } from '../../../public/common/identifiers.js';
import { is } from '../../../public/common/shapes.js';
import { demand, refusal } from '../../common/refusal.js';
import { administratorOf } from '../../workforce/administrator.js';
import { claimsFalseDigest } from '../../workforce/employee-domain-verifiers.js';

export const MOST_DRAFT_BYTES = 16_000;

const SOURCE_KEYS = ['organizationId', 'employeeId', 'sourceId', 'sourceSha256', 'requester'];
const DRAFT_KEYS = [...SOURCE_KEYS, 'taskId', 'title', 'draftText', 'classification'];

/**
 * Line breaks and unpaired surrogates. The latter can't be percent-encoded, so no file name could
 * contain them.
 */
const NOT_IN_TITLE = /[\r\n\p{Cs}]/u;

const idOf = (request: Fields, name: string): string =>
  demand(isUuidInAnyCase, request[name], 400, `Invalid ${name}`);

function readSource(request: Fields, organizationId: string, badDigest: string) {
  return {
    sourceId: idOf(request, 'sourceId'),
    sourceSha256: demand(is.digest, request.sourceSha256, 400, badDigest),
    requester: demand(
      administratorOf(organizationId),
      request.requester,
      403,
      'Organization owner/admin required',
    ),
  };
}

export type DraftRequest = ReturnType<typeof readDraftRequest>;

export function readDraftRequest(given: unknown) {
  const request = demand(is.fields, given, 400, 'Invalid Corra action');
  if (!hasOnlyFields(request, DRAFT_KEYS)) throw refusal(400, 'Unknown Corra action property');
  const organizationId = idOf(request, 'organizationId');
  const employeeId = idOf(request, 'employeeId');
  const taskId = idOf(request, 'taskId');
  const source = readSource(request, organizationId, 'Unverified controlled source');
  const { classification, title, draftText } = request;
  if (classification !== 'general') {
    throw refusal(403, 'Sensitive records require the protected records vault');
  }
  if (
    typeof title !== 'string' ||
    !is.text({ min: 5, max: 110 })(title.trim()) ||
    NOT_IN_TITLE.test(title)
  ) {
    throw refusal(400, 'Invalid controlled document title');
  }
  if (
    typeof draftText !== 'string' ||
    draftText.trim().length < 30 ||
    Buffer.byteLength(draftText) > MOST_DRAFT_BYTES
  ) {
    throw refusal(400, 'Corra draft must contain bounded meaningful text');
  }
  if (claimsFalseDigest(draftText)) {
    throw refusal(422, 'Corra fabricated a claimed SHA-256 digest');
  }
  return { organizationId, employeeId, taskId, ...source, title: title.trim(), draftText };
}

export type SourceRequest = ReturnType<typeof readVerificationRequest>;

export function readVerificationRequest(request: unknown) {
  if (!is.fields(request) || !hasOnlyFields(request, SOURCE_KEYS)) {
    throw refusal(400, 'Invalid verification request');
  }
  const organizationId = idOf(request, 'organizationId');
  const employeeId = idOf(request, 'employeeId');
  const source = readSource(request, organizationId, 'Invalid source digest');
  return { organizationId, employeeId, ...source };
}
