import { createHash, randomBytes, timingSafeEqual } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { setImmediate } from 'node:timers/promises';

const STEP_BYTES = 1024 * 1024;

export const sha256Hex = (data: string | Uint8Array): string =>
  createHash('sha256').update(data).digest('hex');

/** The digest of many megabytes, with other requests served in between. */
export async function sha256HexInSteps(bytes: Uint8Array): Promise<string> {
  const hash = createHash('sha256');
  for (let start = 0; start < bytes.length; start += STEP_BYTES) {
    if (start > 0) await setImmediate();
    hash.update(bytes.subarray(start, start + STEP_BYTES));
  }
  return hash.digest('hex');
}

/** The digest of a file of any size, which is never in memory whole. */
export async function sha256OfFile(path: string): Promise<string> {
  const hash = createHash('sha256');
  for await (const part of createReadStream(path)) hash.update(part as Buffer);
  return hash.digest('hex');
}

export const sha256Base64url = (data: string | Uint8Array): string =>
  createHash('sha256').update(data).digest('base64url');

/** 32 random bytes as 43 characters: session tokens, invitation codes and organization keys. */
export const randomToken = (): string => randomBytes(32).toString('base64url');

/** Whether both are texts with the same content, compared in constant time. */
export function sameSecret(left: unknown, right: unknown): boolean {
  if (typeof left !== 'string' || typeof right !== 'string') return false;
  const leftBytes = Buffer.from(left);
  const rightBytes = Buffer.from(right);
  return leftBytes.length === rightBytes.length && timingSafeEqual(leftBytes, rightBytes);
}
