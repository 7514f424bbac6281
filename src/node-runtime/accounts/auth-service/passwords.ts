import { randomBytes, scrypt } from 'node:crypto';
import { sameSecret } from '../../common/digests.js';
import { isLoopbackAddress } from '../../common/http.js';
import { aborted, createQueueLock } from '../../common/queue-lock.js';
import { refusal } from '../../common/refusal.js';
import type { CallerRequest } from './principals.js';
import type { UserRecord } from './records.js';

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

/** Where the gateway says whether somebody's network has tried too many passwords lately, in nginx's words. */
const LIMIT_HEADER = 'x-password-limit';

const isOverLimit = ({ headers }: Partial<CallerRequest>): boolean =>
  String(headers?.[LIMIT_HEADER]).startsWith('REJECTED');

/**
 * Where a request comes from. The gateway on this computer passes on those of everybody, and names the sender. Whoever
 * has an IPv6 address has countless others that begin with the same 64 bits.
 */
function senderOf({ socket, headers }: Partial<CallerRequest>): string {
  const address = socket?.remoteAddress ?? '';
  const named = isLoopbackAddress(address) && headers?.['x-forwarded-for'];
  if (!named) return address;
  const [start = ''] = String(named).split('::');
  return start.split(':').slice(0, 4).join(':');
}

/**
 * Only one password of all newcomers and one of each account wait for their turn. Otherwise whoever sends
 * hundreds of wrong ones would keep everybody else from signing in.
 *
 * And of those who send them from one address, only one waits for that, and whoever has left isn't served any
 * more. Otherwise a stranger could keep somebody from their account, or newcomers from getting one, with one
 * burst.
 *
 * All networks that try too many have one turn together. Whoever knows or has made hundreds of accounts could
 * otherwise hold up sign-ins from everywhere.
 */
function inOwnQueue(
  queue: string,
  password: string,
  salt: string,
  request: Partial<CallerRequest> = {},
): Promise<string> {
  const { socket } = request;
  const isOver = isOverLimit(request);
  const sender = isOver ? LIMIT_HEADER : senderOf(request);
  return withLock(`${queue} ${sender}`, async () => {
    if (socket?.destroyed) throw aborted();
    const inTurn = () => withLock(queue, () => hash(password, salt));
    return isOver ? withLock(LIMIT_HEADER, inTurn) : inTurn();
  });
}

interface NewPasswordOptions {
  /** Whoever has an account waits in its queue, and not behind strangers who create accounts by the hundred. */
  readonly formerSalt?: string;
  readonly request?: CallerRequest;
}

export async function hashPassword(
  password: string,
  { formerSalt = 'new', request }: NewPasswordOptions,
) {
  const salt = randomBytes(16).toString('hex');
  return { salt, passwordHash: await inOwnQueue(formerSalt, password, salt, request) };
}

const MOST_TRIES = 5;
const MINUTES = 5;
const tries = new Map<string, number>();

/**
 * Limits how often a password can be tried from such a network, for each account by itself: somebody there who
 * tries thousands for one account must not keep the others from theirs. And whoever is kept out by that gets in
 * again soon after it ends.
 */
export function limitTries(request: CallerRequest, { id }: Pick<UserRecord, 'id'>): void {
  if (!isOverLimit(request)) return;
  const tried = tries.get(id) ?? 0;
  if (tried === MOST_TRIES) {
    throw refusal(
      429,
      'Too many sign-ins from your network at once. Wait five minutes, then try again.',
    );
  }
  if (tried === 0) setTimeout(() => tries.delete(id), MINUTES * 60_000).unref();
  tries.set(id, tried + 1);
}

export const matchesPassword = async (
  password: string,
  { salt, passwordHash }: Pick<UserRecord, 'salt' | 'passwordHash'>,
  request?: Partial<CallerRequest>,
): Promise<boolean> => sameSecret(await inOwnQueue(salt, password, salt, request), passwordHash);
