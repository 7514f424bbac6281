/*
 * Drives the app in a real browser against a real node, both started once and shared by the tests
 * below. Each test registers a new member and organization over HTTP, so records of one test don't
 * show up in another. It then opens one or two devices, each a separate browser context whose
 * storage is seeded before the page's own scripts run. From there the tests act through buttons,
 * fields and keys, and read the result from the page. Errors of the page gather in a list for each
 * device, which most tests expect to be empty at their end.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { Browser, Page } from 'playwright-core';
import { dayOf } from '../../../public/app/calendar-engine.js';
import { PAGES } from '../../../public/app/pages.js';
import { type RunningNode, startNode } from '../../../server.js';
import { launchBrowser } from '../support/browser.js';
import { buttonsShowing } from '../support/buttons.js';
import { noticed } from '../support/notices.js';

/**
 * Parsed JSON or the patch of a record. The values are unknown, so a caller has to convert or cast
 * what it takes out.
 */
type Fields = Readonly<Record<string, unknown>>;

/**
 * The hooks fill these three before the first test runs, and post and openDevice read them, so
 * neither works at module level.
 */
let browser: Browser;
let root: string;
let node: RunningNode;

before(async () => {
  browser = await launchBrowser();
  root = await mkdtemp(join(tmpdir(), 'wovent-page-'));
  // Port 0 lets the system pick a free port, so parallel runs don't collide. The port that was
  // picked is read from node.port.
  node = await startNode({ PORT: '0', COLLAB_DATA_DIR: root });
});
// The directory goes last, because the node was started on it and has to be closed first.
after(async () => {
  await browser.close();
  await node.close();
  await rm(root, { recursive: true });
});

/**
 * Sends JSON to the node and fails the test with the node's own error text when the answer isn't a
 * success. Registration is the one call made without a token.
 */
async function post(path: string, body: object, token = ''): Promise<Fields> {
  const response = await fetch(`http://127.0.0.1:${node.port}${path}`, {
    method: 'POST',
    headers: { authorization: `Bearer ${token}` },
    body: JSON.stringify(body),
  });
  // The body is read before the status is checked, since the message of the assertion comes from
  // it.
  const answer = (await response.json()) as Fields;
  assert.ok(response.ok, String(answer.error));
  return answer;
}

/**
 * What openDevice needs to sign in: the token goes to the session storage, and the organization
 * becomes the base of the stored workspace, whose id also marks it as the active one.
 */
interface Member {
  readonly token: string;
  readonly organization: Fields;
}

/** Somebody with an organization of their own. */
async function foundOrganization(name: string): Promise<Member> {
  // The random address lets every test register on the same node. The display name has to match
  // the text that openDevice waits for.
  const { token } = await post('/api/auth/register', {
    email: `${randomUUID()}@example.org`,
    password: 'correct horse battery',
    displayName: 'Robin Ferrer',
  });
  const { organization } = await post('/api/orgs', { name, kind: 'nonprofit' }, String(token));
  return { token: String(token), organization: organization as Fields };
}

/** A record's type and fields, and its id where that matters. */
type SeedRecord = readonly [type: string, patch: Fields, id?: string];

/**
 * Turns a seed into an operation as the page stores it. The place in the list sets the clock, so
 * the first record gets clock 1 and, unless it brings an id, the id record-0. Later seeds thus
 * count as newer, and the lists show them first.
 */
const asOperation = ([entityType, patch, id]: SeedRecord, index: number) => ({
  opId: randomUUID(),
  actor: randomUUID(),
  clock: index + 1,
  entityType,
  entityId: id ?? `record-${index}`,
  patch,
});

/**
 * The list of faults keeps growing while the page is open, so it tells most when it is checked as
 * the last step of a test.
 */
interface Device {
  readonly page: Page;
  /** The errors that the page has reported. */
  readonly faults: readonly string[];
  goTo(key: string): Promise<void>;
}

