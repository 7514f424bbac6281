// The one key from which every member's key, integrity value and audit hash of the vault is made.

import { createHmac, randomBytes } from 'node:crypto';
import { dirname, join } from 'node:path';
import { isUuidInAnyCase } from '../../../public/common/identifiers.js';
import {
  flushFolder,
  hasErrorCode,
  namesIn,
  publishFile,
  readBytesFile,
} from '../../common/files.js';
import { loadOnce } from '../../common/load-once.js';
import { refusal } from '../../common/refusal.js';

export const KEY_BYTES = 32;

/** Proves that the vault itself wrote these fields, in this order. */
export const macOf = (master: Buffer, fields: object): string =>
  createHmac('sha256', master).update(JSON.stringify(fields)).digest('hex');

/** Whether any organization has a record or an audit list. */
async function isInUse(folder: string): Promise<boolean> {
  for (const organizationId of (await namesIn(folder)).filter(isUuidInAnyCase)) {
    const names = await namesIn(join(folder, organizationId));
    if (names.some((name) => name.endsWith('.json'))) return true;
  }
  return false;
}

/** The key gets its name only when it is whole: a kill must not leave an empty file under it. */
async function createKey(path: string): Promise<void> {
  try {
    await publishFile(path, randomBytes(KEY_BYTES));
  } catch (error) {
    // Another process was first, and its key counts.
    if (!hasErrorCode(error, 'EEXIST')) throw error;
  }
  // The vault's folder may have been created with the key, so its entry in the parent folder is
  // flushed as well.
  await flushFolder(dirname(dirname(path)));
}

async function loadKey(folder: string): Promise<Buffer> {
  const path = join(folder, 'host-master.key');
  // A new key beside old records would open none of them, and split the vault between two keys.
  if ((await readBytesFile(path)) === null && !(await isInUse(folder))) await createKey(path);
  const key = await readBytesFile(path);
  if (key?.length !== KEY_BYTES) throw refusal(500, 'Invalid protected vault master key');
  return key;
}

/** Gives the key, which is read or made when it is first needed. A failure is not kept. */
export const masterKeyIn = (folder: string): (() => Promise<Buffer>) =>
  loadOnce(() => loadKey(folder));
