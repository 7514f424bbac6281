// Pages that hold a week of work, on a phone.

import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Locator } from 'playwright-core';
import { sharedBrowser } from '../support/browser.js';
import { eventually, openOrganization, type Seed } from '../support/organization-pages.js';

const browser = await sharedBrowser();

const PHONE = { width: 390, height: 844 };

const numbered = (count: number, make: (index: number) => Seed): Seed[] =>
  Array.from({ length: count }, (_, index) => make(index));

test('a phone shows what people came for on its first screen, and folds the rest', async (t) => {
  const { owner, write, openWindow } = await openOrganization(t, browser);
  await write(
    ...numbered(3, (index) => [
      'event',
      `event-${index}`,
      { title: `Regatta ${index}`, date: '2999-01-01' },
    ]),
    ...numbered(12, (index) => [
      'task',
      `task-${index}`,
      { title: `Varnish oar ${index}`, body: 'Two coats, and a night between them' },
    ]),
    ['note', 'own', { title: 'How we moor' }],
    ...numbered(9, (index) => [
      'note',
      `draft-${index}`,
      { title: 'AI draft: Tully', status: 'draft-human-review' },
    ]),
  );
  const { page, dialog, open } = await openWindow(owner, 'overview', (opened) =>
    opened.setViewportSize(PHONE),
  );
  const view = page.locator('#view');
  const dock = page.getByRole('navigation', { name: 'Wovent collaboration HUD' });
  /** How many of these elements are completely visible above the dock. */
  async function onFirstScreen(shown: Locator): Promise<number> {
    await shown.first().waitFor();
    const edge = (await dock.boundingBox())?.y ?? assert.fail();
    const boxes = await Promise.all((await shown.all()).map((each) => each.boundingBox()));
    return boxes.filter((box) => box && box.y + box.height <= edge).length;
  }

  assert.equal(await onFirstScreen(view.getByText('Regatta')), 3);
  assert.ok((await onFirstScreen(view.getByText('Varnish oar'))) >= 3);
  const tile = view.getByRole('button', { name: 'Shared shopping' });
  assert.ok(await tile.isHidden());
  await view.getByText('Workspace tools').click();
  assert.ok(await tile.isVisible());

  await open('tasks');
  const cards = view.getByRole('article');
  assert.ok((await onFirstScreen(cards)) >= 6);
  const card = cards.first();
  await card.click({ position: { x: 120, y: 20 } });
  await dialog.getByRole('heading', { name: 'Edit task' }).waitFor();
  await page.keyboard.press('Escape');
  const print = card.getByRole('button', { name: 'Print' });
  assert.ok(await print.isHidden());
  await card.locator('summary').first().click();
  await print.waitFor();
  await card.getByText('Change history (1)').click();
  await card.getByText('Revision').waitFor();

  await open('notes');
  assert.equal(await onFirstScreen(view.getByRole('heading', { name: 'How we moor' })), 1);
  assert.equal(await cards.count(), 1);
  await view.getByText('AI drafts').click();
  await eventually(() => cards.count(), 10);

  await open('people');
  await view.getByText('Signed-in organization members').waitFor();
  await view.getByRole('button', { name: 'View registered people' }).waitFor();
  assert.equal(await view.getByText('Nothing here yet').count(), 0);

  await open('approvals');
  await view.getByRole('button', { name: 'Add approval request' }).click();
  await dialog.getByText('Nobody is notified').waitFor();
  await page.keyboard.press('Escape');

  // The same records in a wider window, with all their controls.
  await page.setViewportSize({ width: 1280, height: 844 });
  await open('tasks');
  await print.waitFor();
});
