// What an upload says about its file. The file itself arrives encrypted.

import type { IncomingHttpHeaders } from 'node:http';
import { textOrEmpty } from '../../../public/common/fields.js';
import { isIvText } from '../../../public/common/identifiers.js';
import { cutText } from '../../../public/common/text.js';
import {
  FileType,
  RecordType,
  safeName,
  uploadKey,
} from '../../../public/documents/document-entry.js';
import { sha256Hex } from '../../common/digests.js';
import { percentDecoded } from '../../common/http.js';
import { refusal } from '../../common/refusal.js';
import { requireSharedSafeClassification } from '../record-policy.js';

const LONGEST_NAME = 140;
const LONGEST_LINK = 60;
const DIGEST_DIGITS = 8;
const RECORD_ID = /^(?:[0-9a-f-]{36})?$/;

/** No document's extension is longer. */
const EXTENSION = /\.[\p{L}\p{N}]{1,5}$/u;

/** The name under which a file is kept. A long one loses its end, but not the extension. */
export function documentName(name: string): string {
  const whole = safeName(name).trimEnd();
  const [extension = ''] = EXTENSION.exec(whole) ?? [];
  const stem = whole.slice(0, whole.length - extension.length);
  return cutText(stem, LONGEST_NAME - extension.length) + extension || 'Document';
}

/**
 * Uploads with the same key are revisions of one document. Unlike `documentName`, this cuts a long
 * name without keeping its extension, as the keys of all stored documents were made. Two names that
 * only become alike by that are told apart by a digest, whose sign no cleaned name contains.
 */
function revisionKey(name: string): string {
  const whole = name.normalize('NFC');
  const kept = cutText(safeName(name), LONGEST_NAME);
  const key = uploadKey(kept || 'Document');
  return kept === whole ? key : `${key}#${sha256Hex(whole.toLowerCase()).slice(0, DIGEST_DIGITS)}`;
}

export function readUploadOrder(headers: IncomingHttpHeaders) {
  const header = (name: string): string => textOrEmpty(headers[name]);
  const [contentType = ''] = header('content-type').split(';', 1);
  if (contentType.trim().toLowerCase() !== 'application/octet-stream') {
    throw refusal(415, 'Encrypted organization document required');
  }
  const mime = header('x-wovent-file-type').toLowerCase();
  const iv = header('x-wovent-file-iv');
  if (!FileType(mime) || !isIvText(iv)) {
    throw refusal(400, 'Invalid encrypted document metadata');
  }
  const classification = requireSharedSafeClassification(header('x-wovent-data-classification'));
  const fileName = percentDecoded(header('x-wovent-filename'));
  const recordType = header('x-wovent-record-type') || 'upload';
  const recordId = header('x-wovent-record-id');
  if (!RecordType(recordType) || !RECORD_ID.test(recordId)) {
    throw refusal(400, 'Invalid saved-work record reference');
  }
  return {
    name: documentName(fileName),
    mime,
    iv,
    linkedEvent: cutText(header('x-wovent-event').trim(), LONGEST_LINK),
    recordType,
    recordId,
    classification,
    logicalKey: recordId ? `${recordType}:${recordId}` : revisionKey(fileName),
  };
}
