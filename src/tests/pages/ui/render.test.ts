import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import type { Page } from 'playwright-core';
import { launchBrowser } from '../support/browser.js';
import { openFrame, servePageFiles } from '../support/page-files.js';
import { translate } from '../support/translated.js';

const browser = await launchBrowser();
const files = await servePageFiles();

after(async () => {
  await browser.close();
  await files.stop();
});

const WAYS = ['update', 'show', 'pieces'] as const;

/** A page with one element that is brought up to date with whatever markup `draw` is given. */
async function openHost(
  way: (typeof WAYS)[number] = 'update',
): Promise<{ page: Page; draw: (text: string) => Promise<void> }> {
  const page = await browser.newPage();
  await openFrame(page, files.address);
  const update = await page.evaluateHandle(
    async ([renderPath, markupPath, way]) => {
      const render = (await import(renderPath)) as typeof import('../../../public/ui/render.js');
      const { html } = (await import(markupPath)) as typeof import('../../../public/ui/markup.js');
      const host = document.createElement('div');
      document.body.replaceChildren(host);
      const drawPieces = render.createPieces(host);
      return (text: string) => {
        const markup = html(Object.assign([text], { raw: [text] }));
        if (way === 'pieces') drawPieces([{ key: 'only', markup }]);
        else render[way](host, markup);
      };
    },
    ['/ui/render.js', '/ui/markup.js', way] as const,
  );
  return { page, draw: (text) => update.evaluate((update, text) => update(text), text) };
}

const rows = (keys: readonly (string | number)[]): string =>
  keys.map((key) => `<li data-key="${key}"><input name="note" aria-label="${key}"></li>`).join('');

test('a record is found by its id, whatever that holds', async () => {
  const page = await browser.newPage();
  await openFrame(page, files.address);
  const found = await page.evaluate(async (path) => {
    const { shownAs } = (await import(path)) as typeof import('../../../public/ui/reveal.js');
    const card = document.body.appendChild(document.createElement('article'));
    card.dataset.key = '"] \\ 1';
    return document.querySelector(shownAs(card.dataset.key)) === card;
  }, '/ui/reveal.js');
  assert.ok(found);
  await page.close();
});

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

for (const way of WAYS) {
  test(`a field that is drawn away reports nothing of what was typed in it (${way})`, async () => {
    const { page, draw } = await openHost(way);
    const heard = await page.evaluateHandle(() => {
      const events: string[] = [];
      for (const kind of ['input', 'change']) {
        document.addEventListener(kind, () => events.push(kind), true);
      }
      return events;
    });
    const heardSince = () => heard.evaluate((events) => events.splice(0));
    const input = await page.context().newCDPSession(page);
    await draw(rows([0]));
    for (const [key, composed] of [
      [1, ''],
      [2, 'に'],
    ] as const) {
      await page.locator('input').pressSequentially('secret');
      await input.send('Input.imeSetComposition', {
        text: composed,
        selectionStart: 0,
        selectionEnd: 0,
      });
      await heardSince();
      await draw(rows([key]));
      assert.deepEqual(await heardSince(), []);
    }
    await page.locator('input').press('a');
    await page.locator('input').blur();
    assert.deepEqual(await heardSince(), ['input', 'change']);
  });
}

test('a video plays on while everything around it changes and it is moved', async () => {
  const { page, draw } = await openHost();
  const view = (order: readonly string[]) =>
    order
      .map(
        (key, place) => `<section data-key="${key}" title="${place}">${'<p>News</p>'.repeat(place)}
          <video muted ${key === 'kept' ? 'data-keep' : `title="${place}"`}></video></section>`,
      )
      .join('');
  await draw(view(['kept', 'plain']));
  const playing = await page.locator('body').evaluateHandle(async (body) => {
    const canvas = document.createElement('canvas');
    const brush = canvas.getContext('2d');
    setInterval(() => brush?.fillRect(0, 0, 1, 1), 20);
    const videos = [...body.querySelectorAll('video')];
    const interruptions: string[] = [];
    for (const video of videos) {
      video.srcObject = canvas.captureStream();
      await video.play();
      for (const kind of ['pause', 'emptied']) {
        video.addEventListener(kind, () => interruptions.push(kind));
      }
    }
    return { videos, interruptions };
  });

  for (const order of [
    ['plain', 'kept'],
    ['new', 'kept', 'plain'],
  ]) {
    await draw(view(order));
    const seen = await playing.evaluate(async ({ videos, interruptions }) => {
      const running = videos.filter(({ isConnected, paused }) => isConnected && !paused);
      await Promise.all(
        running.map((video) => new Promise((shown) => video.requestVideoFrameCallback(shown))),
      );
      return { running: running.length, interruptions };
    });
    assert.deepEqual(seen, { running: 2, interruptions: [] });
  }
});

test('a translated page shows each text once', async () => {
  const { page, draw } = await openHost();
  const view = (count: number) => `<p>${count} open tasks <b>of ${count}</b></p>`;
  await draw(view(1));
  await translate(page.locator('p'));
  await draw(view(2));
  assert.equal(await page.locator('p').textContent(), '2 open tasks of 2');
});

test('a focused button keeps its action when it swaps looks with its neighbour', async () => {
  const { page, draw } = await openHost();
  const buttons = (train: string, run: string) =>
    `<button class="${train}" data-do="train">Train</button><button class="${run}" data-do="run">Run</button>`;
  await draw(buttons('quiet', 'primary'));
  await page.getByText('Train').focus();
  await draw(buttons('primary', 'quiet'));
  assert.equal(await page.locator(':focus').textContent(), 'Train');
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
