import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import { FORM_TEMPLATES } from '../../../public/documents/forms/form-catalog.js';
import { PASSWORD } from '../../support/accounts.js';
import { sharedBrowser } from '../support/browser.js';
import { eventually, openOrganization } from '../support/organization-pages.js';

const browser = await sharedBrowser();

const TOO_LONG = 'Too long to share; shorten the text';
const VIEWERS_EDIT = 'This change remains on this device, since viewers can’t share changes';
const sheet = ['sheet', 'budget', { title: 'Budget' }] as const;

test('what is too long to share is refused where it was typed, and stays there', async (t) => {
  const { owner, write, openWindow, records } = await openOrganization(t, browser);
  await write(sheet);
  const window = await openWindow(owner, 'spreadsheets');
  const { page, dialog, open, press, notice, switchTo, choose } = window;
  const values = async () => (await records('cell')).map(({ values }) => values.value);
  const cell = page.locator('.sheet-grid input[aria-label="B2"]');
  const long = 'x'.repeat(40_000);
  await cell.fill(long);
  await cell.press('Enter');
  await notice(TOO_LONG);
  // The text is still there when the member comes back from other pages and organizations, even if the
  // node has been updated meanwhile.
  await page.route('**/version.json', (route) => route.fulfill({ json: 'the next version' }));
  await switchTo('Choir');
  await open('tasks');
  await switchTo('Rowing club');
  await open('spreadsheets');
  const shown = async () => [await cell.inputValue(), await cell.getAttribute('title')];
  await eventually(shown, [long, TOO_LONG]);
  assert.equal(await cell.getAttribute('aria-invalid'), 'true');
  assert.deepEqual(await values(), []);
  await choose('Import CSV', 'plan.csv', ',\n,imported');
  await eventually(() => cell.inputValue(), 'imported');
  await cell.fill(long);
  await cell.press('Enter');
  await notice(TOO_LONG);
  await cell.fill('short');
  await cell.press('Enter');
  await eventually(values, ['short']);
  assert.equal(await cell.getAttribute('aria-invalid'), null);

  await press('Rename');
  await dialog.getByLabel('Rename spreadsheet:').fill(long);
  await press('Save');
  await dialog.getByRole('alert').getByText(TOO_LONG).waitFor();
  await press('Cancel');
});

test('a text that is longer than the editor’s own limit can still be changed', async (t) => {
  const { owner, write, openWindow, records } = await openOrganization(t, browser);
  const article = 'Article. '.repeat(1000);
  await write(['note', randomUUID(), { title: 'Bylaws', body: article }]);
  const { page, dialog, press } = await openWindow(owner, 'notes');
  const details = dialog.getByLabel('Details');
  const lengthen = async (): Promise<void> => {
    await details.press('ControlOrMeta+End');
    await page.keyboard.type('In force.');
  };
  await page.locator('[data-edit="note"]').click();
  await lengthen();
  await press('Save changes');
  const bodies = async () => (await records('note')).map(({ values }) => values.body);
  await eventually(bodies, [`${article}In force.`]);

  await page.locator('[data-add="note"]').click();
  await details.fill('x'.repeat(7000));
  await lengthen();
  assert.equal((await details.inputValue()).length, 7000);
});

test('a viewer is told that an edit is not shared, until they are an editor', async (t) => {
  const organization = await openOrganization(t, browser);
  const { id, node, owner, viewer, write, openWindow, operations } = organization;
  await write(sheet);
  const before = (await operations()).length;
  const { page, dialog, open, press, notice } = await openWindow(viewer, 'spreadsheets');
  const pill = page.locator('#connectivityPill');
  await pill.getByText('Relay connected').waitFor();
  const cell = page.locator('.sheet-grid input[aria-label="A1"]');
  await cell.fill('12');
  await cell.press('Enter');
  await notice(VIEWERS_EDIT);
  await pill.getByText('not shared').waitFor();

  const [template] = FORM_TEMPLATES;
  assert(template);
  await open('forms');
  await page.getByText(template.title, { exact: true }).click();
  for (const field of await dialog.locator('[required]').all()) {
    const type = await field.getAttribute('type');
    if (type === 'checkbox') await field.check();
    else await field.fill(type === 'date' ? '2026-03-02' : '1');
  }
  await press('Save form');
  await notice(VIEWERS_EDIT);
  assert.equal((await operations()).length, before);

  const { user } = (await node.call('GET', '/api/auth/me', viewer)) as { user: { id: string } };
  await node.call('PATCH', `/api/orgs/${id}/members/${user.id}`, owner, { role: 'editor' });
  await page.evaluate(() => {
    const steady = performance.now.bind(performance);
    // The memberships are checked once a minute.
    performance.now = () => steady() + 60_000;
    dispatchEvent(new Event('online'));
  });
  await pill.getByText('Relay connected').waitFor();
  assert((await operations()).length > before);
});

test('a session that ends under an open page takes no edit along', async (t) => {
  const { editor, write, openWindow, records, node } = await openOrganization(t, browser);
  await write(sheet);
  const { page, dialog, open, press, notice } = await openWindow(editor, 'tasks');
  const { user } = (await node.call('GET', '/api/auth/me', editor)) as { user: { email: string } };
  const panel = page.getByRole('heading', { name: 'Welcome to Wovent' });
  const signInAgain = async (): Promise<void> => {
    await page.locator('#accountMessage').getByText('Your session has ended').waitFor();
    assert.equal(await page.locator('#signInEmail').inputValue(), user.email);
    await page.locator('#signInPassword').fill(PASSWORD);
    await press('Continue securely');
    await panel.waitFor({ state: 'hidden' });
  };
  const endSession = async (): Promise<void> => {
    const token = await page.evaluate(() => sessionStorage.getItem('wovent-session-v1'));
    await node.call('POST', '/api/auth/logout', token ?? '', {});
    const refused = page.waitForResponse('**/api/auth/me');
    await page.evaluate(() => dispatchEvent(new Event('online')));
    await refused;
  };

  await page.locator('[data-add="task"]').click();
  await dialog.getByLabel('Title').fill('Paint the boat');
  await endSession();
  assert(await panel.isHidden(), 'what is being written comes first');
  await press('Save changes');
  await notice('Saved on this device');
  await signInAgain();
  await eventually(async () => (await records('task')).length, 1);

  await open('aibridge');
  const request = page.locator('#view textarea').first();
  await request.fill('Plan the regatta');
  await endSession();
  await page.evaluate(async () => (await fetch('/api/health')).text());
  assert.equal(await request.inputValue(), 'Plan the regatta');
  assert(await panel.isHidden(), 'and so does an unsent text');
  await page.locator('#standingNotices').getByText('Your session has ended').waitFor();
  await request.blur();
  await open('spreadsheets');
  await page.evaluate(() => dispatchEvent(new Event('online')));
  await signInAgain();

  await open('spreadsheets');
  await page.locator('.sheet-grid input[aria-label="A1"]').click();
  await page.keyboard.type('12');
  await endSession();
  await signInAgain();
  await eventually(async () => (await records('cell')).map(({ values }) => values.value), ['12']);

  await open('messenger');
  await press('Start a meeting');
  await page.getByText('Live · ').first().waitFor();
  await endSession();
  await page.evaluate(async () => (await fetch('/api/health')).text());
  assert(await panel.isHidden(), 'nobody is taken out of a meeting');
  await press('Leave meeting');
  await page.evaluate(() => dispatchEvent(new Event('online')));
  await signInAgain();
});
