import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { Route } from 'playwright-core';
import { FINDINGS, MEETING, SOUND_CELLS } from '../../support/checked-work.js';
import { startCheckedWork } from '../../support/checked-work-node.js';
import { sharedBrowser } from '../support/browser.js';
import { buttonsShowing } from '../support/buttons.js';
import { noticed } from '../support/notices.js';
import { eventually } from '../support/organization-pages.js';
import { openWorkspacePage } from '../support/workspace-page.js';

const browser = await sharedBrowser();

async function openWindow(t: TestContext, address: string, token: string) {
  const { page, dialog, faults } = await openWorkspacePage(browser, address, { token });
  t.after(async () => {
    await page.context().close();
    assert.deepEqual(faults, []);
  });
  await page.locator('#workspaceSelect option').first().waitFor({ state: 'attached' });
  await page.locator('[data-page="workforce"]').first().dispatchEvent('click');
  await page.getByText('VESK · learn from verified work').click();
  const press = (name: string) => buttonsShowing(page, name).first().click();
  return {
    page,
    dialog,
    press,
    says: (text: string) => dialog.getByText(text).first().waitFor(),
    notice: (text: string) => noticed(page, text),
    async accept(button: string, isEveryBoxTicked = true): Promise<void> {
      await dialog.getByLabel('decision').selectOption('accepted');
      await dialog.getByLabel('reviewer findings').fill(FINDINGS);
      const boxes = await dialog.getByRole('checkbox').all();
      for (const box of boxes.slice(isEveryBoxTicked ? 0 : 1)) await box.check();
      await press(button);
    },
  };
}

test('an admin assesses a real draft, but only with every criterion checked', async (t) => {
  const node = await startCheckedWork(t);
  await node.draftDocument(
    await node.hire('document-controller', 'document.draft', 'document.verify'),
  );
  const { page, dialog, press, says, notice, accept } = await openWindow(
    t,
    node.address,
    node.admin,
  );
  await press('Independent technical assessment');
  await accept('Record independent technical review', false);
  await says('All role-specific criteria must be independently checked before acceptance');
  // What was refused is not saved, so the findings aren't given up without a question.
  const asked = page.waitForEvent('dialog').then((question) => question.dismiss());
  await page.keyboard.press('Escape');
  await asked;
  const findings = dialog.getByLabel('reviewer findings');
  assert.equal(await findings.inputValue(), FINDINGS);
  page.once('dialog', (question) => void question.accept());
  await page.reload();
  await eventually(() => findings.inputValue(), FINDINGS);
  const ticked = dialog.getByRole('checkbox', { checked: true });
  assert.equal(await ticked.count(), 0, 'whoever comes back looks at the work again');
  await dialog.getByLabel('Assessment scenario').selectOption({ index: 1 });
  assert.equal(await ticked.count(), 0);

  // A new form begins with this decision, which can't be taken back.
  await dialog.getByLabel('decision').selectOption('rejected');
  for (const box of await dialog.getByRole('checkbox').all()) await box.check();
  const doubted = page.waitForEvent('dialog').then(async (question) => {
    await question.dismiss();
    return question.message();
  });
  await press('Record independent technical review');
  assert.match(await doubted, /every criterion/);
  await accept('Record independent technical review');
  await notice(
    'Signed real Corra technical evidence reviewed; professional qualification remains pending',
  );
});

test('the owner has a second analyst check an audit, and somebody else assesses it', async (t) => {
  const node = await startCheckedWork(t);
  const analyst = await node.hire('data-analyst', 'sheet.audit', 'sheet.verify');
  const audit = async (title: string, cells: Readonly<Record<string, string>>) => {
    const sheetId = await node.write('sheet', { title });
    for (const [address, value] of Object.entries(cells))
      await node.write('cell', { sheetId, address, value });
    await node.review(analyst, 'sheet', sheetId);
  };
  await audit('Boat costs', SOUND_CELLS);
  const owner = await openWindow(t, node.address, node.owner);
  await owner.press('Inspect real sheet audit');
  await owner.dialog.getByRole('heading', { name: 'Mara · Boat care' }).waitFor();
  await owner.dialog.getByRole('row', { name: 'A3 7' }).waitFor();
  await owner.says('No second analyst has a current sheet.verify grant.');
  await owner.press('Close audit');
  const issue = { address: 'B1', reason: 'TELK_SHEET_AUDIT: missing reference C9' };
  const withIssue = async (route: Route): Promise<void> => {
    const response = await route.fetch();
    const audit = (await response.json()) as object;
    await route.fulfill({ response, json: { ...audit, unsupportedOrInvalid: [issue] } });
  };
  await owner.page.route('**/telk/sheets/audits/*', withIssue, { times: 1 });
  await owner.press('Inspect real sheet audit');
  await owner.says('a cell that is blank or was not in the sample');
  await owner.press('Close audit');

  const peer = await node.hire('financial-analyst', 'sheet.verify');
  await owner.page.locator(`.employee[data-key="${peer}"]`).waitFor();
  await owner.press('Inspect real sheet audit');
  await owner.press('Verify with separate signed specialist');
  await owner.says('1 formulas matched; 0 issues still require qualified human review.');
  await owner.press('Close audit');
  await owner.press('Inspect real sheet audit');
  await owner.press('Independent human analyst assessment');
  await owner.says('Independent analyst assessment unavailable: ');

  const admin = await openWindow(t, node.address, node.admin);
  await admin.page.route('**/telk/sheets/audits/*/peer', (route) => route.abort(), { times: 1 });
  await admin.press('Inspect real sheet audit');
  await admin.says('Whether a second analyst has checked this audit can’t be told now');
  assert.equal(await admin.dialog.getByText('No second analyst has checked').count(), 0);
  await admin.press('Close audit');
  await admin.press('Inspect real sheet audit');
  await admin.press('Independent human analyst assessment');
  await admin.dialog.getByRole('heading', { name: 'Mara · Boat care' }).waitFor();
  await admin.accept('Record authenticated human assessment');
  await admin.notice(
    'Real analyst technical work assessed and encrypted. Independent professional qualification remains pending.',
  );

  const emptied = { A4: '', A5: '=A4+1' };
  await audit('Half a sheet', { A1: '5', A2: '=A1+B9', A3: '=25*1.15', ...emptied });
  await admin.page.getByRole('button', { name: 'Inspect real sheet audit' }).nth(1).waitFor();
  await admin.press('Inspect real sheet audit');
  await admin.dialog.getByRole('row', { name: 'A3 28.75', exact: true }).waitFor();
  await admin.says('is a cell that is blank or was not in the sample');
  await admin.says('holds a text, or was emptied');
});