/** A member's device with the page open, and records that it already has. */
async function openDevice(
  { token, organization }: Member,
  records: readonly SeedRecord[] = [],
  scoutGroup?: Fields,
): Promise<Device> {
  // The offline worker would fetch every file of the program once more.
  const context = await browser.newContext({ serviceWorkers: 'block' });
  // The listeners are attached before the page is opened, so that errors during loading count too.
  const page = await context.newPage();
  const faults: string[] = [];
  page.on('pageerror', (error) => faults.push(error.message));
  page.on('console', (message) => {
    // Other console errors are left out on purpose: a browser also logs failed requests that way,
    // and one test goes offline.
    if (message.type() === 'error' && message.text().includes('Content Security')) {
      faults.push(message.text());
    }
  });
  // Nothing is listed as sent, so the page still has the seeded operations to pass on. That is how
  // a second device, opened without records, comes to show them.
  const workspace = { ...organization, ops: records.map(asOperation), sent: [], cursor: 0 };
  const store = JSON.stringify({ workspaces: [workspace], active: organization.id });
  // Runs before the page's own scripts at every load, so a reload starts from the seeded state
  // again. The function is executed in the browser and can't see the variables around it, which is
  // why both values are passed as an argument.
  await page.addInitScript(
    ([session, stored]) => {
      // The script also runs in embedded frames, and those must not write the storage.
      if (window !== top) return;
      sessionStorage.setItem('wovent-session-v1', String(session));
      localStorage.setItem('wovent-registered-workspaces-v1', String(stored));
    },
    [token, store],
  );
  // Replaces the list of organizations for this device, with blank entries beside the given one.
  // The route is set before the page is opened, so that the first request is already answered from
  // here.
  if (scoutGroup) {
    const nobody = { id: '', name: '' };
    const json = { maker: nobody, soapClient: nobody, scoutGroup };
    await page.route('**/organizations.json', (route) => route.fulfill({ json }));
  }
  await page.goto(`http://127.0.0.1:${node.port}`);
  // Tests may act as soon as this function returns, so it waits until the page shows that the
  // member is signed in.
  await page.getByText('Signed in: Robin Ferrer').waitFor();
  return {
    page,
    faults,
    async goTo(key) {
      // The event is sent straight to the button, as a real click would wait for the drawer to be
      // visible. Navigation therefore works whichever panel is open.
      await page.locator(`#hudDrawer [data-page="${key}"]`).dispatchEvent('click');
    },
  };
}

test('the editor saves only what the member changed', async () => {
  const { page, faults, goTo } = await openDevice(await foundOrganization('Editors'), [
    ['task', { title: 'Paint the fence', status: 'blocked', date: 'next week' }],
  ]);
  await goTo('tasks');
  const dialog = page.getByRole('dialog');
  const title = dialog.getByLabel('Title');
  const save = dialog.getByRole('button', { name: 'Save changes' });
  const card = page.getByRole('article');
  // Reads the newest patch in the card's history, which stands first.
  const lastPatch = async (): Promise<Fields> => {
    // A press on an open history would fold it, so it is pressed only when closed.
    if (!(await card.locator('details').evaluate((details) => details.hasAttribute('open')))) {
      await card.locator('summary').click();
    }
    return JSON.parse(await card.locator('.history pre').first().innerText()) as Fields;
  };

  // Neither the status nor the date of this task is one that the controls can show.
  await card.getByRole('button', { name: 'Open' }).click();
  // Saving without a change must add no operation: the count stays at 1, which is the seeded one.
  await save.click();
  await card.getByText('Change history (1)').waitFor();
  await card.getByRole('button', { name: 'Open' }).click();
  // The spaces around it have to be trimmed. If the rest were inserted as markup, there would be
  // no heading with this text.
  await title.fill(' <img src=x onerror=alert(1)> ');
  await save.click();
  await card.getByRole('heading', { name: '<img src=x onerror=alert(1)>' }).waitFor();
  const focused = await page.evaluate(() => document.activeElement?.textContent);
  assert.equal(focused, 'Open', 'the keyboard goes on from the card that was edited');
  // Two fields about who saved and when go along with the title. Once these three are taken out
  // nothing may be left, or the status and date that the controls can't show would have been
  // overwritten.
  const { title: saved, veskContextUpdatedAt, veskContextUserId, ...others } = await lastPatch();
  assert.equal(saved, '<img src=x onerror=alert(1)>');
  assert.ok(Date.parse(String(veskContextUpdatedAt)) > 0 && veskContextUserId);
  assert.deepEqual(others, {});

  await card.getByRole('button', { name: 'Open' }).click();
  await dialog.getByLabel('Details').fill('Her account password is');
  // A screen reader hears only what is inside the dialog. Read at the press, as the notice fades.
  const heard = await save.evaluate((button: HTMLElement) => {
    button.click();
    return button.closest('dialog')?.querySelector('#statusLine[role="status"]')?.textContent;
  });
  assert.match(heard ?? '', /^Sensitive details belong in 🔒/);
  // The refused text stays in the open dialog, so the member can still correct it.
  assert.ok(await title.isVisible());

  // The wait starts before the press, because the click can't finish until the question is
  // answered. Dismissing it must leave the record and its editor in place.
  const dismissed = page.waitForEvent('dialog').then((question) => question.dismiss());
  await dialog.getByRole('button', { name: 'Delete' }).click();
  await dismissed;
  assert.ok(await title.isVisible());
  page.once('dialog', (question) => void question.accept());
  await dialog.getByRole('button', { name: 'Delete' }).click();
  await page.getByText('Nothing here yet. Add the first shared item.').waitFor();

  await goTo('shopping');
  await page.getByRole('button', { name: '+ Add shopping item' }).click();
  await title.fill('Cups');
  await dialog.getByLabel('Quantity').fill('3');
  await dialog.getByLabel('Unit / category').fill('');
  await dialog.getByLabel('Estimated cost').fill('2.50');
  await save.click();
  // The emptied unit falls back to each, and 3 × 2.50 gives 7.50. The patch holds numbers as text
  // in their shortest form, so 2.50 is saved as 2.5.
  await card.getByText('3 each · CAD 7.50').waitFor();
  const { quantity, unit, estimatedCost, date, status } = await lastPatch();
  assert.deepEqual([quantity, unit, estimatedCost, date, status], ['3', 'each', '2.5', '', 'open']);
  assert.deepEqual(faults, []);
});

