// What the page offers to its browser, and to code outside its own modules.

import { itemsByType } from '../log/core.js';
import type { Page } from '../ui/page.js';

export function installHooks(page: Page): void {
  // The active workspace's events, for code that is not handed the workspace.
  Object.assign(globalThis, {
    __woventEventList: () => itemsByType(page.workspace()?.ops, 'event'),
  });
  if ('serviceWorker' in navigator && location.protocol !== 'file:') {
    // Without its worker the page works as well, only not offline.
    navigator.serviceWorker.register('./sw.js').catch(() => {});
  }
}
