import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { type TestContext, test } from 'node:test';
import {
  openFile,
  sealFile,
} from '../../../node-runtime/telk-runtime/effects/shared/sealed-file.js';
import { SEALED_STORES } from '../../../node-runtime/telk-runtime/effects/shared/sealed-stores.js';
import { ADVICE, openCheckedWork, refusalOf } from '../../support/checked-work.js';

const refusal = refusalOf('TELK_EXPERIENCE');

async function openLessons(t: TestContext) {
  const work = await openCheckedWork(t);
  const { experience, services } = work;
  const sheetId = await work.sheet();
  return {
    ...work,
    worklog: async () => (await work.audit(sheetId)).worklogId,
    revoke: (experienceId: string) => experience.revoke({ ...services, experienceId }),
    async lessons(question = '', employeeId = work.analyst) {
      const { evidence } = await experience.retrieve({ ...services, employeeId, question });
      return evidence.map(({ content }) => content);
    },
  };
}

test('a lesson is specific, harmless and about signed work', async (t) => {
  const { worklog, teach, write, record, experience, services, peer } = await openLessons(t);
  const worklogId = await worklog();
  for (const lesson of [
    'x'.repeat(29).padEnd(40),
    ADVICE.padEnd(1401),
    `${ADVICE} See PAYROLL.`,
    `${ADVICE} Ask _ben@example.org_.`,
    `${ADVICE} It is __confidential__.`,
    `${ADVICE}\u0007`,
  ]) {
    await assert.rejects(teach(worklogId, lesson), { status: 400, message: /lesson invalid/ });
  }
  await assert.rejects(teach(worklogId, ADVICE, 'fine'), /verdict required/);
  const order = { ...services, worklogId, verdict: 'accepted', lesson: ADVICE };
  await assert.rejects(
    experience.record({ ...order, sourceReference: 'A secret' }),
    /reference invalid/,
  );

  const values = (await record('ai-worklog', worklogId))?.values ?? {};
  const theirs = {
    employeeId: peer,
    nodeReceipt: { ...(values.nodeReceipt as object), employeeId: peer },
  };
  for (const [forged, message] of [
    [{ mode: 'owner-approved-supervised-queue' }, /no authentic internal/],
    [{ employeeId: peer }, /no authentic internal/],
    [theirs, /signature does not verify/],
  ] as const) {
    await assert.rejects(teach(await write('ai-worklog', { ...values, ...forged })), message);
  }
  assert.equal((await experience.status(services)).total, 0);
});

test('a worklog has one lesson at a time, and revoking makes room for another', async (t) => {
  const { worklog, teach, revoke, lessons, experience, services } = await openLessons(t);
  const worklogId = await worklog();
  const [{ experienceId }] = await Promise.all([
    teach(worklogId),
    assert.rejects(
      teach(worklogId),
      refusal(409, 'worklog already reviewed; revoke before correction'),
    ),
  ]);
  await revoke(experienceId);
  await revoke(experienceId);
  await assert.rejects(revoke(randomUUID()), { status: 404 });
  assert.equal((await teach(worklogId, ADVICE, 'rejected')).retrievalEligible, false);
  assert.deepEqual(await lessons(), []);
  const { total, active, rejected, reviewed } = await experience.status(services);
  assert.deepEqual([total, active, rejected], [2, 1, 1]);
  assert.deepEqual(
    reviewed.map(({ revoked }) => revoked),
    [true, false],
  );
});

test('lessons reach their own employee, the fitting first, while reviewer and work hold', async (t) => {
  const work = await openLessons(t);
  const { worklog, teach, lessons } = work;
  const totals = 'Compare all totals with the bank\tstatement.\nAdd VAT.';
  const headings = 'Give every column of this work a heading.';
  const first = await worklog();
  await teach(first, totals);
  const order = { ...work.services, requester: work.admin, verdict: 'accepted', lesson: headings };
  await work.experience.record({ ...order, worklogId: await worklog() });
  assert.deepEqual(await lessons(), [headings, totals]);
  assert.deepEqual(await lessons('Does this work TOTAL up?'), [totals, headings]);
  assert.deepEqual(await lessons('And the VAT?'), [totals, headings]);
  assert.deepEqual(await lessons('', work.peer), []);

  const unused = async () =>
    (await work.experience.status(work.services)).reviewed.flatMap(
      ({ unusedLesson }) => unusedLesson ?? [],
    );
  assert.deepEqual(await unused(), []);
  await work.setAdminRole('editor');
  assert.deepEqual(await lessons(), [totals]);
  assert.deepEqual(await unused(), [headings]);
  await work.write('ai-worklog', { executionNodeSigned: false }, first);
  assert.deepEqual(await lessons(), []);
});

test('a full ledger of long lessons takes no more, but is read and can be revoked from', async (t) => {
  const work = await openLessons(t);
  const { worklog, teach, revoke, lessons, owned, experience, services, organizationId } = work;
  const { experienceId } = await teach(await worklog(), '船'.repeat(1400));
  const store = SEALED_STORES.lessons;
  const path = owned(store.folder, `${organizationId}.enc.json`);
  const { key } = await services.loadOrganization(organizationId);
  const wording = { refuse: Error, identity: 'identity', content: 'content' };
  const file = JSON.parse(readFileSync(path, 'utf8')) as Record<string, unknown>;
  const [record] = openFile(store, key, { organizationId }, file, wording).records;
  const records = [record, ...Array.from({ length: 999 }, () => ({ ...record, id: randomUUID() }))];
  writeFileSync(path, JSON.stringify(sealFile(store, key, JSON.stringify(records), file)));

  await assert.rejects(
    teach(await worklog()),
    refusal(429, 'organization experience capacity reached'),
  );
  assert.equal((await lessons()).length, 3);
  const isListed = async () =>
    (await experience.status(services)).reviewed.some((each) => each.experienceId === experienceId);
  assert.equal(await isListed(), true);
  await revoke(experienceId);
  assert.equal(await isListed(), false);
});