test('on a phone a title can be read to its end where it is changed or deleted', async () => {
  const start = 'Reimburse Ben for the paint and the brushes for the boathouse,';
  const { page, faults, goTo } = await openDevice(await foundOrganization('Titles'), [
    ['approval', { title: `${start} 900 euros` }],
  ]);
  await page.setViewportSize({ width: 390, height: 844 });
  await goTo('approvals');
  const [dialog, heading] = [page.getByRole('dialog'), page.getByRole('article').locator('h3')];
  const title = dialog.getByLabel('Title');
  // True when the content is larger than its box in either direction. It is executed in the
  // browser, so it may use nothing but its argument.
  const isCut = (element: HTMLElement | SVGElement): boolean =>
    element.scrollHeight > element.clientHeight || element.scrollWidth > element.clientWidth;
  assert.ok(!(await heading.evaluate(isCut)));
  await buttonsShowing(page, 'Open').click();
  assert.ok(!(await title.evaluate(isCut)));
  const asked = page.waitForEvent('dialog');
  // Not awaited, since the press stays pending while the question is open, and the message has to
  // be read before it is dismissed.
  void dialog.getByRole('button', { name: 'Delete' }).click();
  assert.match((await asked).message(), /boathouse, 900 euros”$/);
  await (await asked).dismiss();

  // It takes one line, as any other field does.
  await title.fill(`${start}\n100 euros`);
  // Enter saves here, and the line break inside the text becomes a space in the heading.
  await title.press('Enter');
  await heading.getByText(`${start} 100 euros`, { exact: true }).waitFor();
  await buttonsShowing(page, 'Open').click();
  await title.focus();
  // The text goes in without key presses, as if pasted, so its line breaks don't act as Enter. Ten
  // lines of 18 characters add 180, after which the field must count as invalid and the editor
  // must stay open.
  await page.keyboard.insertText('From the minutes:\n'.repeat(10));
  await title.press('Enter');
  assert.ok(await title.evaluate((field: HTMLTextAreaElement) => !field.validity.valid));
  await title.fill('Paint');
  await title.press('Enter');
  await heading.getByText('Paint', { exact: true }).waitFor();

  // On a touch screen, that key doesn't send what is half filled.
  const devtools = await page.context().newCDPSession(page);
  // The page isn't loaded again after this, so it has to notice the touch screen while it is
  // running.
  await devtools.send('Emulation.setTouchEmulationEnabled', { enabled: true });
  await buttonsShowing(page, 'Open').click();
  await title.fill('Brushes');
  await title.press('Enter');
  assert.ok(await title.isVisible());
  // Enter adds no line break either, so the value is exactly what was filled in.
  assert.equal(await title.inputValue(), 'Brushes');
  assert.deepEqual(faults, []);
});

