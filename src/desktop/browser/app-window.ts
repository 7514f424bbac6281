// Turns a fresh app window of the browser into one of ours: bridge, guards and size.

import { setTimeout as sleep } from 'node:timers/promises';
import type { Channels } from '../channels.js';
import { BRIDGE_BINDING, BRIDGE_SCRIPT } from '../page-bridge.js';
import { type DesktopWindow, isAllowed, type WindowOptions } from '../windows.js';
import { addressOf, carryCalls, type Frame } from './calls.js';
import { GUARD_BINDING, GUARD_WORLD, guardScript } from './page-guards.js';
import type { Session } from './pipe.js';

const CLOSE_MS = 5000;
const CLOSE_TRIES = 4;

export interface Target {
  readonly browser: Session;
  readonly page: Session;
  /** Also the id of the top frame. */
  readonly targetId: string;
}

const PAGE_LOADED = `document.readyState === 'complete' ||
  new Promise((resolve) => addEventListener('load', () => resolve(true)))`;

const MEASURES = `({
  frame: [outerWidth - innerWidth, outerHeight - innerHeight],
  screen: [screen.availLeft, screen.availTop, screen.availWidth, screen.availHeight],
})`;

interface Measures {
  readonly frame: readonly [number, number];
  readonly screen: readonly [number, number, number, number];
}

async function evaluate<Value>(page: Session, expression: string): Promise<Value> {
  const options = { expression, awaitPromise: true, returnByValue: true };
  return (await page.send<{ result: { value: Value } }>('Runtime.evaluate', options)).result.value;
}

const findWindow = ({ browser, targetId }: Target) =>
  browser.send<{ windowId: number; bounds: { windowState: string } }>(
    'Browser.getWindowForTarget',
    { targetId },
  );

/** Centres the window on its screen and makes it no larger than the screen. */
async function place(target: Target, options: WindowOptions): Promise<void> {
  const { frame, screen } = await evaluate<Measures>(target.page, MEASURES);
  const [screenLeft, screenTop, screenWidth, screenHeight] = screen;
  const [frameWidth, frameHeight] = options.sizeOf === 'page' ? frame : [0, 0];
  const width = Math.min(options.width + Math.max(0, frameWidth), screenWidth);
  const height = Math.min(options.height + Math.max(0, frameHeight), screenHeight);
  const left = screenLeft + Math.floor((screenWidth - width) / 2);
  const top = screenTop + Math.floor((screenHeight - height) / 2);
  const { windowId } = await findWindow(target);
  // Some window managers let nobody place a window; it works where it is.
  target.browser.tell('Browser.setWindowBounds', {
    windowId,
    bounds: { left, top, width, height },
  });
}

export async function adoptWindow(
  target: Target,
  options: WindowOptions,
  channels: Channels,
): Promise<DesktopWindow> {
  const { browser, page, targetId } = target;
  const { staysOn, onRefused, onPageGone } = options;
  /** The address that the program itself loaded last. The page may always return to it. */
  let home: string | undefined;
  const mayShow = (address: string): boolean => address === home || isAllowed(staysOn, address);

  const toPage = carryCalls({
    page,
    topFrameId: targetId,
    answer: (channel, from, argument) => channels.answer(channel, { ...from, window }, argument),
    onRefused,
  });

  // The guards in the page see only what the page starts. These three catch the rest, such as a
  // redirect, a link in an embedded PDF or a dropped file.
  page.on('Page.windowOpen', ({ url }: { url: string }) => onRefused?.(url, 'window'));
  page.on(
    'Fetch.requestPaused',
    (paused: { requestId: string; frameId: string; request: { url: string } }) => {
      const { requestId, frameId, request } = paused;
      if (frameId !== targetId || mayShow(request.url))
        page.tell('Fetch.continueRequest', { requestId });
      // An aborted navigation leaves the page as it is; any other failure shows an error page.
      else page.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    },
  );
  page.on('Page.frameNavigated', ({ frame }: { frame: Frame }) => {
    if (!home || frame.parentId || mayShow(frame.unreachableUrl ?? addressOf(frame))) return;
    window.load(home).catch(() => undefined);
  });

  page.on('Page.frameNavigated', ({ frame }: { frame: Frame }) => {
    if (!frame.parentId) onPageGone?.(window);
  });
  page.on('Inspector.targetCrashed', () => onPageGone?.(window));

  const window: DesktopWindow = {
    async load(url) {
      home = url;
      const { errorText } = await page.send<{ errorText?: string }>('Page.navigate', { url });
      if (errorText) throw new Error(`The page ${url.slice(0, 100)} did not load: ${errorText}`);
      // Both calls fail when the page reloads itself while it is loading.
      await evaluate(page, PAGE_LOADED).catch(() => undefined);
      await page.send('Page.resetNavigationHistory').catch(() => undefined);
    },
    async raise() {
      const { windowId, bounds } = await findWindow(target);
      if (bounds.windowState === 'minimized') {
        await browser.send('Browser.setWindowBounds', {
          windowId,
          bounds: { windowState: 'normal' },
        });
      }
      await page.send('Page.bringToFront');
    },
    async paste() {
      await page.send('Input.dispatchKeyEvent', { type: 'keyDown', commands: ['paste'] });
      await page.send('Input.dispatchKeyEvent', { type: 'keyUp' });
    },
    push: (channel, value) => toPage({ channel, value }),
    async close() {
      // A navigation that is under way can swallow the request.
      for (let attempt = 0; attempt < CLOSE_TRIES; attempt += 1) {
        browser.tell('Target.closeTarget', { targetId });
        const isOpen = await Promise.race([page.ended, sleep(CLOSE_MS, true, { ref: false })]);
        if (!isOpen) return;
      }
      throw new Error('The window does not close');
    },
    closed: page.ended,
  };

  await Promise.all([
    page.send('Inspector.enable'),
    page.send('Page.enable'),
    page.send('Runtime.enable'),
    page.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }),
    page.send('Runtime.addBinding', { name: BRIDGE_BINDING }),
    page.send('Runtime.addBinding', { name: GUARD_BINDING, executionContextName: GUARD_WORLD }),
    page.send('Page.addScriptToEvaluateOnNewDocument', { source: BRIDGE_SCRIPT }),
    page.send('Page.addScriptToEvaluateOnNewDocument', {
      source: guardScript(staysOn),
      worldName: GUARD_WORLD,
    }),
  ]);
  await evaluate(page, PAGE_LOADED);
  await place(target, options);
  return window;
}
