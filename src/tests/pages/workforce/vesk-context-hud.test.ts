import assert from 'node:assert/strict';
import { test } from 'node:test';
import { REFUSAL_HEADER } from '../../../public/common/refusal-codes.js';
import { startTestNode } from '../../support/node.js';
import { sharedBrowser } from '../support/browser.js';
import { noticed } from '../support/notices.js';
import { holdAnswers } from '../support/workforce-page.js';
import { openWorkspacePage } from '../support/workspace-page.js';

const browser = await sharedBrowser();

async function openNotes(address: string, token: string) {
  const { page, faults } = await openWorkspacePage(browser, address, { token });
  await page.getByText('Signed in:').waitFor();
  await page.getByTitle('Expand collaboration tools').click();
  await page.locator('#hudDrawer [data-page="notes"]').click();
  const editor = page.locator('#itemDialog');
  const advice = (place: typeof editor) =>
    place.getByRole('region', { name: 'VESK contextual assistance' });
  return {
    page,
    faults,
    editor,
    inEditor: advice(editor),
    onPage: advice(page.locator('#view')),
    addNote: () => page.getByRole('button', { name: '+ Add note' }).click(),
  };
}

test('advice follows the draft, ends with the editor, and comes back once the work is saved', async (t) => {
  const node = await startTestNode(t);
  const { id, owner } = await node.foundOrganization();
  const { page, faults, editor, inEditor, onPage, addNote } = await openNotes(node.address, owner);
  const title = editor.getByLabel('Title');

  await addNote();
  await inEditor.getByText('4 suggestions').click();
  await inEditor.getByText('Give this work a descriptive title.').waitFor();
  const before = await title.boundingBox();
  await title.fill('Regatta');
  await inEditor.getByText('Give this work a descriptive title.').waitFor({ state: 'detached' });
  assert.deepEqual(await title.boundingBox(), before, 'the fields stay where they are');
  await editor.getByLabel('Details').fill('The diagnosis');
  await inEditor.waitFor({ state: 'detached' });
  page.once('dialog', (question) => void question.accept());
  await editor.getByRole('button', { name: 'Cancel' }).click();
  assert.equal(await onPage.count(), 0);

  await addNote();
  await title.fill('Regatta');
  await editor.getByRole('button', { name: 'Save changes' }).click();
  const line = onPage.getByText('3 suggestions for “Regatta”');
  await line.waitFor();
  assert.ok(Number((await onPage.boundingBox())?.height) < 45, 'it is one line');
  await line.click();
  const advice = onPage.getByText('VESK noticed document work in Rowing club');
  await advice.waitFor();
  await page.locator('[data-page="tasks"]').first().dispatchEvent('click');
  await advice.waitFor({ state: 'hidden' });
  await line.click();
  const requests: unknown[] = [];
  const answers = [
    { status: 403, json: { error: 'VESK_MANAGER: Stopped by the owner' } },
    {
      status: 403,
      json: { error: 'VESK manager requires the owner-local node' },
      headers: { [REFUSAL_HEADER]: 'OWNER_LOCAL_ONLY' },
    },
    { status: 202, json: { manager: { organizationId: 'another' } } },
    {
      status: 202,
      json: {
        manager: {
          organizationId: id,
          executionStatus: 'existing-mission',
          mission: { state: 'done' },
          message: 'VESK assigned and queued authorized specialists.',
        },
      },
    },
  ];
  page.on('dialog', (question) => {
    assert.match(question.message(), /in the same words.*begun nothing new.*reviewed again/s);
    void question.accept();
  });
  await page.route('**/telk/manager', (route) => {
    requests.push(route.request().postDataJSON());
    const answer = answers[requests.length - 1];
    return answer ? route.fulfill(answer) : route.continue();
  });
  await page.clock.install();
  const ask = onPage.getByRole('button', { name: 'Request specialist review' });
  for (const outcome of [
    'VESK review not assigned: VESK_MANAGER: Stopped by the owner',
    /VESK review not assigned: .* owner-local node\. .*docs\/service\.md/,
    'VESK review not assigned: Organization context mismatch',
    'VESK organized the work and employee roles. An active authorized execution node or approved source is still needed.',
  ]) {
    await ask.click();
    await noticed(page, outcome);
  }
  await noticed(page, /^Nothing of this has begun/);
  await page.clock.runFor(5000);
  assert.match(await page.locator('#statusLine').innerText(), /“Start monitoring”/, 'can be read');
  await page.clock.runFor(10_000);
  assert.equal(await page.locator('#statusLine').textContent(), '');
  await onPage.waitFor({ state: 'detached' });
  assert.equal(requests.length, 5);
  assert.match(JSON.stringify(requests[4]), /without review\. \(.*\d{4}\)"/);
  assert.deepEqual(requests[3], {
    action: 'work',
    objective:
      'Review document "Regatta" for the signed-in organization. Assess missing purpose, source evidence, reviewer. Prepare internal recommendations only; do not modify or publish without review.',
  });
  assert.deepEqual(faults, []);
});

test('a dismissed suggestion stays away, and an editor cannot ask for a review', async (t) => {
  const node = await startTestNode(t);
  const { editor: token } = await node.foundOrganization();
  const { page, editor, inEditor, onPage, addNote } = await openNotes(node.address, token);
  // On a phone, advice that its reader has unfolded stays that way while they write.
  await page.setViewportSize({ width: 390, height: 844 });
  const limits = inEditor.getByText('Manager approval required for delegation');
  await addNote();
  await inEditor.getByText('4 suggestions').click();
  await limits.waitFor();
  assert.deepEqual(await inEditor.getByRole('button').allInnerTexts(), ['Dismiss']);
  await inEditor.getByRole('button').click();
  await inEditor.waitFor({ state: 'detached' });
  page.once('dialog', (question) => void question.accept());
  await editor.getByRole('button', { name: 'Cancel' }).click();
  await addNote();
  assert.equal(await inEditor.count(), 0);
  await editor.getByLabel('Title').fill('Regatta');
  await inEditor.getByText('3 suggestions').waitFor();
  assert.ok(await limits.isHidden());
  await inEditor.getByText('3 suggestions').click();
  await editor.getByLabel('Details').fill('Reviewed by the crew');
  await inEditor.getByText('2 suggestions').waitFor();
  assert.ok(await limits.isVisible());
  await editor.getByRole('button', { name: 'Save changes' }).click();
  await onPage.waitFor();
});

test('nobody is asked to repeat an order that belongs to the organization they have left', async (t) => {
  const node = await startTestNode(t);
  const { id, owner } = await node.foundOrganization();
  const { organization } = await node.call('POST', '/api/orgs', owner, { name: 'Choir' });
  const { page, editor, onPage, addNote } = await openNotes(node.address, owner);
  const switchTo = (organizationId: string) =>
    page.locator('#workspaceSelect').evaluate((select: HTMLSelectElement, value) => {
      select.value = value;
      select.dispatchEvent(new Event('change', { bubbles: true }));
    }, organizationId);
  await switchTo(id);
  await addNote();
  await editor.getByLabel('Title').fill('Regatta');
  await editor.getByRole('button', { name: 'Save changes' }).click();
  const questions: string[] = [];
  page.on('dialog', (question) => {
    questions.push(question.message());
    void question.accept();
  });
  const manager = {
    organizationId: id,
    executionStatus: 'existing-mission',
    mission: { state: 'done' },
  };
  await page.route('**/telk/manager', (route) => route.fulfill({ status: 202, json: { manager } }));
  const { asked, release } = await holdAnswers(page, '**/telk/manager');
  await onPage.getByText('3 suggestions').click();
  await onPage.getByRole('button', { name: 'Request specialist review' }).click();
  await asked;
  await switchTo((organization as { readonly id: string }).id);
  release();
  await noticed(page, /^This was ordered before/);
  assert.deepEqual(questions, []);

  await switchTo(id);
  Object.assign(manager, { executionStatus: 'queued-autonomous-internal-work' });
  await addNote();
  await editor.getByLabel('Title').fill('Boats');
  await editor.getByRole('button', { name: 'Save changes' }).click();
  await onPage.getByText('for “Boats”').click();
  await onPage.getByRole('button', { name: 'Request specialist review' }).click();
  await noticed(page, /You will find it under More, AI Workforce/);
});
