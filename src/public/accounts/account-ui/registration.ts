// Creating an account. When the connection is lost, the node may have created it all the same, and tells
// whoever presses the button again that the account exists already, as if it were somebody else's.

import { statusOf } from '../../ui/node-calls.js';
import type { Session } from './session.js';
import type { Credentials } from './sign-in-panel.js';

export function createRegistration({ request }: Pick<Session, 'request'>) {
  /** The last try, unless the node has refused it. */
  let last: Credentials | null = null;

  return {
    /** Completes with the node's answer, which holds the token of the new session. */
    async register(credentials: Credentials): Promise<unknown> {
      const isRepeated =
        last?.email === credentials.email && last.password === credentials.password;
      last = credentials;
      try {
        return await request('/api/auth/register', 'POST', credentials);
      } catch (error) {
        const status = statusOf(error);
        if (status === 409 && isRepeated) {
          return request('/api/auth/login', 'POST', credentials).catch((refusal: unknown) => {
            // The first try has never arrived, and the account is an older one.
            throw statusOf(refusal) === 401 ? error : refusal;
          });
        }
        if (status >= 400 && status < 500) last = null;
        throw error;
      }
    },
    /** Somebody is signed in. */
    forget(): void {
      last = null;
    },
  };
}
