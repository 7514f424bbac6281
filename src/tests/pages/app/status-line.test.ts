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
  /** Whether a press on the notice reaches what it covers. */
  const letsThrough = () =>
    line.evaluate((element) => {
      const { left, top } = element.getBoundingClientRect();
      return document.elementFromPoint(left + 20, top + 20) !== element;
    });
  await show(advice);
  for (const shown of [advice, '']) {
    assert.equal(await letsThrough(), shown === advice);
    await page.locator('body').dispatchEvent('click');
    assert.equal(await line.textContent(), shown);
    await page.clock.runFor(3000);
  }

  // Typing hides it only where nobody could see what they type.
  for (const [top, shown] of [
    ['400px', advice],
    ['0', ''],
  ] as const) {
    await show(advice);
    await page.clock.runFor(3000);
    await page.evaluate((top) => {
      const field = document.createElement('input');
      Object.assign(field.style, { position: 'fixed', top });
      document.body.append(field);
      field.dispatchEvent(new InputEvent('input', { bubbles: true }));
    }, top);
    assert.equal(await line.textContent(), shown);
  }

  // What `start-guard.ts` writes when the page can't go on has no end.
  await line.evaluate((element, advice) => element.replaceChildren(advice), advice);
  await page.locator('body').dispatchEvent('click');
  assert.equal(await line.textContent(), advice);
});
