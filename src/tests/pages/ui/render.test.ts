import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import type { Page } from 'playwright-core';
import { launchBrowser } from '../support/browser.js';
import { openFrame, servePageFiles } from '../support/page-files.js';

const browser = await launchBrowser();
const files = await servePageFiles();

after(async () => {
  await browser.close();
  await files.stop();
});

/** A page with one element that is brought up to date with whatever markup `draw` is given. */
async function openHost(): Promise<{ page: Page; draw: (text: string) => Promise<void> }> {
  const page = await browser.newPage();
  await openFrame(page, files.address);
  const update = await page.evaluateHandle(
    async ([renderPath, markupPath]) => {
      const render = (await import(renderPath)) as typeof import('../../../public/ui/render.js');
      const { html } = (await import(markupPath)) as typeof import('../../../public/ui/markup.js');
      const host = document.createElement('div');
      document.body.replaceChildren(host);
      return (text: string) => render.update(host, html(Object.assign([text], { raw: [text] })));
    },
    ['/ui/render.js', '/ui/markup.js'] as const,
  );
  return { page, draw: (text) => update.evaluate((update, text) => update(text), text) };
}

const rows = (keys: readonly (string | number)[]): string =>
  keys.map((key) => `<li data-key="${key}"><input name="note" aria-label="${key}"></li>`).join('');

test('what the member is doing survives what arrives', async () => {
  const { page, draw } = await openHost();
  const view = (count: number) => `
    ${count > 1 ? '<div>A notice above everything</div>' : ''}
    <div><form>
      <p>${count} messages</p>
      <textarea name="text"></textarea>
      <input name="title" placeholder="${count}">
      <input type="checkbox" name="member" value="ada" title="${count}">
      <select name="kind">${count > 1 ? '<option value="new">' : ''}<option value="a"><option value="b"></select>
      <select name="many" multiple>${'<option>x</option>'.repeat(40 + count)}</select>
      <details><summary>${count}</summary></details>
      <button>Send ${count}</button>
      <div data-keep title="${count}"><canvas></canvas></div>
    </form></div>`;
  await draw(view(1));
  await page.locator('[name=title]').fill('Picnic');
  await page.locator('[name=member]').check();
  await page.locator('[name=kind]').selectOption('b');
  await page.locator('summary').click();
  await page.locator('form').evaluate((form) => {
    form.querySelector('button')?.setAttribute('disabled', '');
    form.querySelector('[multiple]')?.scrollTo(0, 120);
    form.querySelector('[data-keep]')?.replaceChildren('Mine');
  });
  await page.locator('textarea').fill('ad');
  await page.keyboard.press('ArrowLeft');
  const input = await page.context().newCDPSession(page);
  await input.send('Input.imeSetComposition', { text: 'に', selectionStart: 1, selectionEnd: 1 });

  await draw(view(2));
  await draw(view(3));
  await input.send('Input.insertText', { text: '日本' });
  await page.keyboard.type('!');

  const seen = await page.locator('form').evaluate((form: HTMLFormElement) => ({
    fields: Object.fromEntries(new FormData(form)),
    line: form.querySelector('p')?.textContent,
    isOpen: form.querySelector('details')?.open,
    isDisabled: form.querySelector('button')?.disabled,
    scrolled: form.querySelector('[multiple]')?.scrollTop,
    kept: form.querySelector('[data-keep]')?.outerHTML,
  }));
  assert.deepEqual(seen, {
    fields: { text: 'a日本!d', title: 'Picnic', member: 'ada', kind: 'b' },
    line: '3 messages',
    isOpen: true,
    isDisabled: true,
    scrolled: 120,
    kept: '<div data-keep="" title="1">Mine</div>',
  });
});

test('a field follows its markup until it holds something else, and only for its record', async () => {
  const { page, draw } = await openHost();
  const form = (record: string, value: 'a' | 'b' | 'c') => `<form data-key="${record}">
    <input name="line" value="${value}"><textarea name="text">${value}</textarea>
    <input type="checkbox" name="tick" ${value === 'b' ? 'checked' : ''}>
    <select name="choice">${['a', 'b', 'c'].map((each) => `<option value="${each}" ${each === value ? 'selected' : ''}>`).join('')}</select>
  </form>`;
  const fields = () =>
    page.locator('form').evaluate((form: HTMLFormElement) => [...new FormData(form).values()]);

  await draw(form('one', 'a'));
  await draw(form('one', 'b'));
  assert.deepEqual(await fields(), ['b', 'b', 'on', 'b']);
  await page.locator('[name=line]').fill('typed');
  await page.locator('textarea').fill('c');
  await draw(form('one', 'c'));
  await draw(form('one', 'a'));
  assert.deepEqual(await fields(), ['typed', 'a', 'a']);
  await draw(form('two', 'a'));
  assert.deepEqual(await fields(), ['a', 'a', 'a']);
});

test('rows keep their own text and the focus in whatever order they come', async () => {
  const { page, draw } = await openHost();
  await draw(rows([1, 2, 3, 4]));
  await page.getByLabel('4').fill('four');
  await page.getByLabel('2').fill('two');
  for (const order of [
    [2, 1, 3, 4],
    [4, 3, 5, 1, 2],
    [6, 2, 4],
  ]) {
    await draw(rows(order));
    const shown = await page
      .locator('input')
      .evaluateAll((all: HTMLInputElement[]) => all.map((each) => each.ariaLabel + each.value));
    assert.deepEqual(
      shown,
      order.map((key) => `${key}${{ 2: 'two', 4: 'four' }[key] ?? ''}`),
    );
    assert.equal(await page.evaluate(() => document.activeElement?.ariaLabel), '2');
  }
});
