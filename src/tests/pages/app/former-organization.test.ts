// Members of several organizations, whose pages begin again in the one that the browser knew first.

import assert from 'node:assert/strict';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { startTestNode } from '../../support/node.js';
import { sharedBrowser } from '../support/browser.js';
import { handOver, signInAs } from '../support/next-member.js';
import { removeMember } from '../support/removed-member.js';
import { openWorkspacePage } from '../support/workspace-page.js';

const browser = await sharedBrowser();

const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click();
const shownIn = (page: Page) => page.locator('#brandName').textContent();

async function choose(page: Page, name: string): Promise<void> {
  await page.locator('#accountButton').click();
  await page
    .getByRole('dialog')
    .getByRole('button', { name: new RegExp(`^${name} ·`) })
    .click();
  await page.locator('#brandName', { hasText: name }).waitFor();
}

/** The page as it is once its member has been signed in again, and its line on where they were. */
async function reload(page: Page): Promise<string[]> {
  await page.reload();
  await page.getByText('Signed in:').waitFor();
  return page.locator('#standingNotices p').allTextContents();
}

/** Which organization a window shows first depends on which of several windows has heard of it first. */
const wasIn = async (page: Page, name: string): Promise<string[]> => [
  `You were working in “${name}”. This is another organization, “${await shownIn(page)}”.`,
];

/** Whoever is where they were is told nothing. */
async function reloadsIn(page: Page, before: string | null): Promise<void> {
  const told = await reload(page);
  const isThere = (await shownIn(page)) === before;
  assert.deepEqual(told, isThere ? [] : await wasIn(page, String(before)));
}

test('after a reload every page says where one was, until one has chosen', async (t) => {
  const node = await startTestNode(t);
  const { owner } = await node.foundOrganization();
  await node.call('POST', '/api/orgs', owner, { name: 'Choir' });
  await node.call('POST', '/api/orgs', owner, { name: 'جوقة الأطفال' });
  const { page, faults } = await openWorkspacePage(browser, node.address, { token: owner });
  await page.getByText('Signed in:').waitFor();
  const idle = await page.context().newPage();
  await idle.goto(node.address);
  await signInAs(idle, 'owner');

  await choose(page, 'Choir');
  assert.deepEqual(await reload(page), await wasIn(page, 'Choir'));
  await press(page, 'Tasks');
  assert.deepEqual(await reload(page), await wasIn(page, 'Choir'), 'it waits for a choice');
  await press(page, 'Go back there');
  assert.equal(await shownIn(page), 'Choir');
  assert.equal(await page.locator('#standingNotices p').count(), 0);

  await reloadsIn(idle, await shownIn(idle));

  // Another window has its own place, and a new one learns of the last.
  const beside = await page.context().newPage();
  await beside.goto(node.address);
  await signInAs(beside, 'owner');
  await press(beside, 'Go back there');
  await choose(beside, 'جوقة الأطفال');
  assert.deepEqual(await reload(page), await wasIn(page, 'Choir'));
  await press(page, 'Stay here');
  await reloadsIn(page, await shownIn(page));
  await reloadsIn(beside, 'جوقة الأطفال');
  // Choosing the organization that is shown is a choice as well.
  await choose(beside, 'Rowing club');
  assert.equal(await beside.locator('#standingNotices p').count(), 0);
  assert.deepEqual(faults, []);
});

