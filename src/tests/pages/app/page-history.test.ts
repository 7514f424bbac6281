// The browser's Back button, which everybody with a phone presses to get to the page before.

import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { sharedBrowser } from '../support/browser.js';
import { eventually, openOrganization } from '../support/organization-pages.js';

const browser = await sharedBrowser();

const titleOf = (page: Page) => () => page.locator('#pageTitle').textContent();

test('Back leads to the page before, also after a reload, and Forward returns', async (t) => {
  const { owner, openWindow, node } = await openOrganization(t, browser);
  const { page, open, press, switchTo } = await openWindow(owner, 'tasks');
  const title = titleOf(page);
  await open('notes');
  await open('notes');
  await open('documents');
  await page.goBack();
  await eventually(title, 'Notes & documents');
  assert.equal(
    await page.locator('[aria-current="page"]').first().getAttribute('data-page'),
    'notes',
  );
  await page.goBack();
  await eventually(title, 'Tasks & volunteers');
  await page.goForward();
  await eventually(title, 'Notes & documents');

  await page.reload();
  await page.getByText('Signed in:').waitFor();
  assert.equal(await title(), 'Overview');
  await page.goBack();
  await eventually(title, 'Tasks & volunteers');
  await switchTo('Choir');
  await page.goBack();
  await eventually(title, 'Overview');
  assert.equal(new URL(page.url()).origin, node.address);

  // The member goes on reading where they had stopped.
  const scrolled = () => page.evaluate(() => scrollY);
  await page.setViewportSize({ width: 390, height: 400 });
  await page.evaluate(() => scrollTo({ top: 300, behavior: 'instant' }));
  await eventually(scrolled, 300);
  await open('notes');
  assert.equal(await scrolled(), 0);
  await page.goBack();
  await eventually(scrolled, 300);

  // An invitation's link is a step of its own, and leaves the member where they are.
  await press('Tasks');
  await page.evaluate(() => {
    location.hash = 'nothing';
  });
  await page.goBack();
  await eventually(title, 'Tasks & volunteers');
});

test('Back closes an open dialog, and asks before typed text is lost', async (t) => {
  const { owner, openWindow } = await openOrganization(t, browser);
  const { page, dialog, open } = await openWindow(owner, 'tasks');
  const title = titleOf(page);
  page.removeAllListeners('dialog');
  const answers = [false, true];
  page.on('dialog', (question) => {
    void (answers.shift() ? question.accept() : question.dismiss());
  });
  await open('notes');
  await page.getByRole('button', { name: '+ Add note' }).click();
  await dialog.getByLabel('Title').fill('Letter');
  const details = dialog.getByLabel('Details', { exact: true });
  await details.fill('Dear Mara');
  await page.goBack();
  await eventually(async () => answers.length, 1);
  assert.equal(await details.inputValue(), 'Dear Mara');
  await page.goBack();
  await dialog.waitFor({ state: 'hidden' });
  assert.deepEqual([await title(), answers.length], ['Notes & documents', 0]);
  await page.goBack();
  await eventually(title, 'Tasks & volunteers');
});
