// Files that hold a whole organization's messages or changes. Each account can fill some of a gigabyte, so
// they are read without keeping everybody waiting, and never all at once.

import { stat } from 'node:fs/promises';
import { createQueueLock } from './queue-lock.js';

/** Hardly any organization gets there in years. */
const LARGE_BYTES = 32 * 1024 * 1024;
/** How much text is parsed without a pause, which takes a few milliseconds. */
export const SLICE_BYTES = 512 * 1024;

const withLock = createQueueLock();

/** Reads a file into memory. Of large ones only one is read at a time; others don't wait for them. */
export async function readInTurn<Value>(path: string, read: () => Promise<Value>): Promise<Value> {
  const details = await stat(path).catch(() => null);
  return details && details.size > LARGE_BYTES ? withLock('large', read) : read();
}
