import assert from 'node:assert/strict';
import { readFile } from 'node:fs/promises';
import { type TestContext, test } from 'node:test';
import type { ViewportSize } from 'playwright-core';
import { rotateOfflineOrganizationKey } from '../../../node-runtime/telk-runtime/org-key-rotation.js';
import { PASSWORD } from '../../support/accounts.js';
import { startTestNode } from '../../support/node.js';
import { sharedBrowser } from '../support/browser.js';
import { buttonsShowing } from '../support/buttons.js';
import { messengerIn } from '../support/messenger-window.js';
import { eventually } from '../support/organization-pages.js';
import { listenTo } from '../support/voice.js';
import { cardOf, LESSON, QUESTION } from '../support/workforce-page.js';
import { addTask, openWorkspacePage } from '../support/workspace-page.js';

const browser = await sharedBrowser(
  '--use-fake-device-for-media-stream',
  '--use-fake-ui-for-media-stream',
  '--allow-loopback-in-peer-connection',
);

const TASK = 'Prepare the budget for the regatta';
const MINUTES = '%PDF-1.4\nWhat we decided\n%%EOF';

/** Somebody who opens the address for the first time and creates an account. */
async function arrive(t: TestContext, address: string, name: string, screen: ViewportSize) {
  let ears: Awaited<ReturnType<typeof listenTo>> | undefined;
  const { page, dialog, faults } = await openWorkspacePage(browser, address, {
    async prepare(opening) {
      await opening.setViewportSize(screen);
      ears = await listenTo(opening);
    },
  });
  assert(ears);
  t.after(() => page.context().close());
  page.on('dialog', (question) => void question.accept());
  const button = (label: string) => buttonsShowing(page, label);
  const press = (label: string) => button(label).first().click();

  await page.getByRole('combobox', { name: 'Access' }).selectOption('Create account');
  await page.getByRole('textbox', { name: 'Full name' }).fill(name);
  await page
    .getByRole('textbox', { name: 'Email address' })
    .fill(`${name.replace(' ', '.')}@example.org`);
  await page.getByRole('textbox', { name: 'Password' }).fill(PASSWORD);
  await press('Continue securely');

  return {
    page,
    dialog,
    faults,
    ears,
    press,
    chat: messengerIn(page),
    cell: (reference: string) => page.getByLabel(reference, { exact: true }),
    shows: (text: string) => page.getByText(text).filter({ visible: true }).first().waitFor(),
    async open(section: string): Promise<void> {
      await press('More');
      await page.getByRole('navigation', { name: 'Sections' }).locator(button(section)).click();
    },
    async download(): Promise<string> {
      const [file] = await Promise.all([page.waitForEvent('download'), press('Download')]);
      return readFile(await file.path(), 'utf8');
    },
    async tellVESK(request: string, reply: string, consent?: string): Promise<void> {
      await press('Open VESK voice assistant');
      await dialog.getByLabel('Speak or type to VESK').fill(request);
      await dialog.getByRole('button', { name: 'Ask VESK' }).click();
      if (consent) await press(consent);
      await dialog.getByText(reply).waitFor();
      await press('Close VESK');
    },
  };
}

