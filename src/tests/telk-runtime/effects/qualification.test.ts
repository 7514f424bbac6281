import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { test } from 'node:test';
import { sha256Hex } from '../../../node-runtime/common/digests.js';
import { openDocumentFiles } from '../../../node-runtime/documents/document-store/files.js';
import { fieldsOf } from '../../../public/common/fields.js';
import { acceptance, FINDINGS, openCheckedWork, refusalOf } from '../../support/checked-work.js';

const analystRefusal = refusalOf('TELK_SHEET_QUALIFICATION');
const corraRefusal = refusalOf('CORRA_INDEPENDENT_REVIEW');
const REJECTED = { decision: 'rejected' };

test('the requester never assesses their own work, whatever they push', async (t) => {
  const work = await openCheckedWork(t);
  const asOwner = { organizationId: work.organizationId, reviewerUserId: work.ownerId };
  for (const [service, done] of [
    [work.analysts, await work.verifiedAudit()],
    [work.controllers, await work.qualifiedDraft()],
  ] as const) {
    const review = acceptance(await service.inspect({ ...done, ...work.asAdmin }));
    const asRequester = () => service.evaluate({ ...review, ...asOwner });
    await assert.rejects(asRequester(), { status: 403, message: /distinct from|independent from/ });

    const values = (await work.record('ai-worklog', done.worklogId))?.values ?? {};
    const somebodyElse = { requestedBy: { userId: work.adminId } };
    await work.write('ai-worklog', somebodyElse, done.worklogId);
    await assert.rejects(asRequester(), { status: 403 });

    // Hides the genuine worklog and adds one whose invented receipt names somebody else.
    await work.write('ai-worklog', { executionNodeSigned: false }, done.worklogId);
    await work.write('ai-worklog', {
      ...values,
      nodeReceipt: { ...fieldsOf(values.nodeReceipt), requestedBy: work.adminId },
      verifiedSheetAuditReceipt: {
        auditSha256: fieldsOf(values.verifiedSheetAuditReceipt).auditSha256,
      },
    });
    await assert.rejects(asRequester(), /distinct from|no actual independently signed/);
  }
});

test('an assessment is complete, harmless and about the evidence that was shown', async (t) => {
  const work = await openCheckedWork(t);
  const audit = await work.verifiedAudit();
  const { criterionDecisions: passed } = acceptance(
    await work.analysts.inspect({ ...audit, ...work.asAdmin }),
  );
  const unseen = passed.map(({ criterion }) => ({ criterion, decision: 'not-observed' }));
  for (const [changed, status, message] of [
    [{ notes: ` ${'x'.repeat(59)} ` }, 400, /substantive findings/],
    [{ notes: 'x'.repeat(1201) }, 400, /substantive findings/],
    [{ notes: `${FINDINGS} A sin.` }, 400, /substantive findings/],
    [{ employeeId: work.corra }, 403, /valid analytical role/],
    [{ scenarioId: 'easy' }, 400, /known role-specific/],
    [{ criterionDecisions: undefined }, 422, /must be assessed/],
    [{ criterionDecisions: passed.toReversed() }, 422, /must be assessed/],
    [{ criterionDecisions: unseen }, 422, /incomplete professional criteria/],
    [{ evidenceSha256: sha256Hex('other') }, 409, /evidence changed/],
    [{ reviewerUserId: randomUUID() }, 403, /no longer registered/],
  ] as const) {
    await assert.rejects(work.assess(audit, 0, changed), { status, message });
  }
  await assert.rejects(work.assess(await work.audit()), { code: 'ENOENT' });

  const notes = `${FINDINGS} No credentials.`;
  const outcomes = await Promise.allSettled([1, 2].map(() => work.assess(audit, 0, { notes })));
  assert.deepEqual(outcomes.map(({ status }) => status).sort(), ['fulfilled', 'rejected']);
  await assert.rejects(work.assess(audit, 1, REJECTED), /cannot be reviewed twice/);
});

