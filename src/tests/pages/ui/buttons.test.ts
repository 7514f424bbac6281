import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import { sharedBrowser } from '../support/browser.js';
import { openOrganization } from '../support/organization-pages.js';

const browser = await sharedBrowser();

test('the keyboard goes on where a pressed button has led', async (t) => {
  const { owner, write, openWindow } = await openOrganization(t, browser);
  await write(['task', randomUUID(), { title: 'Order rope' }]);
  const { page, dialog } = await openWindow(owner, 'tasks');
  const press = (name: string) => page.getByRole('button', { name }).press('Enter');

  // The button is gone with its page.
  await press('Save to Document Control: Order rope');
  await page.getByRole('heading', { name: 'Document Control' }).first().waitFor();
  await page.locator('#view:focus').waitFor();

  // The button is disabled until the dialog that it opens is there.
  await press('Print: Wovent-task-Order-rope.json');
  await dialog.waitFor();
  await page.keyboard.press('Escape');
  await page
    .getByRole('button', { name: 'Print: Wovent-task-Order-rope.json' })
    .and(page.locator(':focus'))
    .waitFor();
});