test('changes of other devices arrive without disturbing anybody', async () => {
  const member = await foundOrganization('Two devices');
  const here = await openDevice(member, [['note', { title: 'First note' }]]);
  await here.goTo('notes');
  const { page } = here;
  // A property set on an element is lost when the element is replaced by a new one, so the mark
  // tells a kept card from a redrawn one. It looks at the first card of the page, and gives false
  // when there is none.
  const isMarked = () => page.evaluate(() => 'marked' in (document.querySelector('.card') ?? {}));
  // Puts a focused field into the view and marks the card. If the view were rebuilt when changes
  // arrive, the field, its focus and the mark would be gone.
  await page.evaluate(() => {
    const card = document.querySelector('.card');
    const field = document.createElement('input');
    field.id = 'someField';
    document.querySelector('#view')?.append(field);
    field.focus();
    if (card) Object.assign(card, { marked: true });
  });

  const there = await openDevice(member);
  await there.goTo('notes');
  // This device was opened without records, so the note can only have come through the node.
  await there.page.getByRole('heading', { name: 'First note' }).waitFor();
  await there.page.getByRole('button', { name: '+ Add note' }).click();
  await there.page.getByRole('dialog').getByLabel('Title').fill('Second note');
  await there.page.getByRole('dialog').getByRole('button', { name: 'Save changes' }).click();
  await there.goTo('schedule');
  await there.page.getByRole('button', { name: '+ Event' }).click();
  await there.page.getByRole('dialog').getByLabel('Title').fill('First event');
  await there.page.getByRole('dialog').getByRole('button', { name: 'Save changes' }).click();

  // The note was added before the event, so once the event is here and the page is in sync, the
  // note is here too.
  await page.waitForFunction(() => {
    // The page offers its events through a global function, so the arrival of the event can be
    // seen while the notes stay on the screen.
    const { __woventEventList: events } = globalThis as unknown as {
      readonly __woventEventList: () => readonly unknown[];
    };
    const state = document.querySelector('#connectivityPill')?.textContent;
    return events().length > 0 && state === 'Relay connected';
  });
  await page.getByRole('heading', { name: 'Second note' }).waitFor();
  assert.equal(await page.evaluate(() => document.activeElement?.id), 'someField');
  // The second note now stands first. Removing it makes the marked card the first one again, which
  // is the one that isMarked looks at.
  await page
    .locator('.card')
    .first()
    .evaluate((card) => card.remove());
  assert.ok(await isMarked(), 'a card that nobody changed stays the same element');
  assert.deepEqual([...here.faults, ...there.faults], []);
});

test('a press opens the record that was pressed, though a colleague moves its card', async () => {
  const member = await foundOrganization('Moving cards');
  const tasks = ['First', 'Second', 'Third'].map((title) => ['task', { title }] as const);
  const here = await openDevice(member, tasks);
  const there = await openDevice(member);
  const cardOf = ({ page }: Device, name: string) => page.getByRole('article', { name });
  const open = (device: Device, name: string) =>
    cardOf(device, name).getByRole('button', { name: 'Open' });
  await Promise.all([here.goTo('tasks'), there.goTo('tasks')]);
  // The opened history shows the text of the patch, which is how the test sees below that the
  // change has arrived.
  await cardOf(here, 'First').locator('summary').click();

  // The pointer is held down on the button while the list changes under it. The order goes from
  // Third, Second, First to First, Third, Second, so at the release another card stands where
  // Third was pressed.
  await open(here, 'Third').hover();
  await here.page.mouse.down();
  await open(there, 'First').click();
  await there.page.getByRole('dialog').getByLabel('Title').fill('First, changed');
  await there.page.keyboard.press('Enter');
  // Without this wait the button could be released before the cards move, and the test would prove
  // nothing.
  await cardOf(here, 'First, changed').locator('.history').getByText('First, changed').waitFor();
  await here.page.mouse.up();

  const title = here.page.getByRole('dialog').getByLabel('Title');
  assert.ok(await title.isVisible());
  assert.equal(await title.inputValue(), 'Third');
  assert.deepEqual(here.faults, []);
});

