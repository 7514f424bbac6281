// A window that stays open while the node is updated.

import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { sharedBrowser } from '../support/browser.js';
import { signInAs } from '../support/next-member.js';
import { noticesOf } from '../support/notices.js';
import { eventually, openOrganization } from '../support/organization-pages.js';
import { openWorkspacePage } from '../support/workspace-page.js';

const browser = await sharedBrowser();

const updateNode = (page: Page) =>
  page.route('**/version.json', (route) => route.fulfill({ json: 'the next version' }));

/** The member looks at something else for so many minutes, and comes back. */
const lookElsewhere = (page: Page, minutes: number) =>
  page.evaluate((ms) => {
    const now = Date.now;
    const change = () => document.dispatchEvent(new Event('visibilitychange'));
    Object.defineProperty(document, 'hidden', { value: true, configurable: true });
    change();
    Reflect.deleteProperty(document, 'hidden');
    Date.now = () => now() + ms;
    change();
    Date.now = now;
  }, minutes * 60_000);

/** Whether the page loads anew when its member comes back after an hour, or does something else. */
async function leaves(page: Page, act = () => lookElsewhere(page, 60)): Promise<boolean> {
  await page.evaluate(() => {
    addEventListener('beforeunload', () => Object.assign(window, { isLeaving: true }));
  });
  await act();
  return page.evaluate(async () => {
    // The page's own questions were asked before these.
    await (await fetch('./version.json')).json();
    await fetch('/api/health').catch(() => undefined);
    await new Promise((resolve) => setTimeout(resolve));
    return 'isLeaving' in window;
  });
}

test('after an update an open page loads anew, once, and not while a field is being filled in', async (t) => {
  const { owner, openWindow } = await openOrganization(t, browser);
  const { page, open, switchTo } = await openWindow(owner, 'documents');
  await switchTo('Choir');
  const search = page.getByPlaceholder('Find title or linked work');
  await search.fill('Minutes');
  await search.blur();
  let loads = 0;
  page.on('load', () => (loads += 1));
  await updateNode(page);

  // Somebody looks something up in another window, and comes back.
  assert.ok(!(await leaves(page)));
  assert.equal(await search.inputValue(), 'Minutes');

  const loadsAnew = page.waitForEvent('load');
  // Safari would otherwise run the former files again.
  const letsGo = page.waitForRequest(
    (request) => request.resourceType() === 'fetch' && request.url().endsWith('/ui/buttons.js'),
  );
  await open('forms');
  await Promise.all([letsGo, loadsAnew]);
  await page.getByRole('heading', { level: 1, name: 'Forms' }).waitFor();
  await page.getByText('No forms created yet').waitFor();
  await eventually(() => page.locator('#headingOrganization').textContent(), 'Choir');

  // The files that came are still the former ones, as when a copy of them is kept on the way.
  await open('templates');
  await page.getByRole('button', { name: 'Use template' }).first().waitFor();
  await open('tasks');
  await page.getByRole('heading', { level: 1, name: 'Tasks & volunteers' }).waitFor();
  assert.equal(loads, 1);
});

/** The same on a slow line: the new version is known once the function is called that this gives. */
async function updateNodeSlowly(page: Page): Promise<() => void> {
  let answer = (): void => undefined;
  const answered = new Promise<void>((resolve) => (answer = resolve));
  await page.route('**/version.json', async (route) => {
    await answered;
    await route.fulfill({ json: 'the next version' });
  });
  return answer;
}

test('a part that an open page can’t load after an update is no failure', async (t) => {
  const { owner, write, openWindow } = await openOrganization(t, browser);
  await write(['task', 'oars', { title: 'Varnish the oars' }]);
  const { page, press } = await openWindow(owner, 'tasks');
  await page.route('**/printing.js', (route) => route.abort());
  const answer = await updateNodeSlowly(page);
  const asks = page.waitForRequest('**/version.json');
  await press('Print');
  await asks;
  assert.deepEqual(await noticesOf(page), []);
  const loadsAnew = page.waitForEvent('load');
  answer();
  await loadsAnew;
  await page.getByRole('heading', { name: 'Varnish the oars' }).waitFor();
});

