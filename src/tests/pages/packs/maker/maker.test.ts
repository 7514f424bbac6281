// The maker's pack on a whole node whose operator has entered that organization.

import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { fieldsOf, listOf } from '../../../../public/common/fields.js';
import { folderWith, writeFiles } from '../../../support/folders.js';
import { enterOrganizations } from '../../../support/installation.js';
import { corpusLine, KELVO_ASSIGNMENT, makerRecords } from '../../../support/packs.js';
import { scriptedAdapter } from '../../../support/scripted-model.js';
import { sharedBrowser } from '../../support/browser.js';
import { eventually, openOrganization } from '../../support/organization-pages.js';

const POPULATE = 'Populate KRT employee training';
const IMPORT = 'Import company training and assignments';
const APPROVE = 'Approve 5 reviewed lessons and source maps';

const browser = await sharedBrowser();

/** Opens the maker's organization, in which every employee but Corra has been hired. */
async function openMaker(t: TestContext) {
  const adapter = scriptedAdapter(t);
  const files = await folderWith(t, {
    'legal/Contracts/nda.md': '# Mutual NDA\nMade-up wording',
    'corporate/Manuals/Travel_policy.pdf': '%PDF-1.7 made up',
  });
  const firm = await openOrganization(t, browser, {
    kind: 'corporation',
    settings: {
      WOVENT_VESK_ADAPTER: adapter.path,
      KRT_CORPUS_PATH: join(files, 'corpus.jsonl'),
      KRT_LEGAL_ROOT: join(files, 'legal'),
      KRT_CORPORATE_ROOT: join(files, 'corporate'),
    },
  });
  const { id, node, owner, write } = firm;
  await enterOrganizations(t, node, {
    maker: { id, name: 'Rowing club' },
    soapClient: { id: firm.otherId, name: 'Choir' },
    scoutGroup: { id: randomUUID(), name: 'Scouts' },
  });
  const seeds = makerRecords().filter(([, , { name }]) => name !== 'Corra');
  await write(...seeds.slice(0, 40));
  await write(...seeds.slice(40));
  const idOf = (wanted: string) => seeds.find(([, , { name }]) => name === wanted)?.[1];
  const post = (path: string, body: object) =>
    node.call('POST', `/api/ai/orgs/${id}/${path}`, owner, body);
  const employees = seeds.filter(([type]) => type === 'ai-employee').length;
  // The heading of the fold behind the employees that are always in view. It has this count once all have arrived.
  const othersFold = `${employees - 24} more employees`;
  return { ...firm, adapter, files, idOf, post, othersFold };
}

test('the maker installs its training, approves it, and gets answers with leads', async (t) => {
  const { id, owner, openWindow, records, write, idOf, post, adapter, files, othersFold } =
    await openMaker(t);
  const { page, dialog, press, notice, switchTo } = await openWindow(owner, 'workforce');
  await page.getByText(othersFold).waitFor();
  await press('+ Corra · Document Control AI');
  await dialog.getByText('371 new records ready').waitFor();
  await switchTo('Choir');
  await press(IMPORT);
  await notice('KRT organization owner/admin authorization required');
  await switchTo('Rowing club');

  // Another admin's device writes while this one has no connection.
  const krtTrainingAssignmentKey = `krt-company-workforce-2026-11-19-v1:delivery:${idOf('Yara')}`;
  const relay = `**/api/workspaces/${id}*`;
  await page.route(relay, (route) => route.abort());
  const missed = page.waitForEvent('requestfailed');
  await write([
    'ai-assignment',
    randomUUID(),
    { title: 'From another device', krtTrainingAssignmentKey },
  ]);
  await missed;
  await page.unroute(relay);
  await press(IMPORT);
  await dialog.getByText('Import not completed: Workforce changed during review').waitFor();
  await press('Close');
  await press(POPULATE);
  await press(IMPORT);
  await notice('265 company lessons and 52 assignments saved for review');
  await eventually(async () => (await records('ai-assignment')).length, 53);
  await press(POPULATE);
  await dialog.getByText('This KRT training pack is already present').waitFor();
  await press('Close');

  await press('Review KRT training');
  const checkAll = async (count: number) => {
    for (const section of (await dialog.locator('details').all()).slice(0, count)) {
      if ((await section.getAttribute('open')) === null) await section.locator('summary').click();
      await section.getByRole('checkbox').check();
    }
  };
  await dialog.getByLabel('Choose KRT employee').selectOption('VESK');
  await checkAll(5);
  await press(APPROVE);
  await dialog.getByText('Inspect and check all lessons').waitFor();
  await checkAll(6);
  const lesson = (await records('ai-training')).find(
    ({ values }) => values.employeeName === 'VESK',
  );
  await write(['ai-training', lesson?.id ?? '', { content: 'Rewritten on another device.' }]);
  await write(['ai-assignment', randomUUID(), { title: 'Arrived after it' }]);
  await page.getByText('Arrived after it').first().waitFor({ state: 'attached' });
  await press(APPROVE);
  await dialog.getByText('Rewritten on another device.').waitFor({ state: 'attached' });
  await checkAll(6);
  await press(APPROVE);
  await notice('VESK company teaching approved for scoped retrieval');
  await dialog.getByText('Review state is partially approved or complete').waitFor();
  await eventually(
    async () =>
      (await records('ai-knowledge')).filter(({ values }) => values.approvedForAIAccess).length,
    1,
  );

  const employeeId = idOf('VESK');
  await post('nodes/enroll', { employeeId, scopes: ['ai.reason'] });
  const leads = async () => {
    const reply = await post('execute', {
      employeeId,
      question: 'How long is the retention period?',
    });
    return listOf(reply.krtCompanyReferences).map((lead) => fieldsOf(lead).title);
  };
  assert.deepEqual(await leads(), []);
  await writeFiles(files, { 'corpus.jsonl': corpusLine(id, 'Retention', 'Seven made-up years') });
  assert.deepEqual(await leads(), ['Retention']);
  const request = adapter.calls().at(-1)?.request;
  assert.match(JSON.stringify(request?.evidence), /Role teaching.*Seven made-up years/);
});