test('what was typed in one organization is not there in the next', async () => {
  const member = await foundOrganization('One');
  // The seeded storage knows only the first organization, so the page has to learn of this one
  // from the node before it can be chosen.
  await post('/api/orgs', { name: 'Other', kind: 'family' }, member.token);
  const { page, goTo } = await openDevice(member);
  await goTo('tasks');
  // Stands for a field that a member has typed into, placed beside the button for adding.
  await page.locator('#view [data-add]').evaluate((button) => {
    button.after(Object.assign(document.createElement('input'), { value: 'Private' }));
  });
  // Drawing the same section again must keep the field. This shows that its loss further down is
  // due to the change of organization.
  await goTo('tasks');
  assert.equal(await page.locator('#view input').count(), 1);
  // The selector may be in a closed panel, so the checks for visibility are skipped.
  await page.locator('#workspaceSelect').selectOption({ label: 'Other' }, { force: true });
  assert.equal(await page.locator('#view input').count(), 0);
});

test('an email draft names the organization, whatever it is called', async () => {
  const { page } = await openDevice(await foundOrganization('Salt & Sons #1'));
  // The wait begins together with the press, since the request for the mail link could otherwise
  // be missed.
  const [draft] = await Promise.all([
    page.waitForRequest(/^mailto:/),
    page.locator('#emailButton').dispatchEvent('click'),
  ]);
  // Unless the name is encoded in the link, its ampersand ends the subject after Salt, and the
  // number sign starts a fragment.
  const subject = new URL(draft.url()).searchParams.get('subject');
  assert.equal(subject, 'Salt & Sons #1 — collaboration');
});

test('odd records break no page', async () => {
  // Values that JSON can carry but a page may stumble over: an object that can't be converted to
  // text because its toString is no function, markup inside nested lists, plain values of other
  // types, and quotes that would end an attribute.
  const odd: unknown[] = [
    { toString: 1, valueOf: 1 },
    [null, { a: ['<b>'] }],
    12,
    true,
    null,
    '"\'>',
  ];
  const types = ['event', 'task', 'project', 'note', 'equipment', 'member', 'shopping', 'expense'];
  const fields = ['title', 'body', 'date', 'time', 'owner', 'status', 'severity', 'teamNames'];
  const more = ['quantity', 'unit', 'estimatedCost', 'kind', 'documentId', 'version'];
  // Eight types times six values make 48 records, each with the same odd value in all 14 fields.
  const records: SeedRecord[] = types.flatMap((type) =>
    odd.map((value) => {
      const names = [...fields, ...more];
      return [type, Object.fromEntries(names.map((name) => [name, value]))] as const;
    }),
  );
  records.push(['shopping', { title: 'Bread' }, 'heading']);
  const { page, faults, goTo } = await openDevice(await foundOrganization('Odd'), records);
  for (const [key, { title }] of PAGES) {
    // No button leads to the reports.
    if (key === 'reporting') continue;
    await goTo(key);
    await page.getByRole('heading', { level: 1, name: title, exact: true }).waitFor();
    // Some text has to be in the view, or a page that failed halfway would pass with its heading
    // alone. It needn't be visible, as it may be folded.
    await page.locator('#view').getByText(/\S/).first().waitFor({ state: 'attached' });
  }
  await goTo('shopping');
  await page.getByRole('button', { name: '+ Add shopping item' }).waitFor();
  await goTo('tasks');
  // One task was seeded for each odd value, and none may be missing from the list.
  assert.equal(await page.getByRole('article').count(), odd.length);
  // The editor has to cope with the same values. Cancelling leaves the list as it is, so the
  // buttons keep their positions through the loop.
  for (const button of await buttonsShowing(page, 'Open').all()) {
    await button.click();
    await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click();
  }
  assert.deepEqual(faults, []);
});

