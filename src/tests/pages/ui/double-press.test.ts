import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Locator } from 'playwright-core';
import { sharedBrowser } from '../support/browser.js';
import { buttonsShowing } from '../support/buttons.js';
import { eventually, openOrganization } from '../support/organization-pages.js';

const browser = await sharedBrowser();

async function centerOf(control: Locator) {
  await control.scrollIntoViewIfNeeded();
  const box = await control.boundingBox();
  assert.ok(box);
  return { x: box.x + box.width / 2, y: box.y + box.height / 2 };
}

test('the second press of a double click decides nothing about the next request', async (t) => {
  const { id, owner, node, openWindow } = await openOrganization(t, browser);
  for (const name of ['Band', 'Theatre', 'Chess club']) {
    const { organization } = await node.call('POST', '/api/orgs', owner, { name });
    const { id: child } = organization as { readonly id: string };
    const path = `/api/orgs/${child}/hierarchy/link-requests`;
    await node.call('POST', path, owner, { parentOrganizationId: id });
  }
  const { page, dialog, press } = await openWindow(owner, 'tasks');
  await page.locator('#accountButton').click();
  await press('Organization hierarchy & VESK');
  const reject = buttonsShowing(dialog, 'Reject link');
  await eventually(() => reject.count(), 3);
  const rejections: string[] = [];
  page.on('request', (request) => {
    if (request.url().endsWith('/reject')) rejections.push(request.url());
  });

  const { x, y } = await centerOf(reject.first());
  await page.mouse.move(x, y);
  for (const clickCount of [1, 2]) {
    await page.mouse.down({ clickCount });
    await page.mouse.up({ clickCount });
    await eventually(() => reject.count(), 2);
  }
  const isUnderPointer = await page.evaluate(
    ([left = 0, top = 0]) => document.elementFromPoint(left, top)?.textContent?.trim(),
    [x, y],
  );
  assert.equal(isUnderPointer, 'Reject link');
  assert.equal(rejections.length, 1);
  await page.mouse.click(x, y);
  await eventually(() => reject.count(), 1);
});

test('a menu that somebody double-clicks stays open', async (t) => {
  const { owner, openWindow } = await openOrganization(t, browser);
  const { page } = await openWindow(owner, 'tasks');
  const more = page.getByRole('button', { name: 'More', exact: true });
  await more.dblclick();
  assert.equal(await more.getAttribute('aria-expanded'), 'true');
  await more.click();
  assert.equal(await more.getAttribute('aria-expanded'), 'false');
});
