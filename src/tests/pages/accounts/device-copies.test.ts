import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { startTestNode } from '../../support/node.js';
import { sharedBrowser } from '../support/browser.js';
import { signInAs } from '../support/next-member.js';
import { translate } from '../support/translated.js';
import { addTask, openWorkspacePage } from '../support/workspace-page.js';

const browser = await sharedBrowser();

/** All that the browser keeps of the workspaces, as one text. */
const keptIn = (page: Page): Promise<string> =>
  page.evaluate(async () => {
    const opening = indexedDB.open('wovent-workspaces');
    const database = await new Promise<IDBDatabase>((resolve) => {
      opening.onsuccess = () => resolve(opening.result);
    });
    const tables = [...database.objectStoreNames].map(async (name) => {
      const reading = database.transaction(name).objectStore(name).getAll();
      return new Promise((resolve) => {
        reading.onsuccess = () => resolve(reading.result);
      });
    });
    const found = JSON.stringify([Object.entries(localStorage), await Promise.all(tables)]);
    database.close();
    return found;
  });

test('whoever hands a device on can remove the copies, but for what nobody else has', async (t) => {
  const node = await startTestNode(t);
  const { owner } = await node.foundOrganization();
  await node.call('POST', '/api/orgs', owner, { name: 'Family Byron' });
  const { page, faults, account, dialog } = await openWorkspacePage(browser, node.address, {
    token: owner,
  });
  t.after(() => page.context().close());
  const synchronized = page.locator('#connectivityPill', { hasText: 'Relay connected' });
  await synchronized.waitFor({ state: 'attached' });
  await page.locator('.tile[data-page="tasks"]').click();
  await addTask(page, 'Hide the presents');
  const organization = page.locator('#workspaceSelect');
  await organization.evaluate((select: HTMLSelectElement) => {
    select.selectedIndex = 1;
    select.dispatchEvent(new Event('change', { bubbles: true }));
  });
  await page.getByText('Hide the presents').waitFor({ state: 'detached' });
  await synchronized.waitFor({ state: 'attached' });
  // What is written without a connection exists nowhere else.
  await page.route('**/api/workspaces/**', (route) => route.abort());
  await addTask(page, 'Nobody else has this');

  const other = await page.context().newPage();
  await other.goto(node.address);
  const signOut = async (): Promise<void> => {
    await account.click();
    await dialog.getByRole('button', { name: 'Switch account' }).click();
  };
  await signOut();
  const remove = page.getByRole('button', { name: 'Remove the copies' });
  await translate(remove);
  await remove.click();
  await page.getByText('Wovent is open in another window').waitFor();
  assert.match(await keptIn(page), /Hide the presents/);
  await other.close();
  await remove.click();
  await page.getByText('Removed, but for one organization').waitFor();
  const kept = await keptIn(page);
  assert.doesNotMatch(kept, /Hide the presents/);
  assert.match(kept, /Nobody else has this/);

  // The next one on this device neither sends nor loses it, and nor does its author.
  await signInAs(page, 'editor');
  await page.unroute('**/api/workspaces/**');
  await signOut();
  await remove.click();
  await page.getByText('Removed, but for one organization').waitFor();
  const sent = page.waitForResponse(
    (answer) => answer.request().method() === 'POST' && answer.url().includes('/api/workspaces/'),
  );
  await signInAs(page, 'owner');
  await sent;
  await synchronized.waitFor({ state: 'attached' });
  await signOut();
  await remove.click();
  await page.getByText('Removed. Chat messages').waitFor();
  assert.doesNotMatch(await keptIn(page), /Nobody else has this|Hide the presents|"secret"/);
  assert.deepEqual(faults, []);
});