test('whoever was in another organization of the same name learns that this is not it', async (t) => {
  const node = await startTestNode(t);
  const { id, owner, editor } = await node.foundOrganization();
  for (const member of [owner, editor]) {
    await node.call('POST', '/api/orgs', member, { name: 'Rowing Club' });
  }
  const { page } = await openWorkspacePage(browser, node.address, { token: owner });
  await page.getByText('Signed in:').waitFor();
  await choose(page, 'Rowing Club · 2nd of this name');
  assert.deepEqual(await reload(page), [
    'You were working in “Rowing Club · 2nd of this name”. This is another organization, “Rowing club · 1st of this name”.',
  ]);
  await press(page, 'Go back there');
  assert.equal(await shownIn(page), 'Rowing Club · 2nd of this name');
  // Two with the very same name are told apart where somebody chooses one, and where it is shown.
  await node.call('POST', '/api/orgs', owner, { name: 'Rowing Club' });
  await reload(page);
  const selector = page.locator('#workspaceSelect');
  assert.equal(new Set(await selector.locator('option').allTextContents()).size, 3);
  assert.equal(await shownIn(page), await selector.locator('option:checked').textContent());

  const { page: editors } = await openWorkspacePage(browser, node.address, { token: editor });
  await editors.getByText('Signed in:').waitFor();
  await choose(editors, 'Rowing club · 1st of this name');
  await removeMember(node, id, editor);
  assert.deepEqual(await reload(editors), [
    '“Rowing club”, where you were working, is no longer open to you. This is another organization, “Rowing Club”.',
  ]);
});

test('the next member of the browser isn’t told, and a removed one learns that they can’t go back', async (t) => {
  const node = await startTestNode(t);
  const { owner, editor } = await node.foundOrganization();
  const founded = await node.call('POST', '/api/orgs', owner, { name: 'Choir' });
  const { id } = founded.organization as { readonly id: string };
  const { code } = await node.call('POST', `/api/orgs/${id}/invitations`, owner, {});
  await node.call('POST', '/api/invitations/redeem', editor, { code });
  const { page } = await openWorkspacePage(browser, node.address, { token: editor });
  await page.getByText('Signed in:').waitFor();
  await choose(page, 'Choir');
  const [schedule, month] = [
    page.locator('[data-page="schedule"]').first(),
    page.locator('.month'),
  ];
  await schedule.dispatchEvent('click');
  const present = await month.textContent();
  await page.getByRole('button', { name: 'Next month' }).click();

  await handOver(page, 'owner');
  assert.equal(await page.locator('#standingNotices p').count(), 0);
  await schedule.dispatchEvent('click');
  assert.equal(await month.textContent(), present);
  await handOver(page, 'editor');
  await page.getByText('You were working in “Choir”.').waitFor();

  const file = join(node.root, 'wovent-accounts.json');
  await node.restart(async () => {
    const accounts = JSON.parse(await readFile(file, 'utf8')) as {
      orgs: { id: string; members: unknown[] }[];
    };
    for (const each of accounts.orgs) if (each.id === id) each.members.length = 1;
    await writeFile(file, JSON.stringify(accounts));
  });
  assert.deepEqual(await reload(page), [
    '“Choir”, where you were working, is no longer open to you. This is another organization, “Rowing club”.',
  ]);
  await press(page, 'Stay here');
  assert.deepEqual(await reload(page), []);
});

test('on a phone every page shows members of several organizations which one is open', async (t) => {
  const node = await startTestNode(t);
  const { stranger } = await node.foundOrganization();
  const name = `${'Long'.repeat(20)} Group B`;
  await node.call('POST', '/api/orgs', stranger, { name });
  const { page } = await openWorkspacePage(browser, node.address, { token: stranger });
  await page.setViewportSize({ width: 320, height: 700 });
  await page.getByText('Signed in:').waitFor();
  const open = (key: string) => page.locator(`[data-page="${key}"]`).first().dispatchEvent('click');
  const shown = page.locator('#pageHeading').getByText(name);
  await open('tasks');
  assert.equal(await shown.count(), 0, 'whoever has only one knows where they are');
  await node.call('POST', '/api/orgs', stranger, { name: 'Choir' });
  await page.reload();
  await page.getByText('Signed in:').waitFor();
  for (const key of ['tasks', 'schedule', 'documents', 'messenger']) {
    await open(key);
    assert.ok(await shown.isVisible(), key);
    const isWhole = await shown.evaluate((line) => line.scrollWidth <= line.clientWidth);
    assert.ok(isWhole, 'nothing of it is cut off');
  }
});
