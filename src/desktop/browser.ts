// A program's windows: app windows of the machine's own browser, on a profile of the program's own.

import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { createQueueLock } from '../node-runtime/common/queue-lock.js';
import { html, markupText } from '../public/ui/markup.js';
import { adoptWindow, type Target } from './browser/app-window.js';
import { requireDetour } from './browser/detour.js';
import { askForAppWindow, type BrowserOptions, startBrowserProcess } from './browser/process.js';
import type { Channels } from './channels.js';
import type { DesktopWindow, WindowFactory, WindowOptions } from './windows.js';

const WINDOW_MS = 45_000;

export interface Browser extends WindowFactory {
  close(): Promise<void>;
}

interface Attached {
  readonly sessionId: string;
  readonly targetInfo: { readonly targetId: string; readonly url: string };
}

/**
 * The address of the page that a new window shows until its guards are in place. Each address is
 * unique, so `open` recognizes its window by it.
 */
function placeholder(title: string): string {
  const page = html`<meta charset="utf-8"><meta name="color-scheme" content="light dark"><title>${title}</title>`;
  return `data:text/html,${encodeURIComponent(markupText(page))}#${randomUUID()}`;
}

export async function launchBrowser(options: BrowserOptions, channels: Channels): Promise<Browser> {
  const { browser, openSession, close } = await startBrowserProcess(options);
  const expected = new Map<string, (target: Target) => void>();
  const withLock = createQueueLock();

  browser.on(
    'Target.attachedToTarget',
    ({ sessionId, targetInfo: { targetId, url } }: Attached) => {
      const page = openSession(sessionId);
      const adopt = expected.get(url);
      // The program did not ask for this page. Its requests are paused and never continued, so it
      // reaches no server.
      if (!adopt) page.tell('Fetch.enable');
      // A page that is about to be closed is resumed as well, because the page that opened it hangs
      // until then.
      const resumed = page.send('Runtime.runIfWaitingForDebugger').catch(() => undefined);
      void resumed.then(() =>
        adopt
          ? adopt({ browser, page, targetId })
          : browser.tell('Target.closeTarget', { targetId }),
      );
    },
  );

  async function open(window: WindowOptions): Promise<DesktopWindow> {
    // Fails when the browser has ended. Asking for a window would then start a second browser that
    // has no guards.
    await browser.send('Browser.getVersion');
    const address = placeholder(window.title);
    const patience = new AbortController();
    const callOff = askForAppWindow(options, address);
    const target = await Promise.race([
      new Promise<Target>((resolve) => expected.set(address, resolve)),
      browser.ended,
      sleep(WINDOW_MS, undefined, { signal: patience.signal }),
    ]);
    patience.abort();
    expected.delete(address);
    if (!target) {
      callOff();
      throw new Error('The browser did not open a window');
    }
    try {
      if (options.detour.isRequired && window.staysOn)
        await requireDetour(target.page, options.detour);
      return await adoptWindow(target, window, channels);
    } catch (error) {
      browser.tell('Target.closeTarget', { targetId: target.targetId });
      throw error;
    }
  }

  try {
    await browser.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'page' }],
    });
  } catch (error) {
    await close();
    throw error;
  }

  return {
    open: (window) => withLock('windows', () => open(window)),
    async allowOnlyCapture(origin) {
      const grant = origin
        ? { origin, permissions: ['audioCapture', 'videoCapture'] }
        : { permissions: [] };
      await browser.send('Browser.grantPermissions', grant);
    },
    close: () => withLock('windows', close),
  };
}
