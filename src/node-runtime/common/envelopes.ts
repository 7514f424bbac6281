// AES-256-GCM under an organization's raw key, as the pages do it with the browser's cryptography.
// The node's synchronous ciphers open an envelope in a fraction of the time of its asynchronous ones.

import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { fieldsOf } from '../../public/common/fields.js';
import { isIvText } from '../../public/common/identifiers.js';
import type { WorkspaceOperation } from '../../public/log/core.js';
import type { OperationEnvelope } from '../../public/log/crypto.js';
import { sha256Base64url } from './digests.js';

export type { OperationEnvelope };

const CIPHER = 'aes-256-gcm';
const IV_BYTES = 12;
export const TAG_BYTES = 16;
/** One encrypted byte and the tag. */
export const FEWEST_SEALED_BYTES = 1 + TAG_BYTES;
export const ORGANIZATION_KEY_BYTES = 32;

const LONGEST_ID = 100;
const LONGEST_DATA = 50_000;
const BASE64URL = /^[\w-]+$/;

/** Whether a value is exactly an envelope, with an id and a ciphertext of at least these lengths. */
export function isEnvelope(
  value: unknown,
  shortest: { readonly id: number; readonly data: number },
): value is OperationEnvelope {
  const { id, iv, data, ...others } = fieldsOf(value);
  return (
    typeof id === 'string' &&
    id.length >= shortest.id &&
    id.length <= LONGEST_ID &&
    isIvText(iv) &&
    typeof data === 'string' &&
    data.length >= shortest.data &&
    data.length <= LONGEST_DATA &&
    BASE64URL.test(data) &&
    Object.keys(others).length === 0
  );
}

/** The raw key of an organization's `secret`, or null when it does not hold 32 bytes. */
export function organizationKey(secret: unknown): Buffer | null {
  const key = typeof secret === 'string' ? Buffer.from(secret, 'base64url') : null;
  return key?.length === ORGANIZATION_KEY_BYTES ? key : null;
}

/** What a caller shows to prove that it holds the current key, without revealing it. */
export const roomProof = (key: Uint8Array): string => sha256Base64url(key);

/** Encrypts bytes; the result is the ciphertext followed by the tag. */
export function seal(key: Uint8Array, plain: string | Uint8Array, boundTo?: Uint8Array) {
  const iv = randomBytes(IV_BYTES);
  const cipher = createCipheriv(CIPHER, key, iv);
  if (boundTo) cipher.setAAD(boundTo);
  const body = typeof plain === 'string' ? cipher.update(plain, 'utf8') : cipher.update(plain);
  return { iv, data: Buffer.concat([body, cipher.final(), cipher.getAuthTag()]) };
}

/** Decrypts what `seal` or a page made; throws when the key is another or a byte was changed. */
export function unseal(
  key: Uint8Array,
  iv: Uint8Array,
  data: Uint8Array,
  boundTo?: Uint8Array,
): Buffer {
  const decipher = createDecipheriv(CIPHER, key, iv, { authTagLength: TAG_BYTES });
  if (boundTo) decipher.setAAD(boundTo);
  const bodyEnd = data.length - TAG_BYTES;
  decipher.setAuthTag(data.subarray(bodyEnd));
  const body = decipher.update(data.subarray(0, bodyEnd));
  const rest = decipher.final();
  return rest.length === 0 ? body : Buffer.concat([body, rest]);
}

/** What JSON files hold of something sealed. */
export type SealedBox = ReturnType<typeof sealBox>;

export function sealBox(key: Uint8Array, plain: string | Uint8Array, boundTo: Uint8Array) {
  const { iv, data } = seal(key, plain, boundTo);
  return {
    iv: iv.toString('base64url'),
    data: data.subarray(0, -TAG_BYTES).toString('base64url'),
    tag: data.subarray(-TAG_BYTES).toString('base64url'),
  };
}

/** Throws like `unseal`. */
export function openBox(key: Uint8Array, { iv, data, tag }: SealedBox, boundTo: Uint8Array) {
  const bytes = (text: string): Buffer => Buffer.from(text, 'base64url');
  return unseal(key, bytes(iv), Buffer.concat([bytes(data), bytes(tag)]), boundTo);
}

export function sealOperation(key: Uint8Array, operation: WorkspaceOperation): OperationEnvelope {
  const { iv, data } = seal(key, JSON.stringify(operation));
  return { id: operation.opId, iv: iv.toString('base64url'), data: data.toString('base64url') };
}

/** The JSON text inside an envelope; throws like `unseal`. */
export const openEnvelope = (key: Uint8Array, envelope: OperationEnvelope): string =>
  unseal(
    key,
    Buffer.from(envelope.iv, 'base64url'),
    Buffer.from(envelope.data, 'base64url'),
  ).toString('utf8');
