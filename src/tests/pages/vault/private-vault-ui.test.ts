import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { allowedNameFor } from '../../../public/vault/allowed-names.js';
import { PASSWORD } from '../../support/accounts.js';
import { type Person, startTeam } from '../../support/team.js';
import { sharedBrowser } from '../support/browser.js';
import { leaveWhile } from '../support/leaving.js';
import { goTo } from '../support/messenger-window.js';
import { eventually } from '../support/organization-pages.js';
import { openWorkspacePage } from '../support/workspace-page.js';

const browser = await sharedBrowser();

const NONE = 'No protected records are available';
const VIEW = 'View with authorized access';

async function openVaultPage(t: TestContext, address: string, { token }: Person) {
  const { page, faults, dialog, account } = await openWorkspacePage(browser, address, { token });
  t.after(async () => {
    await page.context().close();
    assert.deepEqual(faults, []);
  });
  await goTo(page, 'protected');
  return {
    page,
    dialog,
    account,
    press: (name: string) => page.getByRole('button', { name }).first().click(),
    shows: (text: string) => page.getByText(text).first().waitFor(),
    chooses: (recipient: string) =>
      dialog.getByLabel('Private record recipient').selectOption(recipient),
  };
}

test('a member creates, revises, prints, shares and withdraws a record', async (t) => {
  const { node, people } = await startTeam(t, 'Ada Byron', 'Ben Okri');
  const [ada, ben] = people;
  const { page, dialog, press, shows, chooses } = await openVaultPage(t, node.address, ben);
  await shows(NONE);
  await press('+ New private record');
  await dialog.getByText('can’t be deleted').waitFor();
  await dialog.getByLabel('Title').fill('No');
  await dialog.getByLabel('Private content').fill('Penicillin');
  await press('Encrypt for my account');
  await shows(
    'Specify a classification, title and bounded private record. A title has at least 3 characters.',
  );
  await dialog.getByLabel('Title').fill('Allergies');
  await press('Encrypt for my account');

  // Shown in the time zone and language of this device, not in the node's.
  const time = page.locator('.card time');
  const shown = await time.evaluate(({ dateTime }: HTMLTimeElement) =>
    new Intl.DateTimeFormat(undefined, { dateStyle: 'medium', timeStyle: 'short' }).format(
      new Date(dateTime),
    ),
  );
  assert.equal(await time.textContent(), shown);
  await press(VIEW);
  await dialog.getByText('Only the latest version is kept').waitFor();
  await dialog.getByLabel('Private content').fill('Penicillin </textarea> wasps');
  await press('Save encrypted revision');
  await shows('Private record updated and re-encrypted');
  await press(VIEW);
  await press('Print private record');
  await page.locator('dialog.print-preview').getByText('Penicillin </textarea> wasps').waitFor();
  await page.keyboard.press('Escape');
  await chooses('Ada Byron (owner)');
  await press('Close');
  await shows('Ada Byron (owner) can’t read it yet');
  await press(VIEW);
  await chooses('Ada Byron (owner)');
  await press('Grant individual access');
  await shows('Individual access granted; record key rotated: Ada Byron (owner)');
  await page.waitForFunction(() => !document.body.innerHTML.includes('Penicillin'));

  const adas = await openVaultPage(t, node.address, ada);
  await adas.shows('Shared with you');
  await adas.press(VIEW);
  await adas.shows('Version 3');
  assert(!(await adas.dialog.getByLabel('Private content').isEditable()));
  assert.deepEqual(await adas.dialog.getByRole('button').allTextContents(), [
    'Close',
    'Print private record',
  ]);
  await adas.page.keyboard.press('Escape');

  await press(VIEW);
  const content = dialog.getByLabel('Private content');
  await content.fill('Nothing known');
  await press('Revoke Ada Byron');
  await shows('Access revoked; record key rotated: Ada Byron');
  await adas.press(VIEW);
  await adas.shows('Private record access denied');

  // A grant is for what is saved, which is not what the owner sees here.
  await shows('Version 4');
  assert.equal(await content.inputValue(), 'Nothing known');
  await chooses('Ada Byron (owner)');
  await press('Grant individual access');
  await shows('Save your changes first');
  await press('Save encrypted revision');
  await shows('re-encrypted. Ada Byron (owner) can’t read it yet');
  await press(VIEW);
  await chooses('Ada Byron (owner)');
  await press('Grant individual access');
  await shows('Individual access granted');
  await adas.page.keyboard.press('Escape');
  await adas.press(VIEW);
  await adas.shows('Version 6');
  assert.equal(await adas.dialog.getByLabel('Private content').inputValue(), 'Nothing known');
});

