import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sharedBrowser } from '../support/browser.js';
import { openFrame, servePageFiles } from '../support/page-files.js';

const browser = await sharedBrowser();

test('a notice that says what to do next stays until it can be read, or until the next click', async (t) => {
  const files = await servePageFiles();
  const page = await browser.newPage();
  t.after(async () => {
    await page.close();
    await files.stop();
  });
  await page.clock.install();
  await openFrame(page, files.address);
  const line = page.locator('#statusLine');
  const advice = 'The browser refused it. Allow it for this page, and join the meeting again.';
  const say = await page.evaluateHandle(async (module) => {
    const status = (await import(module)) as typeof import('../../../public/app/status-line.js');
    return status.createStatusLine();
  }, '/app/status-line.js');
  const show = (message: string) => say.evaluate((say, message) => say(message), message);
  for (const [message, after3s] of [
    ['Saved', ''],
    [advice, advice],
  ] as const) {
    await show(message);
    await page.clock.runFor(3000);
    assert.equal(await line.textContent(), after3s);
    await page.clock.runFor(12_000);
    assert.equal(await line.textContent(), '');
  }
  await show(advice);
  for (const shown of [advice, '']) {
    await page.locator('body').dispatchEvent('click');
    assert.equal(await line.textContent(), shown);
    await page.clock.runFor(3000);
  }
});
