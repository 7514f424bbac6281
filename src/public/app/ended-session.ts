// Says that the member's session has ended while they are still writing or in a meeting. The page asks for
// a new sign-in only when they have finished, and would seem to be offline until then.

import type { Page } from '../ui/page.js';

/** Every synchronization is refused anew, and there is one every few seconds. */
const HOLDS_FOR_MS = 30_000;

/** Makes the function that is told of a refusal once the account has had its chance to act on it. */
export function watchSession(
  page: Pick<Page, 'account' | 'render' | 'stand'>,
): (status: 401 | 403) => void {
  let ended = { token: '', at: 0 };

  page.stand('ended-session', () => {
    const { token } = page.account();
    const hasEnded = ended.token === token && performance.now() - ended.at < HOLDS_FOR_MS;
    if (token === '' || !hasEnded) return null;
    return {
      text: 'Your session has ended. Copy what you haven’t saved or sent, then reload this page and sign in again. Until then, the others don’t see what you have saved here.',
    };
  });

  return (status) => {
    if (status !== 401) return;
    ended = { token: page.account().token, at: performance.now() };
    page.render();
  };
}
