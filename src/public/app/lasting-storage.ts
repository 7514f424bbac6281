// Asks the browser to keep what it stores for Wovent. Otherwise it may delete all of that when the disk is
// nearly full: changes that were never sent, unfinished texts, and the keys of this device's chats.

import type { Page } from '../ui/page.js';

/** When the browser was last asked, in ms since 1970. */
const KEY = 'wovent-asked-to-keep-storage-v1';
/** Most browsers decide by how often somebody has used a page, so a refusal may not be the last word. */
const ASKED_AGAIN_AFTER_MS = 30 * 24 * 60 * 60 * 1000;

/**
 * Waits for the member to save or send something. Firefox passes the question on to them, and it would make
 * no sense before they have anything to lose.
 */
export function askForLastingStorage(page: Pick<Page, 'workspace'>): void {
  let hasAsked = false;

  function ask(): void {
    const since = Date.now() - Number(localStorage.getItem(KEY));
    if (hasAsked || Math.abs(since) < ASKED_AGAIN_AFTER_MS) return;
    hasAsked = true;
    try {
      // Noted before the answer, since somebody may leave Firefox's question open and reload the page.
      localStorage.setItem(KEY, String(Date.now()));
    } catch {
      // With a full storage, each page asks once.
    }
    // Whatever the answer is, everything goes on as before.
    navigator.storage?.persist().catch(() => undefined);
  }

  document.addEventListener('submit', () => {
    if (page.workspace()) ask();
  });
}