test('what the owner has added on another device is not written over', async (t) => {
  const { node, orgId, people } = await startTeam(t, 'Ada Byron', 'Ben Okri');
  const [{ token }] = people;
  const records = `/api/private/orgs/${orgId}/records`;
  const note = { classification: 'medical', title: 'Allergies', content: 'Wasps' };
  const path = `${records}/${String((await node.call('POST', records, token, note)).id)}`;
  const { dialog, press, shows, chooses } = await openVaultPage(t, node.address, people[0]);
  const save = () => press('Save encrypted revision');
  const stored = async () => {
    const { title, content } = await node.call('GET', path, token);
    return [title, content];
  };
  await press(VIEW);
  await dialog.getByLabel('Private content').fill('Wasps, bees');
  const added = { title: 'Allergies', content: 'Wasps. NEVER with penicillin' };
  await node.call('PUT', path, token, added);
  await save();
  await shows('NEVER with penicillin');
  assert.deepEqual(await stored(), ['Allergies', added.content]);
  await press('Go on writing');
  await dialog.getByLabel('Private content').fill('Wasps, bees. NEVER with penicillin');
  await save();
  await press('Use your text');
  await shows('Private record updated and re-encrypted');
  assert.deepEqual(await stored(), ['Allergies', 'Wasps, bees. NEVER with penicillin']);

  await press(VIEW);
  await dialog.getByLabel('Title').fill('Ada’s allergies');
  await node.call('PUT', path, token, { title: 'Allergies', content: 'None' });
  await save();
  await eventually(stored, ['Ada’s allergies', 'None']);

  // Others don't get to read either what the owner doesn't see here.
  await press(VIEW);
  await chooses('Ben Okri (editor)');
  await node.call('PUT', path, token, { title: 'Allergies', content: 'For me alone' });
  await press('Grant individual access');
  await shows('This record was changed on another device');
  assert.deepEqual((await node.call('GET', path, token)).sharedWithUserIds, []);
});

test('a record goes to nobody whom its owner hasn’t chosen', async (t) => {
  const { node, orgId, people } = await startTeam(t, 'Ada Byron', 'Cem Kaya', 'Dee Moss');
  const [{ token }, cem] = people;
  const records = `/api/private/orgs/${orgId}/records`;
  const note = { classification: 'medical', title: 'Allergies', content: 'Wasps' };
  const path = `${records}/${String((await node.call('POST', records, token, note)).id)}`;
  const { page, press, shows, chooses } = await openVaultPage(t, node.address, people[0]);
  const readers = async () => (await node.call('GET', path, token)).sharedWithUserIds;
  await press(VIEW);
  await press('Grant individual access');
  await shows('Choose the member who may read this record');
  assert.deepEqual(await readers(), []);
  await chooses('Cem Kaya (editor)');
  await press('Grant individual access');
  await shows('Individual access granted');
  assert.deepEqual(await readers(), [cem.id]);

  // The node has shared it, and its answer gets lost.
  await page.route('**/grant', async (route) => {
    await route.fetch();
    await route.abort('connectionreset');
  });
  await press(VIEW);
  await chooses('Dee Moss (editor)');
  await press('Grant individual access');
  await shows('node cannot be reached');
  await press('Close');
  await shows('Open it again to see whether Dee Moss (editor) can read it');
  assert.equal(((await readers()) as []).length, 2);
});

