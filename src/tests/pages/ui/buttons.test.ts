import assert from 'node:assert/strict';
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

test('whoever reads on while a button works isn’t taken back to it', async (t) => {
  const { owner, write, openWindow } = await openOrganization(t, browser);
  await write(
    ...Array.from({ length: 30 }, () => ['task', randomUUID(), { title: 'Order rope' }] as const),
  );
  const { page } = await openWindow(owner, 'tasks');
  let fail = (): void => {};
  const failing = new Promise<void>((resolve) => (fail = resolve));
  await page.route('**/documents', async (route) => {
    if (route.request().method() !== 'POST') return route.fallback();
    await failing;
    return route.abort();
  });
  const button = page.getByRole('button', { name: 'Save to Document Control' }).first();
  await button.press('Enter');
  const place = await page.evaluate(() => {
    scrollTo({ top: 1000, behavior: 'instant' });
    return scrollY;
  });
  assert.ok(place > 0);
  fail();
  await button.and(page.locator(':focus')).waitFor();
  assert.equal(await page.evaluate(() => scrollY), place);
});
