import { createHash } from 'node:crypto';
import { type FileHandle, open } from 'node:fs/promises';
import { ServerResponse } from 'node:http';
import type { ControlledDocumentEntry } from '../../../public/documents/document-entry.js';
import { sameSecret } from '../../common/digests.js';
import type { Answering } from '../../common/http.js';
import { refusal } from '../../common/refusal.js';
import { mayAnswer, streamFile } from '../../http/file-answers.js';

const STEP_BYTES = 64 * 1024;

/** The length of a file whose content has this digest; refuses any other. */
async function verifiedLength(file: FileHandle, sha256: string): Promise<number> {
  const hash = createHash('sha256');
  const step = Buffer.allocUnsafe(STEP_BYTES);
  let length = 0;
  for (;;) {
    const { bytesRead } = await file.read(step, 0, STEP_BYTES, length);
    if (bytesRead === 0) break;
    hash.update(step.subarray(0, bytesRead));
    length += bytesRead;
  }
  if (!sameSecret(hash.digest('hex'), sha256)) {
    throw refusal(500, 'Encrypted document integrity check failed');
  }
  return length;
}

/** Checks a document's file and answers with it, both from the same open file. */
export async function sendDocument(
  response: Answering,
  { name, sha256 }: ControlledDocumentEntry,
  path: string,
): Promise<void> {
  const isConnection = response instanceof ServerResponse;
  if (isConnection && !(await mayAnswer(response))) return;
  const file = await open(path, 'r');
  try {
    response.writeHead(200, {
      'content-type': 'application/octet-stream',
      'content-length': await verifiedLength(file, sha256),
      'x-content-type-options': 'nosniff',
      'content-disposition': `attachment; filename*=UTF-8''${encodeURIComponent(name)}`,
      'cache-control': 'no-store',
    });
    // A service of this node that calls the store directly takes the bytes in one piece.
    if (isConnection) await streamFile(file, response);
    else response.end(await file.readFile());
  } finally {
    await file.close();
  }
}