test('whoever comes back to the page sees what was shared meanwhile', async (t) => {
  const { node, orgId, people } = await startTeam(t, 'Ada Byron', 'Ben Okri');
  const [ada, ben] = people;
  const { page, shows } = await openVaultPage(t, node.address, ben);
  await shows(NONE);
  const records = `/api/private/orgs/${orgId}/records`;
  const will = { classification: 'legal', title: 'My will', content: 'All to Ben' };
  const { id } = await node.call('POST', records, ada.token, will);
  await node.call('POST', `${records}/${String(id)}/grant`, ada.token, { userId: ben.id });
  const comeBack = () => page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
  await comeBack();
  await shows('Shared with you');

  await page.route('**/records', (route) => route.abort());
  await Promise.all([page.waitForEvent('requestfailed'), comeBack()]);
  assert.equal(await page.locator('.card').count(), 1);
  await page.unrouteAll();
});

test('a damaged record is missing from the page, which says so, and shows the others', async (t) => {
  const { node, orgId, people } = await startTeam(t, 'Ada Byron');
  const records = `/api/private/orgs/${orgId}/records`;
  const note = { classification: 'medical', title: 'Allergies', content: 'Wasps' };
  const create = async () => String((await node.call('POST', records, people[0].token, note)).id);
  const [id] = [await create(), await create()];
  const file = join(node.root, 'wovent-private-vault-v1', orgId, `${id}.json`);
  await writeFile(file, (await readFile(file, 'utf8')).replace('medical', 'medicinal'));
  const { page, press, shows } = await openVaultPage(t, node.address, people[0]);
  await shows('One protected record of this organization can’t be read');
  assert.equal(await page.locator('.card').count(), 1);
  await press(VIEW);
  await shows('Version 1');
});

test('a record whose answer got lost is not made a second time', async (t) => {
  const { node, orgId, people } = await startTeam(t, 'Ada Byron');
  const { page, dialog, press, shows } = await openVaultPage(t, node.address, people[0]);
  const records = `/api/private/orgs/${orgId}/records`;
  const [title, content] = [dialog.getByLabel('Title'), dialog.getByLabel('Private content')];
  const choice = dialog.getByLabel('Data classification');
  const takesClicks = (list: Element): boolean => getComputedStyle(list).pointerEvents !== 'none';
  let isLost = false;
  let writable: readonly boolean[] = [];
  await page.route(`**${records}`, async (route) => {
    if (isLost || route.request().method() !== 'POST') return route.fallback();
    isLost = true;
    writable = [
      await title.isEditable(),
      await content.isEditable(),
      await choice.evaluate(takesClicks),
    ];
    // Escape asks, and the browser of this test answers that the text has to stay.
    await page.keyboard.press('Escape');
    await route.fetch();
    await route.abort('connectionreset');
  });
  await press('+ New private record');
  await title.fill('Allergies');
  await content.fill(' Wasps\nPenicillin ');
  await title.press('Enter');
  await shows('node cannot be reached');
  assert.deepEqual(
    writable,
    [false, false, false],
    'the dialog would close over what is added meanwhile',
  );
  assert.ok(await title.evaluate((field) => field === document.activeElement));
  await press('Encrypt for my account');
  await shows('Protected record created');
  const made = async () =>
    ((await node.call('GET', records, people[0].token)).records as []).length;
  assert.equal(await made(), 1);

  await press('+ New private record');
  await title.fill('Allergies');
  await content.fill('Wasps\nPenicillin');
  await press('Encrypt for my account');
  await eventually(made, 2);
});

test('whoever writes a record when their session ends reads how to keep the text', async (t) => {
  const { node, people } = await startTeam(t, 'Ada Byron');
  const [ada] = people;
  const { dialog, press, shows } = await openVaultPage(t, node.address, ada);
  await press('+ New private record');
  await dialog.getByLabel('Title').fill('My will');
  await dialog.getByLabel('Private content').fill('The house goes to Ben');
  await node.call('POST', '/api/auth/logout', ada.token, {});
  await press('Encrypt for my account');
  await shows('Copy what you have typed, then reload this page');
  assert.equal(await dialog.getByLabel('Private content').inputValue(), 'The house goes to Ben');
});

