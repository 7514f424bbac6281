import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sharedBrowser } from '../support/browser.js';
import { buttonsShowing } from '../support/buttons.js';
import { eventually, openOrganization } from '../support/organization-pages.js';
import { cardOf, LESSON, QUESTION } from '../support/workforce-page.js';

const browser = await sharedBrowser();

test('on a phone, an owner goes from an empty organization to a reviewed answer and a mission', async (t) => {
  const { owner, node, id, records, openWindow } = await openOrganization(t, browser);
  const { page, dialog, press, notice } = await openWindow(owner, 'workforce', (window) =>
    window.setViewportSize({ width: 390, height: 844 }),
  );
  const choose = (name: string) => buttonsShowing(dialog, name).first().click();
  const card = cardOf(page, 'Mara');
  async function takeNextStep(label: string): Promise<void> {
    const next = card.locator('header > button');
    await eventually(() => next.allTextContents(), [label]);
    await next.click();
  }

  await cardOf(page, 'VESK').getByText('0 / 5 curriculum modules reviewed').waitFor();
  assert(await page.getByRole('searchbox').isVisible());
  await press('+ Custom AI role');
  await dialog.getByLabel('Employee name').fill('Mara');
  await dialog.getByLabel('Job designation').fill('Boat steward');
  await dialog.getByLabel('Role instructions').fill('Looks after the boats.');
  await choose('Save employee');
  await notice('Role saved to Rowing club');
  assert(!(await page.getByRole('searchbox').isVisible()));

  await takeNextStep('Train');
  const unread = dialog.getByRole('alert').getByText('No employee will get to read this');
  await dialog.getByLabel('Title').fill('Wi-Fi password: oars');
  await unread.waitFor();
  await dialog.getByLabel('Title').fill('Boat care');
  await unread.waitFor({ state: 'hidden' });
  await dialog.getByLabel('Teach this employee').fill('舟'.repeat(12_000));
  await dialog.getByLabel('Supporting source').fill('舟'.repeat(1200));
  await choose('Submit training');
  await dialog.getByRole('alert').getByText('Too long to share; shorten the text').waitFor();
  await dialog.getByLabel('Supporting source').clear();
  // With the phone's keyboard open, a warning must not move the dialog under somebody who types.
  await page.setViewportSize({ width: 390, height: 560 });
  await dialog.getByLabel('Teach this employee').fill('The till’s password');
  const scrollTop = () => dialog.evaluate((element) => element.scrollTop);
  const before = await scrollTop();
  await dialog.getByLabel('Teach this employee').press(':');
  await unread.waitFor();
  assert.equal(await scrollTop(), before);
  await page.setViewportSize({ width: 390, height: 844 });
  await dialog.getByLabel('Teach this employee').fill(`  ${LESSON}  `);
  await choose('Submit training');
  await takeNextStep('Review pending training');
  await page.keyboard.press('Enter');
  await choose('Approve teaching record');

  await takeNextStep('Node permissions');
  await dialog.locator('li:focus', { hasText: 'Mara' }).getByRole('button').click();
  await dialog.getByText('Enrolled for ai.reason until').waitFor();
  await notice('Local software node enrolled for Mara');
  await choose('Close');

  await takeNextStep('Run AI role');
  await dialog.getByLabel('Job assignment / question').fill(QUESTION);
  await choose('Run reviewed AI task');
  const receipt = page.locator('.receipt:focus');
  await receipt
    .getByText('Software-signed VESK result verified and saved for human review.')
    .waitFor();
  await receipt.getByText(`Asked: ${QUESTION}`).waitFor();
  await receipt.getByText(LESSON).waitFor();

  await press('Review receipt');
  await choose('Approve & teach organization VESK');
  await press('Delegate to team');
  await dialog.getByLabel('Assignee').selectOption('Human team member');
  await choose('Create reviewed handoff');
  await dialog.getByRole('alert').getByText('Name the human team member').waitFor();
  await dialog.getByLabel('Human owner').fill('Jonas');
  await choose('Create reviewed handoff');
  await eventually(
    async () => (await records('task')).map(({ values }) => values.owner),
    ['Jonas'],
  );
  // The approved answer is the manager's first source.
  await eventually(
    () => cardOf(page, 'VESK').locator('button:not(.quiet)').allTextContents(),
    ['Node permissions'],
  );

  const [{ values: stored } = assert.fail()] = await records('ai-worklog');
  const signed = { receipt: stored.nodeReceipt, signature: stored.nodeReceiptSignature };
  assert.equal(
    (await node.call('POST', `/api/ai/orgs/${id}/receipts/verify`, owner, signed)).valid,
    true,
  );

  await press('Autonomous AI workforce');
  await dialog.getByText('There is no assignment to run yet.').waitFor();
  await choose('Close');
  await press('Assign work');
  await dialog.getByRole('combobox').selectOption('VESK');
  await dialog.getByLabel('Assignment').fill('Season plan');
  await dialog.getByLabel('Deliverables').fill(QUESTION);
  await choose('Create assignment');
  await press('Autonomous AI workforce');
  await dialog.getByText('for another employee than VESK').waitFor();
  await choose('Close');
  await card.getByText('curriculum modules reviewed').click();
  await card.getByRole('button', { name: 'Assign' }).click();
  await dialog.getByLabel('Assignment').fill('Rinsing guide');
  await dialog.getByLabel('Deliverables').fill(QUESTION);
  await choose('Create assignment');
  await press('Autonomous AI workforce');
  await dialog.getByRole('combobox').selectOption('Mara · Rinsing guide');
  await choose('Authorize autonomous execution');
  await dialog.locator('li:focus').getByText('Mara · Rinsing guide').waitFor();
  await choose('Close');
  await page.locator('#aiExperience > summary').click();
  await page.getByRole('button', { name: 'Review outcome' }).waitFor();
  assert.equal(await page.locator('.receipt').count(), 2);
  assert.equal(await page.getByText('result verified and saved').count(), 0);
  assert(await page.evaluate(() => document.documentElement.scrollWidth <= innerWidth));

  await press('Review outcome');
  await dialog
    .getByLabel('Reviewer-written lesson')
    .fill('Also say that the oars are rinsed and hung up to dry.');
  await choose('Record verified human feedback');
  await notice(
    'VESK retained the independently reviewed employee feedback in encrypted organization memory',
  );
  await press('View or revoke reviewed learning');
  await choose('Revoke experience');
  await dialog.getByText('0 active feedback records').waitFor();
});
