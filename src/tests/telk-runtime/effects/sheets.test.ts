import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { test } from 'node:test';
import {
  executeVerifiedSheetAudit,
  verifyStoredSheetAudit,
} from '../../../node-runtime/telk-runtime/effects/sheet-audit-effect.js';
import {
  executeVerifiedSheetPeerReview,
  verifyStoredSheetPeerReview,
} from '../../../node-runtime/telk-runtime/effects/sheet-peer-verification.js';
import { fieldsOf } from '../../../public/common/fields.js';
import { type CheckedWork, openCheckedWork, refusalOf } from '../../support/checked-work.js';

const auditRefusal = refusalOf('TELK_SHEET_EFFECT');
const peerRefusal = refusalOf('TELK_SHEET_PEER');
const NOT_ALLOWED =
  'current approved spreadsheet specialist, manager and pinned assignment required';
const NO_WORKLOG = auditRefusal(422, 'matching signed real sheet worklog missing or altered');

const auditPath = (work: CheckedWork, { graphTaskId }: { readonly graphTaskId: string }) =>
  work.owned('telk-sheet-audits', work.organizationId, `${graphTaskId}.enc.json`);

test('an audit is sealed, signed and proven, and says when its sheet has changed', async (t) => {
  const work = await openCheckedWork(t);
  const audited = await work.audit(await work.sheet({ A1: '6', A2: '=A1*7', A3: '=A1/0' }));
  assert.match(audited.result.response, /1 calculated, 1 unsupported.*\n.*\n- A2: 42\n.*\n- A3: /);
  const text = readFileSync(auditPath(work, audited), 'utf8');
  assert.equal(
    Object.keys(JSON.parse(text)).join(' '),
    'schema organizationId graphTaskId sourceSha256 auditSha256 iv ciphertextSha256 data',
  );

  const stored = await verifyStoredSheetAudit({ ...audited, requester: work.admin });
  assert.deepEqual(
    [stored.employeeId, stored.calculatedFormulas[0]?.computedValue, stored.sourceStillCurrent],
    [work.analyst, 42, true],
  );
  const editor = { ...work.admin, organizationRole: 'editor' } as const;
  await assert.rejects(verifyStoredSheetAudit({ ...audited, requester: editor }), { status: 403 });

  await assert.rejects(executeVerifiedSheetAudit(audited), { code: 'EEXIST' });
  assert.equal(readFileSync(auditPath(work, audited), 'utf8'), text);

  await work.write('cell', { sheetId: audited.sheetId, address: 'B1', value: '1' });
  assert.equal((await verifyStoredSheetAudit(audited)).sourceNeedsRevalidation, true);
});

test('an audit that may not begin leaves no job', async (t) => {
  const work = await openCheckedWork(t);
  const order = await work.pinnedStep(work.analyst, 'sheet', await work.sheet());
  const accountant = await work.hire('accountant', 'sheet.audit');
  const cases = [
    [
      { ...order, requester: work.admin },
      auditRefusal(403, 'current owner-authorized sheet audit required'),
    ],
    [{ ...order, employeeId: work.peer }, { message: /not enrolled/ }],
    [
      await work.pinnedStep(accountant, 'sheet', order.sourceContext.sourceId),
      auditRefusal(403, NOT_ALLOWED),
    ],
    [
      await work.pinnedStep(work.analyst, 'sheet', await work.sheet({ A1: '1' })),
      auditRefusal(422, 'at least two authenticated cells required'),
    ],
  ] as const;
  for (const [refused, error] of cases) {
    await assert.rejects(executeVerifiedSheetAudit(refused), error);
  }
  assert.deepEqual(await work.jobs(), []);
});

test('what changes while an audit is written stops its signature and removes it', async (t) => {
  const work = await openCheckedWork(t);
  const cases = [
    [
      (sheetId: string) => work.write('sheet', { title: 'Other costs' }, sheetId),
      auditRefusal(409, 'source spreadsheet changed or lost authenticated scope; replan'),
    ],
    [work.stop, auditRefusal(409, 'OWNER_STOP: audit cannot be signed')],
    [
      () => work.write('ai-employee', { workflowAutonomyEnabled: false }, work.managerId),
      auditRefusal(403, NOT_ALLOWED),
    ],
  ] as const;
  for (const [meanwhile, error] of cases) {
    const order = await work.pinnedStep(work.analyst, 'sheet', await work.sheet());
    const begin: typeof order.authority.begin = async (job) => {
      await meanwhile(order.sourceContext.sourceId);
      return order.authority.begin(job);
    };
    const authority = { ...order.authority, begin };
    await assert.rejects(executeVerifiedSheetAudit({ ...order, authority }), error);
    assert.equal(existsSync(auditPath(work, order)), false);
    assert.equal((await work.jobs()).at(-1)?.status, 'failed');
  }
});

