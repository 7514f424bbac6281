// The soap client's pack on a whole node whose operator has entered that organization.

import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { Route } from 'playwright-core';
import { fieldsOf } from '../../../../public/common/fields.js';
import { textOf } from '../../../../public/common/text.js';
import { writeFiles } from '../../../support/folders.js';
import { enterOrganizations } from '../../../support/installation.js';
import { MANUAL_DIGESTS } from '../../../support/packs.js';
import { sharedBrowser } from '../../support/browser.js';
import { eventually, openOrganization } from '../../support/organization-pages.js';

const POPULATE = 'Populate Fernwick AI workforce';
const SAVE_WORKFORCE = 'Save company workforce drafts';
const VALIDATE = 'Validate selected scent formulas';
const SAVE_SCENT = 'Save validated R&D draft to company notes';

const browser = await sharedBrowser();

async function openClient(t: TestContext) {
  const firm = await openOrganization(t, browser, { kind: 'business' });
  const soapClient = { id: firm.id, name: 'Rowing club' };
  const root = await enterOrganizations(t, firm.node, { soapClient });
  const enterDigests = () =>
    writeFiles(root, {
      'public/organizations.json': JSON.stringify({
        soapClient: { ...soapClient, manualDigests: MANUAL_DIGESTS },
      }),
    });
  return { ...firm, enterDigests };
}

test('with nothing configured no pack is offered or loaded', async (t) => {
  const { owner, openWindow } = await openOrganization(t, browser, { kind: 'corporation' });
  const loaded: string[] = [];
  const { page } = await openWindow(owner, 'workforce', async (opened) =>
    opened.on('request', (request) => void loaded.push(new URL(request.url()).pathname)),
  );
  await page.getByRole('button', { name: 'Assign work' }).first().waitFor();
  assert.equal(
    await page
      .getByRole('button', { name: /KRT|Fernwick|Soap formula|Three-scent|\+ Corra/ })
      .count(),
    0,
  );
  assert.deepEqual(loaded.filter((path) => path.startsWith('/packs/')).sort(), [
    '/packs/maker/pack-ids.js',
    '/packs/workforce-packs.js',
  ]);
});

test('the client calculates a recipe, and saves only a scent that was validated as it stands', async (t) => {
  const { owner, openWindow, records } = await openClient(t);
  const { page, dialog, press, notice, switchTo } = await openWindow(owner, 'workforce');
  const output = async (button: string) => {
    await press(button);
    return textOf(await dialog.locator('.output').textContent());
  };

  await press('Soap formula R&D calculator');
  const oils = dialog.getByLabel('Oil weights — single');
  await oils.fill('Olive | 600 | 0.135 | Sheet 1 |\n\nCoconut | 250 | 0.183');
  await dialog.getByLabel('Superfat').fill('5');
  await dialog.getByLabel('Alkali supplier purity').fill('97');
  await dialog.getByLabel('Alkali solution concentration').fill('33');
  await dialog.locator('[name="batchCount"]').selectOption('3');
  assert.match(
    await output('Calculate R&D estimate'),
    /^Research calculation blocked: Oil line 2:/,
  );
  await oils.fill(
    'Olive | 600 | 0.135 | Sheet 1 |\nCoconut | 250 | 0.183 | Sheet 2\nShea | 150 | 0.128 | Sheet 3',
  );
  const recipe = fieldsOf(JSON.parse(await output('Calculate R&D estimate')));
  assert.deepEqual(
    [recipe.actualAlkaliToWeighGrams, recipe.waterToWeighGrams],
    [428.8222, 870.6389],
  );
  await oils.fill('Olive | 1000 | 0.135 | Sheet 1');
  assert.equal(await dialog.locator('.output').textContent(), '', 'No alkali for other oils');
  await press('Close calculation');
  await eventually(() => page.locator('.research-dialog').count(), 0);

  await press('Three-scent formulation · 75 g cap');
  const save = dialog.getByRole('button', { name: SAVE_SCENT });
  assert.match(await output(VALIDATE), /"totalFragranceG": 75,/);
  await dialog.getByLabel('Components — Name').nth(1).fill('Cedar | 12');
  assert.ok(await save.isDisabled());
  assert.match(await output(VALIDATE), /rejected: Scent 2 component 1: expected Name/);
  await dialog.getByLabel('Soap batch count').selectOption('1');
  assert.equal(await dialog.getByRole('group').count(), 1);
  assert.match(await output(VALIDATE), /"totalFragranceG": 25,/);

  await switchTo('Choir');
  await save.click();
  await notice('A valid current company formulation is required');
  await switchTo('Rowing club');
  await save.click();
  await notice('Scent draft saved to Fernwick company notes for qualified review');
  await eventually(
    async () =>
      (await records('note')).map(({ values }) => [
        values.templateReference,
        fieldsOf(JSON.parse(textOf(values.body))).batchCount,
      ]),
    [['fw-cos-21', 1]],
  );
});

test('the client installs its workforce once, around the manager that it has', async (t) => {
  const { owner, openWindow, records, enterDigests } = await openClient(t);
  const { page, dialog, open, press, notice, switchTo } = await openWindow(owner, 'workforce');
  await eventually(async () => (await records('ai-employee')).length, 1);
  await press(POPULATE);
  await dialog.getByText(/evidence is missing for 01_USER_MANUAL.md.*"manualDigests"/).waitFor();

  await enterDigests();
  await page.reload();
  await page.locator('#workspaceSelect option').first().waitFor({ state: 'attached' });
  await open('workforce');
  await page.getByText('Organization AI Manager').first().waitFor();
  await press(POPULATE);
  await dialog.getByText('45 distinct roles · 359 new').waitFor();
  await switchTo('Choir');
  await press(SAVE_WORKFORCE);
  await notice('Current Fernwick organization admin authorization required');
  await switchTo('Rowing club');

  // The node is slow to confirm the role, so the owner gives up and tries again.
  const held: Route[] = [];
  let isSlow = true;
  await page.route('**/api/auth/me', (route) => (isSlow ? held.push(route) : route.continue()));
  await press(SAVE_WORKFORCE);
  await press('Close');
  await press(POPULATE);
  await press(SAVE_WORKFORCE);
  await eventually(async () => held.length >= 2, true);
  isSlow = false;
  await Promise.all(held.map((route) => route.continue()));
  await notice('Fernwick company workforce saved; all lessons require review');
  await eventually(async () => (await records('ai-assignment')).length, 45);
  assert.equal((await records('ai-employee')).length, 45);

  await press(POPULATE);
  await dialog.getByText('No new records needed').waitFor();
  assert.equal(await dialog.getByRole('button', { name: SAVE_WORKFORCE }).count(), 0);
});
