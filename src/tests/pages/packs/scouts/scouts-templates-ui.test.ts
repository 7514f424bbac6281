import assert from 'node:assert/strict';
import { readFile } from 'node:fs/promises';
import { extname } from 'node:path';
import { test } from 'node:test';
import { sharedBrowser } from '../../support/browser.js';

const TYPES: Readonly<Record<string, string>> = {
  '.js': 'text/javascript',
  '.json': 'application/json',
  '.css': 'text/css',
};
const ORGANIZATIONS = {
  maker: { id: '', name: '' },
  soapClient: { id: '', name: '' },
  scoutGroup: { id: '5f0c2a4e-8a55-4a7e-9d53-0b6a3c1f7e21', name: '1st <Kestrelford> Scouts' },
};
const PAGE = `<!doctype html><link rel="stylesheet" href="/app.css"><main></main>
<script type="module">
  import { show } from '/ui/render.js';
  import { SCOUTS_FORM_LIBRARY } from '/packs/scouts/scouts-form-library.js';
  import { filterScoutsCards, renderScoutsTemplates } from '/packs/scouts/scouts-templates-ui.js';
  show(document.querySelector('main'), renderScoutsTemplates(SCOUTS_FORM_LIBRARY));
  document.addEventListener('input', () => filterScoutsCards(document));
  globalThis.filterEmpty = () => filterScoutsCards(document.createElement('div'));
</script>`;

const browser = await sharedBrowser();

test('the scout forms page shows every resource and filters its cards', async () => {
  const page = await browser.newPage();
  await page.route('**/*', async (route) => {
    const { pathname } = new URL(route.request().url());
    if (pathname === '/') return route.fulfill({ contentType: 'text/html', body: PAGE });
    if (pathname === '/organizations.json') return route.fulfill({ json: ORGANIZATIONS });
    const body = await readFile(new URL(`../../../../public${pathname}`, import.meta.url)).catch(
      () => '',
    );
    return route.fulfill({ contentType: TYPES[extname(pathname)] ?? 'text/plain', body });
  });
  await page.goto('http://wovent.test/');

  const cards = page.locator('#scoutsTemplateResults > *');
  const count = page.getByRole('status');
  const query = page.getByLabel('Find a form or template');
  await cards.first().waitFor();
  assert.equal(await cards.count(), 105);
  assert.equal(await count.textContent(), 'Showing 105 of 105');
  assert.ok(
    await page
      .getByText('1st <Kestrelford> Scouts · 105 indexed resources · 81 editable Wovent')
      .isVisible(),
  );
  for (const [name, expected] of [
    ['Create editable draft', 81],
    ['Copy blank draft', 81],
    ['Print blank', 81],
  ] as const) {
    assert.equal(await page.getByRole('button', { name }).count(), expected);
  }
  const links = page.getByRole('link', { name: 'Open official source' });
  assert.equal(await links.count(), 105);

  await page.getByLabel('Category').selectOption('Youth programs');
  assert.equal(await count.textContent(), 'Showing 20 of 105 resources');
  await query.fill('  CEDAR ');
  assert.equal(await count.textContent(), 'Showing 2 of 105 resources');
  assert.equal(await cards.filter({ visible: true }).count(), 2);
  await page.getByLabel('Category').selectOption('');
  await query.fill('no such form');
  assert.equal(await count.textContent(), 'Showing 0 of 105 resources');
  await query.fill('');
  assert.equal(await cards.filter({ visible: true }).count(), 105);
  assert.equal(await page.evaluate('filterEmpty()'), 0);
});
