import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { type TestContext, test } from 'node:test';
import { sha256Hex } from '../../../node-runtime/common/digests.js';
import { openDocumentFiles } from '../../../node-runtime/documents/document-store/files.js';
import {
  qualifyCorraRealArtifact,
  readVESKTechnicalQualificationStatus,
} from '../../../node-runtime/telk-runtime/effects/corra-real-artifact-qualification.js';
import {
  createTELKEffectResult,
  validateTELKEffectResult,
} from '../../../node-runtime/telk-runtime/effects/effect-result.js';
import { createSpecialistToolRouter } from '../../../node-runtime/telk-specialist-tools/specialist-tool-router.js';
import { openCheckedWork, refusalOf, SOURCE } from '../../support/checked-work.js';

const hostRefusal = refusalOf('TELK_EFFECT_HOST');
const artifactRefusal = refusalOf('CORRA_REAL_ARTIFACT_QUALIFICATION');
const NOT_APPROVED = hostRefusal(403, 'source is not approved for this employee and organization');

async function openDocuments(t: TestContext) {
  const work = await openCheckedWork(t);
  const step = await work.documentStep();
  const files = openDocumentFiles(work.root);
  const text = { title: 'Boat care', draftText: SOURCE };
  const register = () => files.readIndex(work.organizationId);
  return {
    ...work,
    step,
    register,
    draft: (changed: object = {}) =>
      work.host.execute({ ...step, ...text, capability: 'document.draft', ...changed }),
    verify: async () =>
      (await work.host.execute({ ...step, capability: 'document.verify' })).toolReceipt,
    spoil: (id: string) =>
      writeFileSync(files.ciphertextPath(work.organizationId, id), 'x'.repeat(40)),
    moveToReview: async () =>
      files.writeIndex(
        work.organizationId,
        (await register()).map((entry) => Object.assign({}, entry, { lifecycle: 'in-review' })),
      ),
  };
}

test('a task’s draft is stored once, whatever its title and however often it is asked for', async (t) => {
  const { draft, register, jobs, adminId, moveToReview } = await openDocuments(t);
  const title = ' Café: 100% of the records ';
  const both = await Promise.all([draft({ title }), draft({ title })]);
  assert.deepEqual(
    both.map(({ toolReceipt }) => toolReceipt.replayed).toSorted((a, b) => +a - +b),
    [false, true],
  );
  assert.deepEqual(
    (await register()).map(({ name }) => name),
    ['Caf\u00e9_ 100_ of the records.json'],
  );
  assert.deepEqual(
    (await jobs()).map(({ status }) => status),
    ['review-required', 'review-required'],
  );

  for (const changed of [
    { draftText: `${SOURCE}!` },
    { title: 'Other' },
    { actorUserId: adminId },
  ]) {
    await assert.rejects(draft({ title, ...changed }), {
      status: 409,
      message: 'Same task ID cannot modify an existing controlled draft',
    });
  }
  await moveToReview();
  await assert.rejects(draft({ title }), { message: /metadata failed verification/ });
  assert.equal((await draft({ taskId: undefined })).toolReceipt.version, 2);
});

test('a title or text that the tool refuses closes the job as failed and stores nothing', async (t) => {
  const { draft, register, jobs } = await openDocuments(t);
  const cases = [
    [{ title: ' Boat ' }, 400, /title/],
    [{ title: 'Boat\ncare' }, 400, /title/],
    [{ title: 'Boat care \ud83d' }, 400, /title/],
    [{ title: 12_345 }, 400, /title/],
    [{ draftText: `${'é'.repeat(8000)}x` }, 400, /bounded meaningful text/],
    [{ draftText: `${SOURCE} 0x12345678` }, 422, /fabricated/],
  ] as const;
  for (const [changed, status, message] of cases) {
    await assert.rejects(draft(changed), { status, message });
  }
  assert.deepEqual(
    (await jobs()).map(({ status }) => status),
    cases.map(() => 'failed'),
  );
  assert.deepEqual(await register(), []);
  await draft({ draftText: `0x1234567 0x${'a'.repeat(64)} `.padEnd(16_000, 'x') });
});

