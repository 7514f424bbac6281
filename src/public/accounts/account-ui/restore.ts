// Signing in again with the session that the window still holds.

import { statusOf } from '../../ui/node-calls.js';
import type { Account } from './answers.js';
import type { Session } from './session.js';

const RETRY_AFTER_MS = 3000;
const PATIENCE_MS = 1500;

/** Completes after a while, or as soon as the device is online again. */
const pause = (): Promise<void> =>
  new Promise((resolve) => {
    const end = () => {
      clearTimeout(timer);
      removeEventListener('online', end);
      resolve();
    };
    const timer = setTimeout(end, RETRY_AFTER_MS);
    addEventListener('online', end);
  });

/**
 * The account of the stored token. Asks until the node answers, and calls `wait` once when that
 * takes long. Null when the node refuses the session, or when the session has changed meanwhile.
 */
export async function restoreAccount(session: Session, wait: () => void): Promise<Account | null> {
  const { token } = session;
  const impatience = setTimeout(wait, PATIENCE_MS);
  let failures = 0;
  while (session.token === token) {
    try {
      const account = await session.read();
      clearTimeout(impatience);
      return account;
    } catch (error) {
      clearTimeout(impatience);
      if ([401, 403].includes(statusOf(error))) return null;
      failures += 1;
      if (failures === 1 && session.token === token) wait();
    }
    await pause();
  }
  return null;
}