test('the owner confirms a drafted meeting with the conflicts that they saw, and once', async (t) => {
  const node = await startCheckedWork(t);
  const scheduler = await node.hire('executive-assistant', 'calendar.draft', 'calendar.confirm');
  await node.review(scheduler, 'event', await node.editorsMeeting());
  const { page, dialog, press, says } = await openWindow(t, node.address, node.owner);
  await press('Review receipt');
  await press('Approve & teach organization VESK');
  await page.getByText('No signed autonomous employee work awaits').waitFor();
  await press('Inspect real calendar draft');
  await says('0 other same-time events');
  for (const [place, title] of ['Private outing', 'Boat sale'].entries()) {
    await node.write('event', { ...MEETING, title });
    await press('Confirm internal meeting');
    await says('owner must explicitly acknowledge conflicting internal calendar entries');
    const box = dialog.getByLabel(`I reviewed the ${place + 1} other same-time events`);
    await press('Confirm internal meeting');
    await says('Review and acknowledge the calendar conflict before confirming.');
    await box.check();
  }
  await page.route(
    '**/calendar/confirm/*',
    async (route) => {
      await route.fetch();
      await route.abort();
    },
    { times: 1 },
  );
  await press('Confirm internal meeting');
  await says('Owner confirmation not accepted: ');
  await press('Confirm internal meeting');
  await says('Internal meeting confirmed.');
  await page.keyboard.press('Escape');
  await press('Inspect real calendar draft');
  await says('Owner-confirmed INTERNAL organization meeting');
});

test('work that was reviewed no longer waits, and nobody writes a second review in vain', async (t) => {
  const node = await startCheckedWork(t);
  await node.draftDocument(
    await node.hire('document-controller', 'document.draft', 'document.verify'),
  );
  const { page, dialog, press, says, notice } = await openWindow(t, node.address, node.admin);
  const board = page.locator('#aiExperience');
  await press('Review outcome');
  const lesson = dialog.getByLabel('Reviewer-written lesson');
  await lesson.fill(FINDINGS);
  await page.reload();
  await eventually(() => lesson.inputValue(), FINDINGS);
  await press('Record verified human feedback');
  await page.getByText('VESK · learn from verified work').click();
  await board.getByText('1 reviewed').click();
  await board.getByText('· reviewed').waitFor();
  assert.equal(await board.getByText('1 waiting').count(), 0);

  await press('Review outcome');
  await notice(
    'This was reviewed before. To review it anew, first revoke that under “View or revoke reviewed learning”.',
  );
  await press('View or revoke reviewed learning');
  await says(FINDINGS);
  const { reviewed } = await node.get('experience');
  const [{ experienceId } = assert.fail()] = reviewed as { experienceId: string }[];
  const sourceHashes = [{ id: `telk-reviewed-experience:${experienceId}`, sha256: 'a'.repeat(64) }];
  await node.write('ai-knowledge', { content: FINDINGS, reviewState: 'approved', sourceHashes });
  await page.getByText('1 knowledge references').waitFor({ state: 'attached' });
  await press('Revoke experience');
  await says('· revoked');
  await notice(
    'Reviewer knowledge revoked for this organization. VESK was taught an answer that rests on it: reject its receipt as well',
  );
  await page.keyboard.press('Escape');
  await board.getByText('awaiting human evaluation').waitFor();

  // A colleague reviews it while this page stands open.
  const worklogId = await board.locator('li').getAttribute('data-id');
  const review = { action: 'review', worklogId, verdict: 'accepted', lesson: FINDINGS };
  await node.post('experience', review);
  await page.clock.setSystemTime(Date.now() + 60_000);
  await press('Review outcome');
  await says('This was reviewed before.');
});