test('a signed audit stays whatever fails later, and needs its one true worklog', async (t) => {
  const work = await openCheckedWork(t);
  const order = await work.pinnedStep(work.analyst, 'sheet', await work.sheet());
  const authority = { ...order.authority, verifySigned: () => Promise.reject(new Error('Broken')) };
  await assert.rejects(executeVerifiedSheetAudit({ ...order, authority }), /Broken/);
  await assert.rejects(verifyStoredSheetAudit(order), NO_WORKLOG);

  const [audited, other] = [await work.audit(), await work.audit()];
  const worklog = (await work.record('ai-worklog', audited.worklogId))?.values ?? {};
  const { receipt, signature } = other.result.nodeSignedReceipt;
  for (const [forged, error] of [
    [
      { nodeReceipt: receipt, nodeReceiptSignature: signature, nodeTaskId: receipt.taskId },
      auditRefusal(422, 'encrypted sheet audit bytes disagree with signed specialist result'),
    ],
    [
      { nodeReceipt: { ...fieldsOf(worklog.nodeReceipt), requestedBy: work.adminId } },
      { message: 'Node signature does not verify' },
    ],
    [
      { nodeTaskId: randomUUID() },
      auditRefusal(422, 'persisted worklog signature does not verify'),
    ],
  ] as const) {
    await work.write('ai-worklog', { ...worklog, ...forged }, audited.worklogId);
    await assert.rejects(verifyStoredSheetAudit(audited), error);
  }
  await work.write('ai-worklog', worklog, audited.worklogId);
  await verifyStoredSheetAudit(audited);
  await work.write('ai-worklog', worklog);
  await assert.rejects(verifyStoredSheetAudit(audited), NO_WORKLOG);
});

test('an audit gets one peer review, which holds while reviewer and sheet do', async (t) => {
  const work = await openCheckedWork(t);
  const audited = await work.audit();
  const review = (reviewerEmployeeId: string) =>
    executeVerifiedSheetPeerReview({ ...audited, reviewerEmployeeId });
  await assert.rejects(
    review(work.analyst),
    peerRefusal(403, 'a specialist cannot independently review its own work'),
  );
  await assert.rejects(
    review(await work.hire('accountant', 'sheet.verify')),
    peerRefusal(403, 'current second analytical specialist required'),
  );
  await work.stop();
  await assert.rejects(review(work.peer), { message: /owner STOP prevents/ });
  await work.resume();

  const [first, second] = await Promise.all([review(work.peer), review(work.peer)]);
  assert.deepEqual([first.idempotentReplay, first.mathematicallyCrossChecked], [false, true]);
  assert.deepEqual(second, { ...first, idempotentReplay: true });
  assert.equal((await work.jobs()).filter(({ mode }) => mode === 'sheet-peer-verify').length, 1);
  await work.stop();
  assert.deepEqual(await review(work.peer), second);
  await assert.rejects(
    review(await work.hire('data-analyst', 'sheet.verify')),
    peerRefusal(409, 'audit already reviewed by a different specialist'),
  );

  await work.write('sheet', { title: 'Other costs' }, audited.sheetId);
  await assert.rejects(
    verifyStoredSheetPeerReview(audited),
    peerRefusal(409, 'source sheet changed; a new independent audit is required'),
  );
  await work.write('ai-employee', { executionState: 'revoked' }, work.peer);
  await assert.rejects(
    verifyStoredSheetPeerReview(audited),
    peerRefusal(409, 'peer specialist no longer active'),
  );
});

test('no peer review is stored when the engines disagree or the grant ends meanwhile', async (t) => {
  const work = await openCheckedWork(t);
  const reviewerEmployeeId = work.peer;
  const doubtful = await work.audit(await work.sheet({ A1: '3', A2: '=SUM(A1,)' }));
  await assert.rejects(
    executeVerifiedSheetPeerReview({ ...doubtful, reviewerEmployeeId }),
    /partitions/,
  );

  const audited = await work.audit();
  const begin: typeof audited.authority.begin = async (order) => {
    const job = await audited.authority.begin(order);
    await work.grant(work.peer);
    return job;
  };
  const authority = { ...audited.authority, begin };
  await assert.rejects(
    executeVerifiedSheetPeerReview({ ...audited, authority, reviewerEmployeeId }),
    {
      status: 403,
    },
  );
  assert.equal(existsSync(work.owned('telk-sheet-peer-reviews')), false);
});
