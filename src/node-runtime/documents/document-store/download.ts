// A download never holds its file in memory: a member could ask for the largest document hundreds of
// times and read none of the answers.

import { createHash } from 'node:crypto';
import { type FileHandle, open } from 'node:fs/promises';
import { ServerResponse } from 'node:http';
import { pipeline } from 'node:stream/promises';
import type { ControlledDocumentEntry } from '../../../public/documents/document-entry.js';
import { sameSecret } from '../../common/digests.js';
import { hasErrorCode } from '../../common/files.js';
import type { Answering } from '../../common/http.js';
import { refusal } from '../../common/refusal.js';

const STEP_BYTES = 64 * 1024;
/** A reader that takes nothing for so long loses its connection, which frees the open file. */
const STALLED_MS = 120_000;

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

/**
 * Waits until the answers to earlier requests of the same connection are out; false when it closes
 * first. A response that still waits is never told of that, and its file would stay open for good.
 */
function hasItsTurn(response: ServerResponse): Promise<boolean> | boolean {
  if (response.req.destroyed) return false;
  if (response.socket) return true;
  return new Promise((resolve) => {
    response.once('socket', () => resolve(true));
    response.req.once('close', () => resolve(false));
  });
}

async function stream(file: FileHandle, response: ServerResponse): Promise<void> {
  response.setTimeout(STALLED_MS);
  try {
    await pipeline(file.createReadStream({ start: 0, autoClose: false }), response);
  } catch (error) {
    // A reader that goes away is no fault of the node.
    if (!hasErrorCode(error, 'ERR_STREAM_PREMATURE_CLOSE')) throw error;
  }
}

/** Checks a document's file and answers with it, both from the same open file. */
export async function sendDocument(
  response: Answering,
  { name, sha256 }: ControlledDocumentEntry,
  path: string,
): Promise<void> {
  const isConnection = response instanceof ServerResponse;
  if (isConnection && !(await hasItsTurn(response))) return;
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
    if (isConnection) await stream(file, response);
    else response.end(await file.readFile());
  } finally {
    await file.close();
  }
}
