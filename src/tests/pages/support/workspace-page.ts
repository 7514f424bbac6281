// The workspace page of a whole node, as somebody's browser window shows it.

import type { Browser, Page } from 'playwright-core';

export interface WindowOptions {
  /** The session that the window holds from earlier. */
  readonly token?: string;
  readonly path?: string;
  readonly prepare?: (page: Page) => Promise<unknown>;
}

/** Opens the page in a window of its own; whatever it throws ends up in `faults`. */
export async function openWorkspacePage(
  browser: Browser,
  address: string,
  { token, path = '/', prepare }: WindowOptions = {},
) {
  // A service worker would answer requests before the test sees them.
  const context = await browser.newContext({ serviceWorkers: 'block' });
  const page = await context.newPage();
  const faults: Error[] = [];
  page.on('pageerror', (error) => faults.push(error));
  if (token !== undefined) {
    await page.addInitScript((session) => {
      // The header's wave is a frame, and shares the window's storage.
      if (window !== top || history.state !== null) return;
      sessionStorage.setItem('wovent-session-v1', session);
      history.replaceState('opened', '');
    }, token);
  }
  await prepare?.(page);
  await page.goto(`${address}${path}`);
  return {
    page,
    faults,
    dialog: page.getByRole('dialog'),
    account: page.locator('#accountButton'),
    message: page.locator('#accountMessage'),
    storedToken: () => page.evaluate(() => sessionStorage.getItem('wovent-session-v1')),
  };
}

/** Saves a task through the editor, as a member does. */
export async function addTask(page: Page, title: string): Promise<void> {
  await page.locator('[data-add="task"]').click();
  await page.getByRole('dialog').getByLabel('Title').fill(title);
  await page.getByRole('button', { name: 'Save changes' }).click();
  await page.getByRole('heading', { name: title }).waitFor();
}