test('it loads anew for whoever was away for long, unless they go on at once', async (t) => {
  const { owner, openWindow } = await openOrganization(t, browser);
  const { page } = await openWindow(owner, 'schedule');
  const answer = await updateNodeSlowly(page);
  const goesOn = async (): Promise<void> => {
    await lookElsewhere(page, 60);
    await page.keyboard.press('PageDown');
    answer();
  };
  assert.ok(!(await leaves(page, goesOn)));
  // Somebody compares their calendar with another one.
  assert.ok(!(await leaves(page, () => lookElsewhere(page, 1))));

  const loadsAnew = page.waitForEvent('load');
  await lookElsewhere(page, 60);
  await loadsAnew;
  await page.getByRole('heading', { level: 1, name: 'Organization schedule' }).waitFor();
});

test('where the session has ended meanwhile, the next member begins in a place of their own', async (t) => {
  const { owner, openWindow, node } = await openOrganization(t, browser);
  const { page } = await openWindow(owner, 'tasks');
  await updateNode(page);
  // The window has been asleep, and learns of it only when it has loaded anew.
  const asked = /\/api\/(?!health)/;
  await page.route(asked, (route) => route.abort());
  await node.call('POST', '/api/auth/logout', owner, {});
  const loadsAnew = page.waitForEvent('load');
  await lookElsewhere(page, 60);
  await loadsAnew;
  await page.unroute(asked);
  await signInAs(page, 'editor');
  await page.getByText('Signed in: editor').waitFor();
});

test('it stays while somebody signs in or chooses a file, and while the node is away', async (t) => {
  const { owner, openWindow, node } = await openOrganization(t, browser);
  const newcomer = await openWorkspacePage(browser, node.address);
  const email = newcomer.page.locator('#signInEmail');
  await email.fill('mara@example.org');
  await email.blur();
  await updateNode(newcomer.page);
  assert.ok(!(await leaves(newcomer.page)), 'the password is in another program');

  const { page, open, choose, notice } = await openWindow(owner, 'documents');
  await updateNode(page);
  // A phone shows its files in place of the page.
  await choose('+ Upload document', 'Minutes.json', '{}', async () => {
    assert.ok(!(await leaves(page)));
  });
  await notice('Minutes.json saved as revision 1');
  assert.ok(!(await leaves(page, () => open('documents'))), 'it is open already');

  // The offline worker has the next version already.
  await page.route('**/api/**', (route) => route.abort());
  await open('notes');
  assert.ok(!(await leaves(page)));
});

test('it stays for as long as it has what is stored nowhere else', async (t) => {
  const { owner, write, openWindow, records } = await openOrganization(t, browser);
  await write(
    ['sheet', 'budget', { title: 'Budget' }],
    ['cell', 'budget-a1', { sheetId: 'budget', address: 'A1', value: 'Hall' }],
  );
  const bridge = await openWindow(owner, 'aibridge');
  await bridge.page.locator('#bridgePrompt').fill('Compare these offers');
  await updateNode(bridge.page);
  assert.ok(!(await leaves(bridge.page, () => bridge.open('notes'))));
  await bridge.open('aibridge');
  assert.equal(await bridge.page.locator('#bridgePrompt').inputValue(), 'Compare these offers');

  const sheets = await openWindow(owner, 'spreadsheets');
  await sheets.choose('Import CSV', 'offers.csv', 'Boat');
  await sheets.page.getByText('The import wrote over').waitFor();
  await updateNode(sheets.page);
  assert.ok(!(await leaves(sheets.page)));

  const { page, press } = await openWindow(owner, 'notes');
  await page.evaluate(() => {
    IDBObjectStore.prototype.put = () => {
      throw new DOMException('The disk is full', 'QuotaExceededError');
    };
  });
  await page.route('**/api/workspaces/**', (route) => route.abort());
  await page.getByRole('button', { name: '+ Add note' }).click();
  await page.getByRole('dialog').getByLabel('Title').fill('Rehearsal');
  await press('Save changes');
  await page.getByText('storage is full').waitFor();
  await updateNode(page);
  assert.ok(!(await leaves(page)));
  await page.unroute('**/api/workspaces/**');
  await page.evaluate(() => dispatchEvent(new Event('online')));
  await eventually(async () => (await records('note')).length, 1);
});
