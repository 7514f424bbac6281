// A notice fades after a moment, or gives way to the next. On a busy machine that can happen between
// two looks of a test, so the page keeps a list of them.

import assert from 'node:assert/strict';
import type { Page } from 'playwright-core';
import { NeverTrue, until } from '../../support/until.js';

/** Runs in the page, before its scripts or at any time after. */
export function keepNotices(): void {
  const notices: string[] = [];
  Object.assign(window, { notices });
  const observer = new MutationObserver((changes) => {
    for (const { addedNodes } of changes) {
      for (const { textContent } of addedNodes) notices.push(textContent ?? '');
    }
  });
  const watch = (): void => {
    const line = document.getElementById('statusLine');
    if (line) observer.observe(line, { childList: true });
  };
  if (document.readyState === 'loading') {
    document.addEventListener('readystatechange', watch, { once: true });
  } else watch();
}

/** The notices since the last one that was waited for. */
export const noticesOf = (page: Page): Promise<string[]> =>
  page.evaluate(() => Reflect.get(window, 'notices') as string[]);

/** Waits for a notice with just this text, or one that matches. No notice counts twice. */
export async function noticed(page: Page, expected: string | RegExp): Promise<void> {
  const isExpected = (text: string): boolean =>
    typeof expected === 'string' ? text === expected : expected.test(text);
  const count = await until(async () => (await noticesOf(page)).findIndex(isExpected) + 1).catch(
    async (error: unknown) => {
      if (!(error instanceof NeverTrue)) throw error;
      assert.fail(`No notice ${String(expected)} among ${JSON.stringify(await noticesOf(page))}`);
    },
  );
  await page.evaluate((count) => {
    (Reflect.get(window, 'notices') as string[]).splice(0, count);
  }, count);
}
