// The workspace page of a whole node, as somebody's browser window shows it.

import type { Browser, Page, Route } from 'playwright-core';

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

/** Moves the page elsewhere: what a machine calls its own zone, nobody knows. */
export async function setTimeZone(page: Page, timezoneId: string): Promise<void> {
  const devtools = await page.context().newCDPSession(page);
  await devtools.send('Emulation.setTimezoneOverride', { timezoneId });
}

/** Opens the page as members do who are elsewhere than at the node's computer. */
export async function openThroughGateway(browser: Browser, node: string, token: string) {
  const forwarded = { origin: node.replace('http', 'https'), 'x-forwarded-for': '203.0.113.9' };
  async function forward(route: Route): Promise<void> {
    const request = route.request();
    const { pathname, search } = new URL(request.url());
    const headers = { ...request.headers(), ...forwarded };
    await route.fulfill({
      response: await route.fetch({ url: node + pathname + search, headers }),
    });
  }
  // Such a name leads here too.
  const opened = await openWorkspacePage(browser, node.replace('127.0.0.1', 'gateway.localhost'), {
    token,
    // Calls that are under way when the window closes get no answer.
    prepare: (page) => page.route('**/api/**', (route) => forward(route).catch(() => undefined)),
  });
  await opened.page.locator('#workspaceSelect option').first().waitFor({ state: 'attached' });
  return opened;
}

/** Saves a task through the editor, as a member does. */
export async function addTask(page: Page, title: string): Promise<void> {
  await page.locator('[data-add="task"]').click();
  await page.getByRole('dialog').getByLabel('Title').fill(title);
  await page.getByRole('button', { name: 'Save changes' }).click();
  await page.getByRole('heading', { name: title }).waitFor();
}
