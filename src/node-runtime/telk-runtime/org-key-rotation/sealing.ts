// What every store needs while its content is sealed again under the organization's new key.

import { join } from 'node:path';
import { textOrEmpty } from '../../../public/common/fields.js';
import { isIvText } from '../../../public/common/identifiers.js';
import { FEWEST_SEALED_BYTES, seal, unseal } from '../../common/envelopes.js';
import { addPath, readBytesFile } from '../../common/files.js';
import { refused } from '../../workspace/key-rotation/refused.js';
import type { StageFile } from './journal.js';

export interface Rekeying {
  readonly root: string;
  readonly organizationId: string;
  readonly oldKey: Uint8Array;
  readonly newKey: Uint8Array;
  /** The generation of the new key. */
  readonly keyEpoch: number;
  readonly stageFile: StageFile;
}

export const bytesOf = (text: unknown): Buffer => Buffer.from(textOrEmpty(text), 'base64url');

export const parsed = (bytes: Buffer): unknown => JSON.parse(bytes.toString('utf8'));

export const compact = (value: unknown): Buffer => Buffer.from(JSON.stringify(value));

const INVALID_ITEM = 'invalid encrypted item';

/** Why an item could not be opened: it is malformed, or it was sealed under another key. */
export const unopenable = (iv: unknown, data: Uint8Array): string =>
  isIvText(iv) && data.length >= FEWEST_SEALED_BYTES
    ? 'existing organization ciphertext failed authentication'
    : INVALID_ITEM;

/** What was sealed under the old key; null when it was sealed under another one. */
export function openIfOwn({ oldKey }: Rekeying, iv: unknown, data: Uint8Array): Buffer | null {
  if (unopenable(iv, data) === INVALID_ITEM) throw refused(INVALID_ITEM);
  try {
    return unseal(oldKey, bytesOf(iv), data);
  } catch {
    return null;
  }
}

/** Opens what must have been sealed under the old key. Anything else is an error. */
export function open(rekeying: Rekeying, iv: unknown, data: Uint8Array): Buffer {
  const plain = openIfOwn(rekeying, iv, data);
  if (!plain) throw refused(unopenable(iv, data));
  return plain;
}

export function sealAnew({ newKey }: Rekeying, plain: Uint8Array) {
  const { iv, data } = seal(newKey, plain);
  return { iv: iv.toString('base64url'), data };
}

/** Reads a file that was listed a moment ago, so a missing one is an error. */
export async function readListed(root: string, relativePath: string): Promise<Buffer> {
  const bytes = await readBytesFile(join(root, relativePath));
  if (!bytes) throw refused('expected existing data vanished');
  return bytes;
}

/** Does some work on one file of the data root, whose errors name the file. */
export async function workOn<Result>(path: string, work: () => Promise<Result>): Promise<Result> {
  try {
    return await work();
  } catch (error) {
    addPath(error, path);
    throw error;
  }
}
