import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startTestNode } from '../../support/node.js';
import { sharedBrowser } from '../support/browser.js';
import { startMessengerClub } from '../support/messenger-club.js';
import { addTask, openWorkspacePage } from '../support/workspace-page.js';

const browser = await sharedBrowser();

test('the browser is asked to keep its data when a member first saves something, and not each time', async (t) => {
  const node = await startTestNode(t);
  const { owner } = await node.foundOrganization();
  let asked = 0;
  const { page, faults } = await openWorkspacePage(browser, node.address, {
    token: owner,
    async prepare(opened) {
      await opened.exposeFunction('noteQuestion', () => {
        asked += 1;
      });
      await opened.addInitScript(() => {
        navigator.storage.persist = async () => {
          await (window as unknown as { noteQuestion(): Promise<void> }).noteQuestion();
          throw new TypeError('Storage is off');
        };
      });
    },
  });
  const openTasks = async (): Promise<void> => {
    await page.locator('#workspaceSelect option').first().waitFor({ state: 'attached' });
    await page.locator('[data-page="tasks"]').first().dispatchEvent('click');
  };
  await openTasks();
  assert.equal(asked, 0);
  await addTask(page, 'Tent');
  await addTask(page, 'Stove');
  await page.reload();
  await openTasks();
  await addTask(page, 'Lamp');
  assert.equal(asked, 1);
  assert.deepEqual(faults, []);
});

test('whoever only chats, and sends with the Enter key, has the keys of their chats kept too', async (t) => {
  const { open, enrol, ada, ben } = await startMessengerClub(t, browser);
  await enrol(ben);
  const { page, startChat, send } = await open(ada, {
    prepare: (opened) =>
      opened.addInitScript(() => {
        navigator.storage.persist = async () => document.body.toggleAttribute('data-asked', true);
      }),
  });
  await startChat(ben);
  assert.equal(await page.locator('[data-asked]').count(), 0);
  await send('See you at the boathouse');
  await page.locator('[data-asked]').waitFor();
});
