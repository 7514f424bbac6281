// Answers made of files. A file is never held in memory: anybody could ask for a large one hundreds of
// times and read none of the answers.

import type { FileHandle } from 'node:fs/promises';
import type { ServerResponse } from 'node:http';
import { pipeline } from 'node:stream/promises';
import { hasErrorCode } from '../common/files.js';

/** A reader that takes nothing for so long loses its connection, which frees the open file or the memory. */
export const STALLED_MS = 120_000;

/**
 * Waits until the answers to earlier requests of the same connection are out; false when it closes
 * first. A response that still waits is never told of that, and its file would stay open for good.
 */
export function mayAnswer(response: ServerResponse): Promise<boolean> | boolean {
  if (response.req.destroyed) return false;
  if (response.socket) return true;
  return new Promise((resolve) => {
    response.once('socket', () => resolve(true));
    response.req.once('close', () => resolve(false));
  });
}

/** Sends a file from its start, as fast as it is read. The caller closes the file. */
export async function streamFile(file: FileHandle, response: ServerResponse): Promise<void> {
  // A reader that goes away is no fault of the node.
  if (response.destroyed) return;
  response.setTimeout(STALLED_MS);
  try {
    await pipeline(file.createReadStream({ start: 0, autoClose: false }), response);
  } catch (error) {
    if (!hasErrorCode(error, 'ERR_STREAM_PREMATURE_CLOSE')) throw error;
  }
}