test('finished things that follow each other are folded where they stand', async () => {
  // With the newest first, S139 to S9 are 131 finished items in a row, S7 and S6 are two, and S4
  // to S2 are three. The runs of 131 and 3 are folded, while the pair stays as it is.
  const open = new Set([0, 1, 5, 8]);
  const records = Array.from(
    { length: 140 },
    (_, index) =>
      ['shopping', { title: `S${index}`, status: open.has(index) ? 'open' : 'done' }] as const,
  );
  const { page, goTo } = await openDevice(await foundOrganization('Bought'), records);
  await goTo('shopping');
  const lines = page.locator('#view').locator('.record h3, .records > summary');
  const others = ['S7', 'S6', 'S5', 'Completed (3)', 'S1', 'S0'];
  await lines.getByText('S0', { exact: true }).waitFor();
  // Hidden elements are read too, so the expected list also shows that the cards of a closed fold
  // aren't in the page yet.
  const shown = async () => (await lines.allTextContents()).map((text) => text.trim());
  assert.deepEqual(await shown(), ['Completed (131)', 'S8', ...others]);

  await page.getByText('Completed (131)').press('Enter');
  const fold = page.locator('.records[open]');
  await fold.getByText('S139', { exact: true }).waitFor();
  // Scrolling to the last card makes the fold add more. Positions count from zero, so the card at
  // position count is the first one beyond those already there.
  for (let count = await fold.locator('.record').count(); count < 131; ) {
    await fold.locator('.record').last().scrollIntoViewIfNeeded();
    await fold.locator('.record').nth(count).waitFor();
    count = await fold.locator('.record').count();
  }

  // What is finished next joins them, and the fold stays open.
  const next = page.getByRole('article', { name: 'S8', exact: true });
  await next.getByRole('button', { name: 'Open' }).click();
  await page.getByRole('dialog').getByLabel('Status').selectOption('done');
  await page.getByRole('button', { name: 'Save changes' }).click();
  // S8 no longer separates the items around it: 131, S8 itself, and the pair S7 and S6 make 134.
  await page.getByText('Completed (134)').waitFor();
  await fold.getByText('S8', { exact: true }).waitFor();
});

test('a long section grows as the member reaches its end', async () => {
  // T0 to T22 have dates from 2000 to 2022 and are overdue. As the oldest records they are at the
  // end of the list, far beyond the first 100 cards.
  const records = Array.from(
    { length: 450 },
    (_, index) =>
      ['task', { title: `T${index}`, date: index < 23 ? `${2000 + index}-01-31` : '' }] as const,
  );
  const { page, goTo } = await openDevice(await foundOrganization('Long'), records);
  await goTo('tasks');
  await page.getByText('450 shared task item(s)').waitFor();
  await page.getByText('The first 100 are shown. Scroll down for more').waitFor();
  // What nobody has touched for long is at the end, where nobody would see that it is overdue.
  const overdue = page.locator('#view > .panel', {
    hasText: 'Overdue, and further down in this list (23)',
  });
  await overdue.getByText('T0', { exact: true }).waitFor();
  // Of the 23 overdue tasks 20 are listed at once, oldest date first, and the last three, T22
  // among them, appear after this press.
  await overdue.getByText('3 more are overdue since a later day').click();
  await overdue.getByText('T22', { exact: true }).waitFor();
  const cards = page.locator('.card');
  for (let count = await cards.count(); count < 450; count = await cards.count()) {
    await cards.last().scrollIntoViewIfNeeded();
    await cards.nth(count).waitFor();
  }
  await page.getByRole('heading', { name: 'T0', exact: true }).waitFor();
  await page.getByText('Scroll down for more').waitFor({ state: 'detached' });

  // What was saved moves to the top, and its member goes on where they were.
  await cards.nth(300).getByRole('button', { name: 'Open' }).click();
  // End moves the cursor behind the title, so that the typed words are added to it.
  await page.getByRole('dialog').getByLabel('Title').press('End');
  await page.keyboard.type(', done');
  await page.getByRole('button', { name: 'Save changes' }).click();
  await cards.first().getByText('T149, done').waitFor();
  const place = await page.evaluate(async () => {
    // A few frames let the page finish drawing and settle its scroll position before it is read.
    // Had the page followed the saved card, it would be near 0.
    for (let frame = 0; frame < 3; frame += 1) await new Promise(requestAnimationFrame);
    return scrollY;
  });
  assert.ok(place > 1000, `scrolled to ${place}`);
});

