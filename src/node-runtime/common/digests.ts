import { createHash, randomBytes, timingSafeEqual } from 'node:crypto';
import { setImmediate } from 'node:timers/promises';

const STEP_BYTES = 1024 * 1024;

export const sha256Hex = (data: string | Uint8Array): string =>
  createHash('sha256').update(data).digest('hex');

/** The same of large data, in steps between which the node answers others. */
export async function sha256HexInSteps(data: Uint8Array): Promise<string> {
  const hash = createHash('sha256');
  for (let from = 0; from < data.length; from += STEP_BYTES) {
    hash.update(data.subarray(from, from + STEP_BYTES));
    await setImmediate();
  }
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
