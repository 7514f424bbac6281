// One page, two members: the second signs in while the first one's request is still under way.

import type { Page } from 'playwright-core';
import { PASSWORD } from '../../support/accounts.js';

/**
 * Keeps the node's answers at a path back until `release`. The node has done by then what it was
 * asked; `answered` completes with the first answer.
 */
export function withholdAnswers(page: Page, path: string) {
  let release = (): void => {};
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  const answered = new Promise<void>((resolve) => {
    void page.route(path, async (route) => {
      const response = await route.fetch();
      resolve();
      await released;
      await route.fulfill({ response });
    });
  });
  return { answered, release };
}

export async function signInAs(page: Page, name: string): Promise<void> {
  await page.locator('#signInEmail').fill(`${name}@example.org`);
  await page.locator('#signInPassword').fill(PASSWORD);
  await page.getByRole('button', { name: 'Continue securely' }).click();
  await page.locator('#accountButton').getByText(`${name} Example`).waitFor();
}

/** Leaves the page to somebody else. */
export async function handOver(page: Page, name: string): Promise<void> {
  await page.locator('#accountButton').click();
  await page.getByRole('button', { name: 'Switch account' }).click();
  await signInAs(page, name);
}