test('without manager, assignment, grant and approved source no job begins', async (t) => {
  const { draft, step, write, record, grant, jobs, corra, peer, managerId } =
    await openDocuments(t);
  const invalid = hostRefusal(400, 'invalid typed TELK document effect');
  const unassigned = hostRefusal(403, 'VESK manager and assigned specialist required');
  await assert.rejects(draft({ capability: 'soap.calculate' }), invalid);
  await assert.rejects(draft({ taskId: '../x' }), invalid);
  await assert.rejects(draft({ sourceSha256: 'abc' }), { message: /real organization source/ });
  await assert.rejects(draft({ employeeId: peer }), unassigned);
  const source = (await record('ai-knowledge', step.sourceId))?.values;
  for (const changed of [
    { employeeId: peer },
    { content: 'Edited' },
    { classification: 'confidential' },
  ]) {
    const sourceId = await write('ai-knowledge', { ...source, ...changed });
    await assert.rejects(draft({ sourceId }), NOT_APPROVED);
  }
  await grant(corra, 'document.verify');
  await assert.rejects(draft(), { message: /not enrolled/ });
  await write('ai-employee', { executionState: 'revoked' }, managerId);
  await assert.rejects(draft(), unassigned);
  assert.deepEqual(await jobs(), []);
});

test('a source whose approval ends after the job has begun is not drafted from', async (t) => {
  const { draft, step, write, register, services } = await openDocuments(t);
  const { begin } = services.authority;
  t.mock.method(services.authority, 'begin', async (order: Parameters<typeof begin>[0]) => {
    await write('ai-knowledge', { reviewState: 'revoked' }, step.sourceId);
    return begin(order);
  });
  await assert.rejects(draft(), NOT_APPROVED);
  assert.deepEqual(await register(), []);
});

test('a verification names the versions that are damaged or of another source', async (t) => {
  const { draft, verify, spoil, step, write, record } = await openDocuments(t);
  assert.deepEqual((await verify()).issues, [
    'No controlled document versions exist for this source',
  ]);
  const first = await draft();
  await draft({ taskId: randomUUID() });
  assert.equal((await verify()).integrityPassed, true);

  spoil(first.toolReceipt.documentId);
  const { issues, versions } = await verify();
  assert.deepEqual(issues, ['v1: Encrypted source could not be authenticated or decrypted']);
  assert.deepEqual(
    versions.map(({ integrityPassed }) => integrityPassed),
    [false, true],
  );

  const content = `${SOURCE} So are the oars.`;
  const { values } = (await record('ai-knowledge', step.sourceId)) ?? {};
  Object.assign(step, { sourceSha256: sha256Hex(content) });
  await write(
    'ai-knowledge',
    { ...values, content, sourceSha256: step.sourceSha256 },
    step.sourceId,
  );
  assert.match(String((await verify()).issues[1]), /^v2: Source identity/);
});

test('an effect’s result binds its task and both receipts', async (t) => {
  const { draft, step } = await openDocuments(t);
  const { task, result, toolReceipt, nodeSignedReceipt: nodeReceipt } = await draft();
  assert.deepEqual([result.state, result.ownerApprovalStillRequired], ['draft-written', true]);
  assert.equal(validateTELKEffectResult(result, task), true);
  for (const changed of [
    { extra: 1 },
    { state: 'integrity-reviewed' },
    { completedAt: undefined },
  ]) {
    assert.throws(
      () => validateTELKEffectResult({ ...result, ...changed }, task),
      /binding mismatch/,
    );
  }
  const idle = { ...nodeReceipt, receipt: { ...nodeReceipt.receipt, localEffectsExecuted: false } };
  for (const [changed, message] of [
    [{ task: step.portableTask }, /unsupported typed effect capability/],
    [{ completedAt: '2999-01-01T00:00:00.000Z' }, /expired or future task/],
    [{ toolReceipt: { ...toolReceipt, taskId: randomUUID() } }, /does not match authorized task/],
    [{ nodeReceipt: idle }, /signed host effect receipt missing/],
  ] as const) {
    assert.throws(
      () => createTELKEffectResult({ task, toolReceipt, nodeReceipt, ...changed }),
      message,
    );
  }
});

