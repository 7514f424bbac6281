// Keeps the page up to date: it synchronizes at intervals while the page is visible, and at once
// when the page becomes visible again or the device comes online. A new day is shown as it begins.

import type { Page } from '../ui/page.js';
import { onMessageNotice } from '../workspace/realtime-client.js';
import { dayOf } from './calendar-engine.js';
import type { PageModules } from './modules.js';
import { renewPage } from './renewal.js';
import type { Sections } from './sections.js';

const LOOP_MS = 9000;
const MESSENGER_MS = 12_000;
/** Whoever was away for less goes on where they had stopped, in the middle of a list or of a month. */
const LONG_AWAY_MS = 10 * 60_000;

export function keepInStep(page: Page, modules: PageModules, sections: Sections): void {
  const onMessenger = (): boolean => sections.current() === 'messenger';

  let day = dayOf(new Date());
  /** Each synchronization redraws the page, but it can wait long for an answer. */
  function followDay(): void {
    const today = dayOf(new Date());
    if (today === day) return;
    day = today;
    page.render();
  }

  setInterval(() => {
    if (document.hidden) return;
    followDay();
    void page.syncNow();
    void modules.reports?.keepUp();
  }, LOOP_MS);
  setInterval(() => {
    const isNeeded = onMessenger() || modules.messenger?.hasQueued();
    if (isNeeded && page.account().user) void modules.messenger?.refresh();
  }, MESSENGER_MS);
  onMessageNotice(() => modules.messenger?.onNotice());

  let hiddenAt = Date.now();
  document.addEventListener('visibilitychange', () => {
    if (document.hidden) {
      hiddenAt = Date.now();
      return;
    }
    if (Date.now() - hiddenAt > LONG_AWAY_MS) void renewPage();
    followDay();
    void page.syncNow();
    if (onMessenger()) modules.messenger?.onOnline();
    if (sections.current() === 'protected') void modules.vault?.lookAgain();
  });
  addEventListener('online', () => {
    void page.syncNow();
    modules.messenger?.onOnline();
  });
  document.addEventListener('submit', (event) => {
    if (onMessenger()) modules.messenger?.submit(event);
  });
  document.addEventListener('input', (event) => {
    if (onMessenger()) modules.messenger?.input(event);
  });
}
