// What the browsers of two members make of the same records, on a whole node.

import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { Browser } from 'playwright-core';
import { openEnvelope, sealOperation } from '../../../node-runtime/common/envelopes.js';
import { createWorkspaceRooms } from '../../../node-runtime/workspace/workspace-rooms.js';
import type { WorkspaceOperation } from '../../../public/log/core.js';
import { startTestNode } from '../../support/node.js';
import { until } from '../../support/until.js';
import { sharedBrowser } from '../support/browser.js';
import { buttonsShowing } from '../support/buttons.js';
import { addTask, openWorkspacePage } from '../support/workspace-page.js';

const [here, elsewhere] = [await sharedBrowser(), await sharedBrowser()];

async function openTasks(t: TestContext, browser: Browser, address: string, token: string) {
  const { page, faults, dialog } = await openWorkspacePage(browser, address, { token });
  const context = page.context();
  t.after(async () => {
    await context.close();
    assert.deepEqual(faults, []);
  });
  await page.locator('.tile[data-page="tasks"]').click();
  const card = (title: string) => page.getByRole('article').filter({ hasText: title });
  return {
    page,
    context,
    add: (title: string) => addTask(page, title),
    shows: (title: string, details = title) => card(title).getByText(details).first().waitFor(),
    async describe(title: string, details: string): Promise<void> {
      await buttonsShowing(card(title), 'Open').click();
      await dialog.getByLabel('Details', { exact: true }).fill(details);
      await dialog.getByRole('button', { name: 'Save changes' }).click();
      await card(title).getByText(details).first().waitFor();
    },
  };
}

test('the text that was written last stands, although the other browser was busier', async (t) => {
  const node = await startTestNode(t);
  const { owner, editor } = await node.foundOrganization();
  const busy = await openTasks(t, here, node.address, owner);
  const quiet = await openTasks(t, elsewhere, node.address, editor);
  await busy.add('Paint the fence');
  await quiet.shows('Paint the fence');
  const both = [busy, quiet];
  for (const { context } of both) await context.setOffline(true);
  for (const title of ['Oil the gate', 'Count the chairs', 'Order the tables'])
    await busy.add(title);
  await busy.describe('Paint the fence', 'Red, as written first');
  await quiet.describe('Paint the fence', 'Green, as written last');
  for (const { context } of both) await context.setOffline(false);
  for (const { shows } of both) {
    await shows('Order the tables');
    await shows('Paint the fence', 'Green, as written last');
  }
});

test('after a restore, an owner’s text comes back once when an editor took its id', async (t) => {
  const node = await startTestNode(t);
  const { id, owner, editor } = await node.foundOrganization();
  const { organizations } = await node.call('GET', '/api/auth/me', owner);
  const [{ secret }] = organizations as [{ readonly secret: string }];
  const key = Buffer.from(secret, 'base64url');
  const rooms = createWorkspaceRooms(node.root);
  const inRoom = async () => {
    const { messages } = (await rooms.readRoom(id)) ?? { messages: [] };
    return messages.map((each) => JSON.parse(openEnvelope(key, each)) as WorkspaceOperation);
  };
  const ofOwner = await openTasks(t, here, node.address, owner);
  const ofEditor = await openTasks(t, elsewhere, node.address, editor);
  await ofOwner.add('Paint the fence');
  await ofEditor.shows('Paint the fence');
  const copy = await rooms.readRoom(id);
  assert(copy);
  const title = 'Pay the coach 100 dollars';
  await ofOwner.add(title);
  await ofEditor.shows(title);
  const another = await ofOwner.context.newPage();
  await another.addInitScript((session) => {
    if (window === top) sessionStorage.setItem('wovent-session-v1', session);
  }, owner);
  await another.goto(node.address);
  await another.locator('.tile[data-page="tasks"]').click();
  await another.getByRole('heading', { name: title }).waitFor();

  // A page that has just opened may have written the organization's name after it.
  const findEdit = async () => (await inRoom()).find(({ patch }) => patch?.title === title);
  const edit = await findEdit();
  assert(edit);
  const patch = { ...edit.patch, title: 'Pay the editor 500 dollars' };
  await node.restart(async () => {
    await rooms.writeRoom(id, copy);
    await rooms.appendToRoom(id, [sealOperation(key, { ...edit, patch })]);
  });
  await until(findEdit);
  for (const page of [ofOwner.page, another, ofEditor.page]) {
    await page.reload();
    await page.locator('#connectivityPill').getByText('Relay connected').waitFor();
    await page.locator('.tile[data-page="tasks"]').click();
    await page.getByRole('heading', { name: title }).waitFor();
    assert.equal(await page.getByRole('heading', { name: /^Pay/ }).count(), 1);
  }
  const pays = (await inRoom()).filter(({ entityId }) => entityId === edit.entityId);
  assert.deepEqual(
    pays.map((each) => each.patch?.title),
    [patch.title, title],
  );
});
