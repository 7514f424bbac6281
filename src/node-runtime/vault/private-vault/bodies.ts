// What a member may put into a record.

import { fieldsOf } from '../../../public/common/fields.js';
import { is } from '../../../public/common/shapes.js';
import { textOf } from '../../../public/common/text.js';
import {
  ATTACHMENT_BYTES,
  attachmentTypeOf,
  CLASSIFICATIONS,
  LONGEST_CONTENT,
  type PrivateAttachment,
  TITLE_LENGTH,
} from '../../../public/vault/record-rules.js';
import { sha256Hex } from '../../common/digests.js';
import { demand, refusal } from '../../common/refusal.js';
import type { VaultContent } from './sealed-record.js';

const Classification = is.oneOf(...CLASSIFICATIONS);
const Title = is.text(TITLE_LENGTH);
const Upload = is.exact({ filename: is.anything, mime: is.anything, base64: is.anything });
const Base64 = is.text({
  min: 20,
  max: Math.ceil((ATTACHMENT_BYTES.max * 4) / 3) + 8,
  pattern: /^[A-Za-z0-9+/]+={0,2}$/,
});

export const trimmedField = (body: unknown, name: string): string =>
  textOf(fieldsOf(body)[name]).trim();

function privateFile(value: unknown): PrivateAttachment {
  const upload = demand(Upload, value, 400, 'Invalid protected attachment');
  const filename = trimmedField(upload, 'filename');
  const type = attachmentTypeOf(filename);
  if (type?.mime !== textOf(upload.mime).toLowerCase()) {
    throw refusal(415, 'Unsupported protected attachment format');
  }
  const base64 = demand(
    Base64,
    upload.base64,
    413,
    'Protected attachment exceeds size or encoding limit',
  );
  const bytes = Buffer.from(base64, 'base64');
  if (!is.integer(ATTACHMENT_BYTES)(bytes.length) || bytes.toString('base64') !== base64) {
    throw refusal(413, 'Protected attachment corrupt or too large');
  }
  if (!type.hasSignature(bytes)) throw refusal(415, 'Protected attachment header mismatch');
  return { filename, mime: type.mime, size: bytes.length, sha256: sha256Hex(bytes), base64 };
}

/** Title and content of a body; null when one of them is too short or too long. */
function textsOf(body: unknown, shortestContent: number): VaultContent | null {
  const title = trimmedField(body, 'title');
  const content = trimmedField(body, 'content');
  const fits =
    Title(title) && content.length >= shortestContent && content.length <= LONGEST_CONTENT;
  return fits ? { title, content } : null;
}

export function newRecordOf(body: unknown) {
  const fields = fieldsOf(body);
  const isFile = Object.hasOwn(fields, 'attachment');
  const classification = trimmedField(body, 'classification');
  const texts = textsOf(body, isFile ? 0 : 1);
  if (!texts || !Classification(classification)) {
    throw refusal(400, 'Specify a classification, title and bounded private record');
  }
  return {
    classification,
    content: isFile ? { ...texts, attachment: privateFile(fields.attachment) } : texts,
  };
}

export function revisionOf(body: unknown): VaultContent {
  const texts = textsOf(body, 1);
  if (!texts) throw refusal(400, 'Invalid revised private record');
  return texts;
}
