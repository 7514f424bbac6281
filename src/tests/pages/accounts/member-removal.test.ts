import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import {
  organizationKey,
  roomProof,
  seal,
  unseal,
} from '../../../node-runtime/common/envelopes.js';
import { rotateOfflineOrganizationKey } from '../../../node-runtime/telk-runtime/org-key-rotation.js';
import { fieldsOf, listOf } from '../../../public/common/fields.js';
import { refused, startTestNode } from '../../support/node.js';
import { sealedTask } from '../../support/relay-node.js';
import { sharedBrowser } from '../support/browser.js';
import { noticed } from '../support/notices.js';
import { addTask, openWorkspacePage } from '../support/workspace-page.js';

const browser = await sharedBrowser();

const goHome = (page: Page): Promise<void> =>
  page.getByRole('button', { name: 'Wovent home' }).click();

async function openTasks(page: Page): Promise<void> {
  await goHome(page);
  await page.locator('.tile[data-page="tasks"]').click();
}

/** The command that the owner's page offers, where the browser copies nothing by itself. */
async function removalCommand(page: Page, name: string): Promise<string> {
  await page.evaluate(() => Object.defineProperty(navigator, 'clipboard', { value: undefined }));
  await page.locator('#accountButton').click();
  const dialog = page.getByRole('dialog');
  await dialog.getByRole('button', { name: 'Members & roles' }).click();
  await dialog.getByText('Remove a member for good').click();
  await dialog.getByRole('button', { name: `Copy command that removes ${name}` }).click();
  await dialog.getByText('Copy the selected command by hand').waitFor();
  const command = await page.evaluate(() => String(getSelection()));
  await page.keyboard.press('Escape');
  return command;
}

test('a removed member gets nothing new, and the open pages of the others go on under the new key', async (t) => {
  const node = await startTestNode(t);
  const { id, owner, editor, admin } = await node.foundOrganization();
  const keyOf = async (token: string): Promise<Buffer> => {
    const { organizations } = await node.call('GET', '/api/auth/me', token);
    const key = organizationKey(fieldsOf(listOf(organizations)[0]).secret);
    assert(key);
    return key;
  };
  const oldKey = await keyOf(admin);
  const [owning, staying, leaving] = [
    await openWorkspacePage(browser, node.address, { token: owner }),
    await openWorkspacePage(browser, node.address, { token: editor }),
    await openWorkspacePage(browser, node.address, { token: admin }),
  ];
  for (const { page } of [owning, staying, leaving]) await openTasks(page);
  await addTask(owning.page, 'Paint the fence');
  for (const { page } of [staying, leaving]) {
    await page.getByRole('heading', { name: 'Paint the fence' }).waitFor();
  }
  const documents = `/api/organizations/${id}/documents`;
  const minutes = seal(oldKey, 'What we decided');
  const uploaded = await node.ask('POST', documents, owner, minutes.data, {
    'content-type': 'application/octet-stream',
    'x-wovent-file-type': 'application/pdf',
    'x-wovent-file-iv': minutes.iv.toString('base64url'),
    'x-wovent-data-classification': 'general',
    'x-wovent-filename': 'Minutes.pdf',
  });
  assert.equal(uploaded.status, 201);
  await staying.page.context().setOffline(true);
  await addTask(staying.page, 'Oil the gate');

  const command = await removalCommand(owning.page, 'admin Example');
  const [, organizationId = '', removeUserId = '', confirmed] =
    /^node dist\/tools\/wovent-offline-revoke-member\.js --root="\$PWD\/data" --action=revoke --org=(\S+) --member=(\S+) --confirm=(\S+)$/.exec(
      command,
    ) ?? [];
  assert.equal(confirmed, `REVOKE:${organizationId}:${removeUserId}`);
  await node.restart(async () => {
    const decided = { offlineExclusive: true, ownerConfirmed: true } as const;
    await rotateOfflineOrganizationKey({
      root: node.root,
      organizationId,
      removeUserId,
      ...decided,
    });
  });

  // Each page asks the node again sooner or later; this one does so now.
  await staying.page.context().setOffline(false);
  await goHome(staying.page);
  const review = staying.page.getByRole('button', { name: 'Review held offline edits' });
  await review.waitFor();
  await openTasks(staying.page);
  await staying.page.getByRole('heading', { name: 'Paint the fence' }).waitFor();
  assert.equal(await staying.page.getByRole('heading', { name: 'Oil the gate' }).count(), 0);
  await goHome(staying.page);
  staying.page.on('dialog', (question) => void question.accept());
  await review.click();
  await staying.dialog.getByRole('button', { name: 'Reapply reviewed offline changes' }).click();

  await owning.page.evaluate(() => dispatchEvent(new Event('online')));
  await noticed(owning.page, 'An organization has a new encryption key.');
  await openTasks(owning.page);
  for (const title of ['Oil the gate', 'Paint the fence']) {
    await owning.page.getByRole('heading', { name: title }).waitFor();
  }
  const newKey = await keyOf(editor);
  const library = (await (await node.ask('GET', documents, editor)).json()) as object;
  const document = fieldsOf(listOf(fieldsOf(library).documents)[0]);
  const file = await node.ask('GET', `${documents}/${String(document.id)}`, editor);
  const iv = Buffer.from(String(document.iv), 'base64url');
  const text = unseal(newKey, iv, Buffer.from(await file.arrayBuffer()));
  assert.equal(String(text), 'What we decided');

  // The removed member still has the old key and an open page.
  const room = `/api/workspaces/${id}`;
  const proof = { 'x-workspace-proof': roomProof(oldKey) };
  const forged = JSON.stringify({ messages: [sealedTask(oldKey, 'Still here')] });
  const denied = [403, 'Organization access denied'];
  assert.deepEqual(await refused(await node.ask('GET', room, admin, undefined, proof)), denied);
  assert.deepEqual(await refused(await node.ask('POST', room, admin, forged, proof)), denied);
  await leaving.page.evaluate(() => dispatchEvent(new Event('online')));
  await leaving.dialog.getByText('You no longer belong to Rowing club').waitFor();
  // That the organization refuses them is no "Offline" any more once they have none.
  await leaving.page.evaluate(() => dispatchEvent(new Event('online')));
  await leaving.page.locator('#connectivityPill', { hasText: 'Local workspace' }).waitFor();
  await leaving.page.reload();
  await leaving.account.getByText('admin Example').waitFor();
  assert.equal(await leaving.page.locator('#workspaceSelect option').count(), 0);
  assert.equal(await leaving.page.getByText('Oil the gate').count(), 0);
  assert.deepEqual(
    [owning, staying, leaving].flatMap(({ faults }) => faults),
    [],
  );
});
