// Keeps the page up to date: it synchronizes at intervals while the page is visible, and at once
// when the page becomes visible again or the device comes online.

import type { Page } from '../ui/page.js';
import { onMessageNotice } from '../workspace/realtime-client.js';
import type { PageModules } from './modules.js';
import type { Sections } from './sections.js';

const LOOP_MS = 9000;
const MESSENGER_MS = 12_000;

export function keepInStep(page: Page, modules: PageModules, sections: Sections): void {
  const onMessenger = (): boolean => sections.current() === 'messenger';

  setInterval(() => {
    if (document.hidden) return;
    void page.syncNow();
    void modules.reports?.tick();
  }, LOOP_MS);
  setInterval(() => {
    const isNeeded = onMessenger() || modules.messenger?.hasQueued();
    if (isNeeded && page.account().user) void modules.messenger?.refresh();
  }, MESSENGER_MS);
  onMessageNotice(() => modules.messenger?.onNotice());

  document.addEventListener('visibilitychange', () => {
    if (document.hidden) return;
    void page.syncNow();
    if (onMessenger()) modules.messenger?.onOnline();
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
