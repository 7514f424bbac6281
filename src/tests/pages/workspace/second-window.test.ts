import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { WebSocket } from 'playwright-core';
import { sharedBrowser } from '../support/browser.js';
import { openOrganization } from '../support/organization-pages.js';

const browser = await sharedBrowser();

test('a second window of the same browser doesn’t say that the node is offline', async (t) => {
  const { editor, openWindow } = await openOrganization(t, browser);
  const { page } = await openWindow(editor, 'tasks');
  // What the page says of this may be replaced at once by the end of a synchronization.
  const isRegistered = new Promise<void>((resolve) => {
    page.on('websocket', (socket) => {
      socket.on('framereceived', ({ payload }) => {
        if (String(payload).includes('"registered"')) resolve();
      });
    });
  });
  await page.reload();
  await isRegistered;

  const beside = await page.context().newPage();
  await beside.addInitScript((session) => {
    if (window === top) sessionStorage.setItem('wovent-session-v1', session);
  }, editor);
  // The node takes one window of each browser into the direct exchange between devices.
  const refused = new Promise<void>((resolve) => {
    beside.on('websocket', (socket: WebSocket) => {
      if (socket.url().endsWith('/api/node-transfer')) socket.on('close', () => resolve());
    });
  });
  await beside.goto(page.url());
  await refused;
  await beside.locator('#syncNote:not([hidden])').waitFor({ state: 'attached' });
  assert.match((await beside.locator('#syncDetail').textContent()) ?? '', /^Last synchronized/);
});