test('an admin who loses the role while the import is open writes nothing', async (t) => {
  const { id, node, owner, admin, openWindow, records, othersFold } = await openMaker(t);
  const { page, dialog, press, notice } = await openWindow(admin, 'workforce');
  await page.getByText(othersFold).waitFor();
  await press('+ Corra · Document Control AI');
  await dialog.getByText('371 new records ready').waitFor();
  const { user } = await node.call('GET', '/api/auth/me', admin);
  await node.call('PATCH', `/api/orgs/${id}/members/${String(fieldsOf(user).id)}`, owner, {
    role: 'editor',
  });
  await press(IMPORT);
  await notice('KRT organization owner/admin authorization required');
  assert.deepEqual(await records('ai-training'), []);
});

test('the maker downloads a legal file, and has KELVO scan the installation', async (t) => {
  const { owner, openWindow, records, write, idOf, post } = await openMaker(t);
  const { page, dialog, open, press, notice, download } = await openWindow(owner, 'templates');
  const inspect = (name: string) =>
    page.getByRole('article', { name }).getByText('Inspect source').click();
  await inspect('Mutual NDA');
  await dialog.getByText('Made-up wording').waitFor();
  await press('Save controlled draft (owner-approved copy)');
  await notice('Controlled draft saved: KRT-Legal-Mutual-NDA.json v1');
  await page.keyboard.press('Escape');
  await open('templates');
  await inspect('Travel policy');
  assert.equal(
    String((await download('Download checksum-verified original')).bytes),
    '%PDF-1.7 made up',
  );
  await page.keyboard.press('Escape');

  const grant = { employeeId: idOf('KELVO'), scopes: ['ai.reason', 'tests.fixed'] };
  await assert.rejects(
    post('nodes/enroll', grant),
    /KELVO's registered WOVENT diagnostic assignment/,
  );
  await write([
    'ai-assignment',
    randomUUID(),
    { ...KELVO_ASSIGNMENT, employeeId: grant.employeeId },
  ]);
  await open('workforce');
  await page.getByText(KELVO_ASSIGNMENT.title).first().waitFor({ state: 'attached' });
  await press('Node permissions');
  const access = dialog.locator(`[data-id="${grant.employeeId}"]`);
  await access.getByRole('button', { name: 'Authorize local VESK node' }).click();
  await access.getByText('tests.fixed').waitFor();
  await page.keyboard.press('Escape');
  await press('KELVO · Full Wovent diagnostic');
  await press('Run read-only system scan');
  await dialog
    .getByRole('button', { name: 'Run read-only system scan' })
    .waitFor({ state: 'hidden' });
  await eventually(async () => (await records('ai-worklog')).length, 1);
  const { findings, tests } = fieldsOf((await records('ai-worklog'))[0]?.values.executionReceipt);
  assert.equal(fieldsOf(tests).passed, true);
  assert.deepEqual(
    listOf(findings).map((finding) => fieldsOf(finding).code),
    [
      'IOS_CI_PIPELINE_MISSING',
      'NO_LOCAL_GIT_HISTORY',
      'SHARED_WORKSPACE_KEY',
      'PROFESSIONAL_UNVERIFIED',
    ],
  );
  await press('Review receipt');
  await dialog.getByText('medium · project-root').waitFor();
  await dialog.getByText('Verify authoritative remote branch').waitFor();
});