test('the layout’s panels give way to each other, and the keyboard stays where it was', async () => {
  const { page, faults } = await openDevice(await foundOrganization('Layout'));
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  const tools = page.getByRole('region', { name: 'Workspace tools' });
  const sections = page.getByRole('navigation', { name: 'Sections' });
  // Names the focused element by its id, or by its text when it has no id, as with the buttons
  // here.
  const focused = () =>
    page.evaluate(() => document.activeElement?.id || document.activeElement?.textContent?.trim());

  await button('Expand workspace tools').click();
  await tools.getByLabel('ACTIVE WORKSPACE').click();
  assert.ok(await tools.isVisible(), 'a click inside leaves it open');
  await button('More').click();
  assert.ok(await tools.isHidden());
  assert.equal(await button('More').getAttribute('aria-expanded'), 'true');
  // The key must lead from the button into the panel it has just opened.
  await page.keyboard.press('Tab');
  assert.match(String(await focused()), /Overview$/, 'the opened sections come next');
  await page.keyboard.press('Escape');
  assert.ok(await sections.isHidden());
  // Closing gives the focus back to the button that opened the panel, so the next Enter opens it
  // again.
  assert.match(String(await focused()), /More$/);

  await page.keyboard.press('Enter');
  await sections.getByRole('button', { name: 'Decisions' }).press('Enter');
  await page.getByRole('heading', { level: 1, name: 'Decisions' }).waitFor();
  assert.ok(await sections.isHidden());
  // The chosen button is hidden along with its panel, so the focus moves on to the content.
  assert.equal(await focused(), 'view');

  await button('Hide HUD').click();
  assert.ok(await button('More').isHidden());
  await button('Show Wovent HUD').click();
  await button('Wovent home').click();
  await page.getByRole('heading', { level: 1, name: 'Overview' }).waitFor();
  assert.deepEqual(faults, []);
});

test('the schedule shows each day’s events and adds to the chosen one', async () => {
  // The calendar opens at the current month, so the events are put there, on a day that every
  // month has.
  const month = dayOf(new Date()).slice(0, 7);
  const event = (title: string, time = '') =>
    ['event', { title, date: `${month}-15`, time }] as const;
  const events = [
    event('One', '09:30'),
    event('Two'),
    event('Three', '8:15'),
    event('Four', '16:00'),
    ['event', { title: 'Some day' }] as const,
  ];
  const { page, faults, goTo } = await openDevice(await foundOrganization('Events'), events);
  await goTo('schedule');
  const day = page.locator(`[data-day="${month}-15"]`);
  // A day lists three events and counts the others. Those without a time come first and the rest
  // follow by the clock: 8:15 stands before 09:30, although comparing them as text would turn them
  // round.
  assert.deepEqual((await day.innerText()).split(/\n+/), [
    '15',
    'Two',
    '8:15 Three',
    '09:30 One',
    '+1 more',
  ]);
  await day.click();
  const ofDay = page.locator('.calendar').getByRole('listitem');
  // The four dated events are listed in full here, and the one without a date stays out.
  assert.equal(await ofDay.count(), 4);
  await ofDay.filter({ hasText: 'One' }).getByText('09:30').waitFor();
  await ofDay.filter({ hasText: 'Two' }).getByText('All day').waitFor();

  await page.getByRole('button', { name: '+ Add event on this date' }).click();
  const dialog = page.getByRole('dialog');
  assert.equal(await dialog.getByLabel('Date / deadline').inputValue(), `${month}-15`);
  await dialog.getByLabel('Title').fill('Five');
  await page.keyboard.press('Enter');
  // The fifth event also lands on this day, and three of five shown leaves two.
  await day.getByText('+2 more').waitFor();

  // Another month starts with its first day.
  await page.getByRole('button', { name: 'Next month' }).click();
  await page.getByRole('heading', { level: 3, name: /-01$/ }).waitFor();
  assert.equal(await page.locator('.calendar').getByText('Some day').count(), 0);

  // Whoever forgot the date finds the event below the calendar.
  const undated = page.locator('#view > .panel', { hasText: 'Without a date (1)' });
  await undated.getByRole('listitem').getByRole('button').click();
  assert.equal(await dialog.getByLabel('Title').inputValue(), 'Some day');
  await dialog.getByLabel('Date / deadline').fill(`${month}-15`);
  await page.keyboard.press('Enter');
  // The panel goes away with its last event, once that has a date.
  await undated.waitFor({ state: 'detached' });
  assert.deepEqual(faults, []);
});

