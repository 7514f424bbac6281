// Files that hold a whole organization's messages or changes. Each account can fill some of a gigabyte, so
// they are read without keeping everybody waiting, and never all at once.

import { stat } from 'node:fs/promises';
import { createFewAtOnce, createQueueLock } from './queue-lock.js';

/** Hardly any organization gets there in years. */
const LARGE_BYTES = 32 * 1024 * 1024;
/** How much text is parsed without a pause, which takes a few milliseconds. */
export const SLICE_BYTES = 512 * 1024;

/** So small that hundreds of them fit into memory. */
const SMALL_BYTES = 1024 * 1024;
/** One account can have hundreds of files just below the limit, and need all of them after a restart. */
export const MEDIUM_AT_ONCE = 8;

const withLarge = createQueueLock();
const withMedium = createFewAtOnce(MEDIUM_AT_ONCE);

/**
 * Reads a file into memory. Of large ones only one is read at a time, and of medium ones a few; smaller files
 * don't wait for larger ones.
 */
export async function readInTurn<Value>(path: string, read: () => Promise<Value>): Promise<Value> {
  const details = await stat(path).catch(() => null);
  const size = details?.size ?? 0;
  if (size > LARGE_BYTES) return withLarge('', read);
  return size > SMALL_BYTES ? withMedium('', read) : read();
}