test('two newcomers work together and with an AI employee, and all of it outlasts the removal of one', async (t) => {
  const node = await startTestNode(t);
  const anna = await arrive(t, node.address, 'Anna Berg', { width: 1440, height: 900 });
  const ben = await arrive(t, node.address, 'Ben Okri', { width: 390, height: 844 });
  const { page, dialog, press } = anna;

  // An organization and its second member.
  await press('Start a new organization');
  assert(!(await dialog.getByText('does not create a new organization').isVisible()));
  await dialog.getByLabel('Organization name').fill('Rowing club');
  await dialog.getByRole('button', { name: 'Create organization' }).click();
  await press('Invite people');
  await anna.shows('Copy invitation code');
  const code = await dialog.getByLabel('Invitation code', { exact: true }).inputValue();
  await page.keyboard.press('Escape');
  await ben.dialog.getByRole('textbox').fill(code);
  await ben.dialog.getByRole('button', { name: 'Join organization' }).click();

  // A task, a sheet and a document.
  await ben.press('Tasks');
  await addTask(ben.page, TASK);
  await anna.shows(TASK);
  await press('Sheets');
  await press('+ New spreadsheet');
  await press('Create');
  await anna.cell('A1').click();
  await page.keyboard.type('120\n80\n=SUM(A1:A2)\n');
  await ben.press('Sheets');
  await eventually(() => ben.cell('A3').inputValue(), '200');
  await anna.open('Documents');
  const [chooser] = await Promise.all([
    page.waitForEvent('filechooser'),
    press('+ Upload document'),
  ]);
  await chooser.setFiles({
    name: 'Minutes.pdf',
    mimeType: 'application/pdf',
    buffer: Buffer.from(MINUTES),
  });
  await anna.shows('SHA-256:');
  await ben.open('Documents');
  assert.equal(await ben.download(), MINUTES);

  // A chat and a meeting.
  for (const person of [ben, anna]) {
    await person.open('Messenger & Meetings');
    await person.shows('Connected to encrypted inbox');
  }
  await page.getByRole('checkbox', { name: 'Ben Okri' }).check();
  await press('Start chat');
  await anna.chat.send('Welcome aboard');
  await press('Start a meeting');
  await press('Invite chat to current meeting');
  await ben.page.locator('[data-messenger-thread]').click();
  await ben.shows('Welcome aboard');
  await ben.press('Join invited meeting');
  const annasPicture = ben.page.locator('.meeting-tile', { hasText: 'Anna Berg' }).locator('video');
  await ben.page.waitForFunction(
    (video) => (video as HTMLVideoElement).videoWidth > 0,
    await annasPicture.elementHandle(),
  );
  for (const person of [ben, anna]) await person.press('Leave meeting');

  // An AI employee is hired, taught and asked, and its answer reviewed.
  const tell = (label: string) => cardOf(page, 'Tully').getByText(label, { exact: true }).click();
  const answer = page.locator('.receipt', { hasText: LESSON });
  await anna.open('AI Workforce');
  await page.getByRole('searchbox').fill('Tully');
  await page.locator('.profile', { hasText: 'Tully' }).getByText('Select').click();
  await press('Save employee');
  await tell('Train');
  await dialog.getByLabel('Title').fill('Boat care');
  await dialog.getByLabel('Teach this employee').fill(LESSON);
  await press('Submit training');
  await press('Review');
  await press('Approve teaching record');
  await tell('Node permissions');
  await dialog.locator('li', { hasText: 'Tully' }).getByRole('button').click();
  await anna.shows('Enrolled for ai.reason');
  await page.keyboard.press('Escape');
  await tell('Run AI role');
  await dialog.getByLabel('Job assignment / question').fill(QUESTION);
  await press('Run reviewed AI task');
  await answer.getByText('result verified').waitFor();
  await press('Review receipt');
  await press('Approve & teach organization VESK');

  // A report is made and heard.
  await anna.tellVESK('Give me the briefing', 'VESK reports are now available');
  await press('Open report');
  await dialog.getByText('Tully has a reviewed work receipt').waitFor();
  await press('Listen with VESK');
  await page.waitForFunction(() => Reflect.get(window, 'played').at(-1)?.currentTime > 0);
  assert((await anna.ears.skipToEnd()) > 10);
  await page.keyboard.press('Escape');

  // The second member is removed. Monitoring begins just before, since the manager's first round
  // comes soon after a start and the later ones only every minute.
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await press('Account, Anna Berg; switch organization');
  await press('Members & roles');
  await dialog.getByText('Remove a member for good').click();
  await press('Copy command that removes Ben Okri');
  const command = await page.evaluate(() => navigator.clipboard.readText());
  const [, organizationId = '', removeUserId = ''] =
    /--org=(\S+) --member=(\S+)/.exec(command) ?? [];
  await page.keyboard.press('Escape');
  const ENABLED = 'VESK continuous monitoring is enabled';
  await anna.tellVESK('Start monitoring', ENABLED, 'Start monitoring');
  await node.restart(() =>
    rotateOfflineOrganizationKey({
      root: node.root,
      organizationId,
      removeUserId,
      offlineExclusive: true,
      ownerConfirmed: true,
    }),
  );
  await ben.shows('You no longer belong to Rowing club');

  // Everything else is still there and still works.
  await page.reload();
  await anna.shows(TASK);
  await press('Sheets');
  assert.equal(await anna.cell('A3').inputValue(), '200');
  await anna.open('Documents');
  assert.equal(await anna.download(), MINUTES);
  await anna.open('Messenger & Meetings');
  await page.locator('[data-messenger-thread]').click();
  await anna.shows('Welcome aboard');
  await anna.open('AI Workforce');
  await answer.getByText('approved', { exact: true }).waitFor();
  await cardOf(page, 'Tully').getByText('reasoning granted').waitFor();
  // The manager has observed the task, and an employee has signed its review under the new key.
  // Without a language model it found nothing that somebody would have to look at.
  await page
    .locator('#aiReceipts summary', { hasText: 'found nothing' })
    .click({ timeout: 180_000 });
  await page.locator('.receipt', { hasText: TASK }).first().waitFor();
  assert.deepEqual([...anna.faults, ...ben.faults], []);
});