test('an analyst needs three scenarios on three sound sheets that stay as they were', async (t) => {
  const work = await openCheckedWork(t);
  async function counts() {
    const status = await work.analysts.status({
      ...work.asAdmin,
      reviewerUserId: work.ownerId,
      employeeId: work.analyst,
    });
    return [
      status.acceptedDistinctHumanReviewedScenarios,
      status.authenticatedRealArtifactReviews,
      status.invalidatedOrUnverifiableReviews,
      status.technicallyReviewedAllScenarios,
    ];
  }
  assert.deepEqual(await counts(), [0, 0, 0, false]);
  const first = await work.verifiedAudit();
  await work.assess(first);

  const faulty = await work.verifiedAudit(await work.sheet({ A1: '1', A2: '=A1/0' }));
  await assert.rejects(
    work.assess(faulty, 1),
    analystRefusal(422, 'cannot accept unresolved sampled formula errors'),
  );
  await work.assess(faulty, 0, REJECTED);
  await assert.rejects(
    work.assess(await work.verifiedAudit(first.sheetId), 1),
    analystRefusal(409, 'different scenarios require distinct real source sheets'),
  );
  const second = await work.verifiedAudit();
  await assert.rejects(work.assess(second, 0), /scenario already has an accepted/);
  await work.assess(second, 1);
  await work.assess(await work.verifiedAudit(), 2);
  assert.deepEqual(await counts(), [3, 4, 0, true]);

  await work.write('sheet', { title: 'Other costs' }, first.sheetId);
  assert.deepEqual(await counts(), [2, 3, 1, false]);
  await work.setAdminRole('editor');
  assert.deepEqual(await counts(), [0, 0, 4, false]);
  await work.setAdminRole('admin');
  assert.deepEqual(await counts(), [2, 3, 1, false]);
  await work.write('ai-employee', { executionState: 'revoked' }, work.analyst);
  assert.deepEqual(await counts(), [0, 0, 4, false]);
  await assert.rejects(work.analysts.status({ ...work.asAdmin, employeeId: work.corra }), {
    status: 404,
  });
});

test('Corra’s accepted scenario is closed, and counts while source and document hold', async (t) => {
  const work = await openCheckedWork(t);
  const { organizationId } = work;
  const [rejected, accepted, third] = [
    await work.qualifiedDraft(),
    await work.qualifiedDraft(),
    await work.qualifiedDraft(),
  ];
  await work.assess(rejected, 0, REJECTED);
  await assert.rejects(work.assess(accepted, 0, { evidenceSha256: sha256Hex('other') }), {
    status: 422,
  });
  await work.assess(accepted, 0);
  await assert.rejects(
    work.assess(third, 0, REJECTED),
    corraRefusal(409, 'the assessment scenario has already been accepted'),
  );
  await work.assess(third, 1);
  async function counts() {
    const status = await work.controllers.status({ ...work.asAdmin, employeeId: work.corra });
    return [status.acceptedHumanReviewedScenarios, status.invalidatedOrUnverifiableReviews];
  }
  assert.deepEqual(await counts(), [2, 0]);

  const files = openDocumentFiles(work.root);
  writeFileSync(files.ciphertextPath(organizationId, rejected.documentId), 'x');
  await assert.rejects(work.assess(rejected), corraRefusal(409, 'artifact ciphertext was altered'));
  await work.write('ai-knowledge', { reviewState: 'pending' }, accepted.sourceId);
  await assert.rejects(work.assess(accepted), /source was revoked or modified/);
  assert.deepEqual(await counts(), [1, 2]);
  const register = await files.readIndex(organizationId);
  const inReview = register.map((entry) => Object.assign({}, entry, { lifecycle: 'in-review' }));
  await files.writeIndex(organizationId, inReview);
  await assert.rejects(work.assess(third), /metadata changed or disappeared/);
  assert.deepEqual(await counts(), [0, 3]);
});