test('the router goes by template or explicit approval, and believes no other receipt', async (t) => {
  const { services, corra: employeeId } = await openCheckedWork(t);
  const { organizationId, requester } = services;
  const ids = { organizationId, employeeId };
  const claims = {
    ...ids,
    schema: 'wovent.telk.corra-document-effect.v1',
    ownerApprovalRequired: false,
  };
  const tool = async () => claims as never;
  const run = (capability: string, employee: object, payload: object = {}) =>
    createSpecialistToolRouter({
      resolveTrustedEmployee: () => ({ id: employeeId, organizationId, ...employee }),
      corraDocumentAction: { draft: tool, verifySource: tool },
    }).execute({ ...ids, capability, requester, payload: { ...ids, requester, ...payload } });
  const controller = { templateId: 'document-controller' };
  const engineer = { templateId: 'manufacturing--manufacturing-engineer' };
  const custom = {
    templateId: 'custom',
    toolProfile: 'document-control',
    ownerApprovedTools: true,
    approvedCapabilities: ['document.draft'],
  };
  for (const [capability, employee, message, payload] of [
    ['shell.run', controller, /Unregistered/],
    ['document.draft', controller, /does not belong/, { employeeId: randomUUID() }],
    ['document.draft', { ...controller, executionState: 'revoked' }, /invalid or revoked/],
    ['document.draft', custom, /Unverified specialist tool effect receipt/],
    ['document.verify', custom, /no approved document-control profile/],
    ['document.draft', { ...custom, ownerApprovedTools: 'true' }, /no approved document-control/],
    ['soap.scent-plan', engineer, /no approved soap-formulation profile/],
    ['soap.calculate', engineer, /provider is not connected/],
    ['soap.production-assess', engineer, /controller is not configured/],
  ] as const) {
    await assert.rejects(run(capability, employee, payload), message);
  }
});

test('evidence is written only of what the store really holds', async (t) => {
  const work = await openDocuments(t);
  const [artifact, other] = [await work.storedDraft(), await work.storedDraft()];
  const { draftEffect } = artifact;
  const { nodeSignedReceipt } = draftEffect;
  const forged = { ...nodeSignedReceipt, signature: other.draftEffect.nodeSignedReceipt.signature };
  const reworded = { ...draftEffect.toolReceipt, plaintextSha256: sha256Hex('another text') };
  for (const [changed, message] of [
    [{ assignmentId: randomUUID() }, /approved source are not bound/],
    [{ draftEffect: artifact.verificationEffect }, /missing real signed document-draft operation/],
    [{ draftEffect: { ...draftEffect, nodeSignedReceipt: forged } }, /signature does not verify/],
    [{ verificationEffect: other.verificationEffect }, /independent check disagree/],
    [{ draftEffect: { ...draftEffect, toolReceipt: reworded } }, /not the authentic/],
  ] as const) {
    await assert.rejects(qualifyCorraRealArtifact(Object.assign({}, artifact, changed)), message);
  }
  work.spoil(artifact.documentId);
  await assert.rejects(
    qualifyCorraRealArtifact(artifact),
    artifactRefusal(422, 'stored document bytes differ from signed digest'),
  );
  assert.equal((await readVESKTechnicalQualificationStatus(work)).observedTechnicalEvidence, 0);
});

test('a packet is written once, and its status tells current from stale and damaged', async (t) => {
  const work = await openDocuments(t);
  const artifact = await work.qualifiedDraft();
  await assert.rejects(qualifyCorraRealArtifact(artifact), { code: 'EEXIST' });
  const pathOf = (name: string) =>
    work.owned('telk-qualification-evidence', work.organizationId, `${name}.json`);
  const packet = readFileSync(pathOf(artifact.graphTaskId), 'utf8');
  const states = async () =>
    (await readVESKTechnicalQualificationStatus(work)).evidence.map(({ state }) => state);
  assert.deepEqual(await states(), ['technically-verified-human-review-required']);

  await work.moveToReview();
  writeFileSync(pathOf('00000000-0000-4000-8000-000000000000'), packet);
  writeFileSync(pathOf('ffffffff-ffff-4fff-8fff-ffffffffffff'), 'no JSON');
  writeFileSync(pathOf('notes'), packet);
  assert.deepEqual(await states(), [
    'invalid-evidence',
    'requires-revalidation-after-document-change',
    'unreadable-evidence',
  ]);
  writeFileSync(
    pathOf(artifact.graphTaskId),
    packet.replace('"documentVersion":1', '"documentVersion":2'),
  );
  assert.equal((await states())[1], 'invalid-evidence');
  const limited = (maxEvidence: number) =>
    readVESKTechnicalQualificationStatus({ ...work, maxEvidence });
  assert.equal((await limited(2)).staleOrInvalidEvidence, 2);
  await assert.rejects(limited(101), { status: 400 });
});
