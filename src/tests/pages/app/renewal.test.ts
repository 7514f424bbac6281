// A window that stays open while the node is updated.

import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sharedBrowser } from '../support/browser.js';
import { openOrganization } from '../support/organization-pages.js';

const browser = await sharedBrowser();

test('after an update an open page loads anew, once, and not while a field is being filled in', async (t) => {
  const { owner, openWindow } = await openOrganization(t, browser);
  const { page, open } = await openWindow(owner, 'documents');
  const search = page.getByPlaceholder('Find title or linked work');
  await search.fill('Minutes');
  await search.blur();
  let loads = 0;
  page.on('load', () => (loads += 1));
  await page.route('**/version.json', (route) => route.fulfill({ json: 'the next version' }));

  // Somebody looks something up in another window, and comes back.
  const isLeaving = await page.evaluate(async () => {
    let leaves = false;
    addEventListener('beforeunload', () => (leaves = true));
    document.dispatchEvent(new Event('visibilitychange'));
    // The page's own question was asked before this one.
    await (await fetch('./version.json')).json();
    await new Promise((resolve) => setTimeout(resolve));
    return leaves;
  });
  assert.ok(!isLeaving);
  assert.equal(await search.inputValue(), 'Minutes');

  const loadsAnew = page.waitForEvent('load');
  await open('forms');
  await loadsAnew;
  await page.getByRole('heading', { level: 1, name: 'Forms' }).waitFor();
  await page.getByText('No forms created yet').waitFor();

  // The files that came are still the former ones, as when a copy of them is kept on the way.
  await open('templates');
  await page.getByRole('button', { name: 'Use template' }).first().waitFor();
  await open('tasks');
  await page.getByRole('heading', { level: 1, name: 'Tasks & volunteers' }).waitFor();
  assert.equal(loads, 1);
});