test('a page that stays open overnight shows the new day, unless somebody chose another', async () => {
  // Months count from zero, so this is ten minutes before midnight on 31 May 2026.
  const evening = new Date(2026, 4, 31, 23, 50);
  const events = [
    ['event', { title: 'Yesterday’s rehearsal', date: '2026-05-31' }],
    ['event', { title: 'Lunch', date: '2026-06-01', time: '12:30' }],
    ['event', { title: 'Breakfast', date: '2026-06-01', time: '07:30' }],
  ] as const;
  const { page, faults, goTo } = await openDevice(await foundOrganization('Night'), events);
  // The page is loaded again so that it starts under the controlled clock. Its seeded storage is
  // written anew at that load.
  await page.clock.install({ time: evening });
  await page.reload();
  await page.getByText('Signed in: Robin Ferrer').waitFor();
  const heading = (day: string) => page.getByRole('heading', { level: 3, name: day }).waitFor();
  await goTo('schedule');
  await heading('2026-05-31');
  // Also without a node, whose answers redraw the page.
  await page.context().setOffline(true);
  // Fifteen minutes, which takes the page to five past midnight on 1 June.
  await page.clock.fastForward('15:00');
  await heading('2026-06-01');
  await page.getByText('June 2026').waitFor();
  await page.getByRole('button', { name: '+ Add event on this date' }).click();
  const date = page.getByRole('dialog').getByLabel('Date / deadline');
  // A new event must get the new day too, and not the one that was shown when the page was opened.
  assert.equal(await date.inputValue(), '2026-06-01');
  await page.keyboard.press('Escape');
  await page.context().setOffline(false);

  await goTo('overview');
  const upcoming = page.locator('.panel', { hasText: 'Upcoming schedule' }).locator('.row b');
  // Breakfast was seeded after lunch, so this order comes from the times. The rehearsal is over
  // and has to be gone.
  assert.deepEqual(await upcoming.allTextContents(), ['Breakfast', 'Lunch']);

  await goTo('schedule');
  await page.locator('[data-day="2026-06-15"]').click();
  await heading('2026-06-15');
  await page.clock.fastForward('24:00:00');
  // The mark for today shows that the page has noticed the second midnight. Only then does it mean
  // something that the chosen day still stands in the heading.
  await page.locator('[data-day="2026-06-02"][aria-current="date"]').waitFor();
  await heading('2026-06-15');
  assert.deepEqual(faults, []);
});

test('templates become records, sheets and drafts', async () => {
  const member = await foundOrganization('Scouts');
  const purchases = ['Cups', 'Juice'].map((title) => ['shopping', { title }] as const);
  // The member's own organization is also given as scoutGroup, so the page finds it in the list of
  // organizations.
  const { page, faults, goTo } = await openDevice(member, purchases, member.organization);
  const cardOf = (name: string) => page.getByRole('article', { name, exact: true });

  await goTo('templates');
  // The wait for the file starts together with the press, so that a quick download isn't missed.
  const [download] = await Promise.all([
    page.waitForEvent('download'),
    cardOf('Joint shopping list').getByRole('button', { name: 'Export' }).click(),
  ]);
  assert.match(download.suggestedFilename(), /^Wovent-shopping-\d{4}-\d\d-\d\d\.csv$/);
  // Only the end is trimmed: the mark at the start of the file counts as white space in
  // JavaScript, and trimming both ends would remove it before the check below. The three rows are
  // the header, Cups and Juice.
  const rows = (await readFile(await download.path(), 'utf8')).trimEnd().split('\r\n');
  assert.equal(rows.length, 3);
  assert.ok(rows[0]?.startsWith('\ufeff'), 'other programs know the encoding');
  await cardOf('Joint shopping list').getByRole('button', { name: 'New sheet' }).click();
  await noticed(page, /^Spreadsheet created from template/);
  await goTo('templates');
  await cardOf('Meeting minutes').getByRole('button', { name: 'Print blank' }).click();
  await page.getByRole('dialog').getByText('Blank reusable template').waitFor();
  await page.getByRole('dialog').getByRole('button', { name: 'Close' }).click();

  await cardOf('Meeting minutes').getByRole('button', { name: 'Use template' }).click();
  // Using the template leads to the notes without a call of goTo, and the new record is there
  // under the template's name.
  await page.getByRole('heading', { level: 1, name: 'Notes & documents' }).waitFor();
  await cardOf('Meeting minutes').waitFor();

  await goTo('templates');
  await page.getByRole('button', { name: 'Create editable draft' }).first().click();
  const title = page.getByRole('dialog').getByLabel('Title');
  // The draft opens in the editor at once, and its title says that it is a draft.
  assert.match(await title.inputValue(), /^DRAFT · /);
  assert.deepEqual(faults, []);
});
