import { randomBytes, scrypt } from 'node:crypto';
import { sameSecret } from '../../common/digests.js';
import { aborted, createQueueLock } from '../../common/queue-lock.js';
import type { CallerRequest } from './principals.js';

interface PasswordRecord {
  readonly salt: string;
  readonly passwordHash: string;
}

/**
 * Hashes run on the threads that also serve the node's files. People who sign in at the same time
 * wait for each other, so that no other request has to.
 */
const HASHES_AT_ONCE = 2;
const withLock = createQueueLock();
let turn = 0;

function hash(password: string, salt: string): Promise<string> {
  turn = (turn + 1) % HASHES_AT_ONCE;
  return withLock(
    String(turn),
    () =>
      new Promise((resolve, reject) => {
        const cost = { N: 16_384, r: 8, p: 1 };
        scrypt(password, Buffer.from(salt, 'hex'), 64, cost, (error, key) => {
          if (error) reject(error);
          else resolve(key.toString('hex'));
        });
      }),
  );
}

export const isNewPassword = (value: unknown): value is string =>
  typeof value === 'string' && value.length >= 12 && value.length <= 256;

/**
 * Only one password of all newcomers and one of each account wait for their turn. Otherwise whoever sends
 * hundreds of wrong ones would keep everybody else from signing in.
 */
const inOwnQueue = (queue: string, password: string, salt: string): Promise<string> =>
  withLock(queue, () => hash(password, salt));

/**
 * A new password. Whoever has an account waits in its queue, given by the former salt, and not behind
 * strangers who create accounts by the hundred.
 */
export async function hashPassword(password: string, formerSalt = 'new'): Promise<PasswordRecord> {
  const salt = randomBytes(16).toString('hex');
  return { salt, passwordHash: await inOwnQueue(formerSalt, password, salt) };
}

/**
 * Of those who try to sign in from one address, one waits for the account's turn. Whoever has left isn't
 * served any more. Otherwise a stranger could keep somebody from their account with one burst of wrong ones.
 */
export const matchesPassword = (
  password: string,
  { salt, passwordHash }: PasswordRecord,
  { socket }: Pick<CallerRequest, 'socket'> = {},
): Promise<boolean> =>
  withLock(`${salt} ${socket?.remoteAddress ?? ''}`, async () => {
    if (socket?.destroyed) throw aborted();
    return sameSecret(await inOwnQueue(salt, password, salt), passwordHash);
  });