test('a file of the greatest size comes back byte for byte', async (t) => {
  const { node, people } = await startTeam(t, 'Ada Byron');
  const { page, dialog, press, shows } = await openVaultPage(t, node.address, people[0]);
  const photo = Buffer.concat([Buffer.from('ffd8ff', 'hex'), randomBytes(2 * 1024 * 1024 - 3)]);
  await press('+ Protected PDF');
  await dialog.getByLabel('Title').fill('Passport');
  const choose = (name: string, buffer: Buffer) =>
    dialog.locator('[type="file"]').setInputFiles({ name, buffer, mimeType: 'image/jpeg' });
  const encrypt = () => press('Encrypt protected file');
  await choose('scan.jpeg', Buffer.concat([photo, Buffer.alloc(1)]));
  await encrypt();
  await shows('no larger than 2 MB');
  await choose('scän.jpeg', photo);
  await encrypt();
  await shows('Unsupported or unsafe file name');
  await choose('scan.jpeg', photo);
  assert.deepEqual(await leaveWhile(page, '**/records', encrypt), ['beforeunload']);
  await shows('Protected file encrypted with individual access control');
  await press(VIEW);
  await shows('scan.jpeg · 2048 KB');
  assert.equal(await dialog.getByRole('button', { name: 'Save encrypted revision' }).count(), 0);
  const [download] = await Promise.all([
    page.waitForEvent('download'),
    press('Download individually'),
  ]);
  assert.equal(download.suggestedFilename(), 'scan.jpeg');
  assert(photo.equals(await readFile(await download.path())));
});

test('a file whose name is refused is saved under one that is allowed', async (t) => {
  for (const [name, allowed] of [
    ['Müller Arbeitsvertrag.pdf', 'Muller Arbeitsvertrag.pdf'],
    ['Mu\u0308ller.PDF', 'Muller.PDF'],
    ['Straße Ødegård – Łódź.docx', 'Stra_e _degard _ _odz.docx'],
    ['Mum’s passport.pdf', 'Mum_s passport.pdf'],
    ['护照.pdf', 'Protected file.pdf'],
    ['Паспорт (2) 2026-05.jpg', 'Protected file.jpg'],
    ['สัญญา.png', 'Protected file.png'],
    ['👪 Family & friends.xlsx', 'Family _ friends.xlsx'],
    [`${'é'.repeat(200)}.pdf`, `${'e'.repeat(130)}.pdf`],
    ['Müller.heic', null],
    ['护照', null],
  ] as const) {
    assert.equal(allowedNameFor(name), allowed, name);
  }

  const { node, people } = await startTeam(t, 'Ada Byron');
  const { dialog, press, shows } = await openVaultPage(t, node.address, people[0]);
  await press('+ Protected PDF');
  await dialog.getByLabel('Title').fill('护照 2026');
  const buffer = Buffer.from('%PDF-1.7'.padEnd(64));
  const file = dialog.locator('[type="file"]');
  const empty = Buffer.alloc(0);
  await file.setInputFiles({ name: '护照.pdf', mimeType: 'application/pdf', buffer: empty });
  await press('Encrypt protected file');
  await shows('Select a supported file no larger than 2 MB');
  assert.equal(await dialog.getByRole('button', { name: 'Save it as' }).count(), 0);
  await file.setInputFiles({ name: '护照.pdf', mimeType: 'application/pdf', buffer });
  await press('Encrypt protected file');
  await shows('Unsupported or unsafe file name');
  await press('Save it as “Protected file.pdf”');
  await shows('Protected file encrypted with individual access control');
  await press(VIEW);
  await shows('Protected file.pdf · 1 KB');
  assert.equal(await dialog.getByLabel('Title').inputValue(), '护照 2026');
});

test('the next person to sign in sees none of the last one’s cards', async (t) => {
  const { node, orgId, people } = await startTeam(t, 'Ada Byron', 'Ben Okri');
  const note = { classification: 'medical', title: 'Allergies', content: 'Penicillin' };
  await node.call('POST', `/api/private/orgs/${orgId}/records`, people[0].token, note);
  const { page, account, press, shows } = await openVaultPage(t, node.address, people[0]);
  await shows('Owned by you');
  await account.click();
  await press('Switch account');
  await page.getByRole('textbox', { name: 'Email' }).fill('1@example.org');
  await page.locator('input[type="password"]:visible').fill(PASSWORD);
  await page.keyboard.press('Enter');

  await page.route('**/records', () => undefined);
  await goTo(page, 'protected');
  await shows('Loading individually authorized records');
  assert.equal(await page.locator('.card').count(), 0);
});
