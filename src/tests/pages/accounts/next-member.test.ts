import assert from 'node:assert/strict';
import { test } from 'node:test';
import { PASSWORD } from '../../support/accounts.js';
import { startTestNode } from '../../support/node.js';
import { sharedBrowser } from '../support/browser.js';
import { handOver, signInAs, withholdAnswers } from '../support/next-member.js';
import { openWorkspacePage } from '../support/workspace-page.js';

const browser = await sharedBrowser();

test('whoever signs in next gets no invitation, list or organization that the last member asked for', async (t) => {
  const node = await startTestNode(t);
  const { id, owner, admin, stranger } = await node.foundOrganization();
  const { page, dialog, account, faults } = await openWorkspacePage(browser, node.address, {
    token: owner,
  });
  const members = withholdAnswers(page, '**/api/orgs/*/members');
  await account.click();
  await page.getByRole('button', { name: 'Members & roles' }).click();
  await members.answered;
  const invitation = withholdAnswers(page, '**/api/orgs/*/invitations');
  const invite = page.getByRole('button', { name: 'Invite people' });
  await invite.click();
  await invitation.answered;
  await handOver(page, 'admin');
  members.release();
  invitation.release();
  await page.waitForFunction(() => !document.querySelector('#inviteButton:disabled'));
  assert.equal(await dialog.count(), 0);
  assert.equal(await page.locator('#invitationCodeBox').inputValue(), '');

  // The dialog in which somebody joins an organization has a way out of the account.
  const { code } = await node.call('POST', `/api/orgs/${id}/invitations`, admin, {});
  const other = await openWorkspacePage(browser, node.address, {
    token: stranger,
    path: `/#invite=${String(code)}`,
  });
  const joined = withholdAnswers(other.page, '**/api/invitations/redeem');
  await other.dialog.getByRole('button', { name: 'Join organization' }).click();
  await joined.answered;
  await other.dialog.getByRole('button', { name: 'Sign out' }).click();
  await node.call('POST', '/api/auth/register', '', {
    email: 'newcomer@example.org',
    password: PASSWORD,
    displayName: 'newcomer Example',
  });
  await signInAs(other.page, 'newcomer');
  joined.release();
  await other.dialog.getByText('Your signed-in session changed').waitFor();
  assert.equal(await other.page.locator('#workspaceSelect option').count(), 0);
  assert.deepEqual([...faults, ...other.faults], []);
});

test('whoever opens an invitation reads who joins with it, and whether it is used up', async (t) => {
  const node = await startTestNode(t);
  const { id, owner, editor } = await node.foundOrganization();
  const { organization } = await node.call('POST', '/api/orgs', owner, { name: 'Choir' });
  const choir = `/api/orgs/${(organization as { readonly id: string }).id}/invitations`;
  const { code } = await node.call('POST', `/api/orgs/${id}/invitations`, owner, {});
  const { page, dialog } = await openWorkspacePage(browser, node.address, {
    token: editor,
    path: `/#invite=${String(code)}`,
  });
  await dialog.getByText('You are joining as editor Example (editor@example.org).').waitFor();
  await dialog.getByRole('button', { name: 'Join organization' }).click();
  await dialog.getByText('You belonged to “Rowing club” already.').waitFor();

  // The link of one's own invitation, opened again.
  await dialog.getByLabel('invitation code').fill(String(code));
  await dialog.getByRole('button', { name: 'Join organization' }).click();
  await dialog.getByText('If you have joined with it yourself, you belong to that').waitFor();

  // Whoever it was meant for signs in here instead, and finds it.
  const { code: next } = await node.call('POST', choir, owner, {});
  await dialog.getByLabel('invitation code').fill(String(next));
  await dialog.getByRole('button', { name: 'Sign out' }).click();
  assert.equal(await page.locator('#joinsAs').textContent(), '');
  await signInAs(page, 'viewer');
  await dialog.getByText('You are joining as viewer Example').waitFor();
  await dialog.getByRole('button', { name: 'Join organization' }).click();
  await dialog.waitFor({ state: 'hidden' });
  assert.equal(await page.locator('#brandName').textContent(), 'Choir');
});

test('nobody finds the recovery code or the invitation that somebody else has typed and not used', async (t) => {
  const node = await startTestNode(t);
  const { editor } = await node.foundOrganization();
  const { page, dialog, account } = await openWorkspacePage(browser, node.address, {
    token: editor,
  });
  const press = (name: string) => dialog.getByRole('button', { name }).click();
  await account.click();
  await press('Create organization');
  await dialog.getByLabel('Organization name').fill('Divorce lawyers');
  await page.keyboard.press('Escape');
  await account.click();
  await press('Join an organization');
  const invitation = dialog.getByLabel('invitation code');
  await invitation.fill(`WVN-${'x'.repeat(43)}`);
  await press('Close');

  await account.click();
  await press('Switch account');
  const recovery = page.getByRole('button', { name: 'Have an email recovery code?' });
  await recovery.click();
  await dialog.getByLabel('recovery code').fill('r'.repeat(43));
  await dialog.getByLabel('New password').first().fill(PASSWORD);
  await press('Cancel');
  await recovery.click();
  const typed = () =>
    dialog.evaluate((open) =>
      [...open.querySelectorAll('input')].map(({ value }) => value).join(''),
    );
  assert.equal(await typed(), '');
  await press('Cancel');

  await signInAs(page, 'viewer');
  await account.click();
  await press('Join an organization');
  assert.equal(await typed(), '');
});
