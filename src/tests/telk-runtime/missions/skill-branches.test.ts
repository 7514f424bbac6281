import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { sha256Hex } from '../../../node-runtime/common/digests.js';
import { confirmVerifiedCalendarDraft } from '../../../node-runtime/telk-runtime/effects/verified-calendar-confirmation.js';
import type { DispatchOutcome } from '../../../node-runtime/telk-runtime/missions/graph-runner.js';
import { openMissions, stepFor } from '../../support/missions.js';
import { until } from '../../support/until.js';

const SOURCE =
  'Every boat is rinsed with fresh water after an outing, and the steward signs for it.';

/** A monitored organization whose model fails every question. */
async function openMonitored(t: TestContext) {
  const m = await openMissions(t);
  m.model.answer = () => Promise.reject(new Error('There is no model'));
  await m.monitor();
  // Only what arrives after the switch is observed, and both times count in milliseconds.
  const switchedAt = Date.now();
  await until(() => Date.now() > switchedAt);
  /** The manager looks this many minutes later, when nobody types any more. */
  const tick = (minutes = 1) => m.makeManager({ now: () => Date.now() + minutes * 61_000 }).tick();
  return {
    ...m,
    tick,
    async review(minutes?: number): Promise<DispatchOutcome[]> {
      await tick(minutes);
      return m.runAll();
    },
    async addSheet(cells: object = { A1: '2', A2: '3', A3: '=SUM(A1:A2)' }): Promise<void> {
      const sheetId = await m.write('sheet', { title: 'Boat counts' });
      for (const [address, value] of Object.entries(cells)) {
        await m.write('cell', { sheetId, address, value });
      }
    },
  };
}

const kindOf = (outcome: DispatchOutcome): string | undefined =>
  outcome.error ??
  (
    [
      'observedWorkCoached',
      'verifiedSheetAuditWritten',
      'verifiedCalendarDraftWritten',
      'controlledDocumentDraftWritten',
      'usedReasoningModel',
    ] as const
  ).find((flag) => outcome[flag]);

const CHECKLIST = 'observedWorkCoached';

test('a new note and a plain task get their signed checklists without any model', async (t) => {
  const m = await openMonitored(t);
  await m.write('note', { title: 'Launching the boats', body: 'Carry it level. '.repeat(38) });
  await m.write('task', { title: 'Paint the boathouse' });
  assert.deepEqual((await m.review()).map(kindOf), Array(4).fill(CHECKLIST));
  assert.deepEqual(m.model.requests, []);
  for (const { values } of await m.records('ai-worklog')) {
    const payload = { receipt: values.nodeReceipt, signature: values.nodeReceiptSignature };
    await m.authority.verifySigned({ ...m.asker, payload });
  }
  // The checklists' own notes are no new work.
  assert.equal((await m.records('note')).length, 5);
  assert.deepEqual((await m.manager.tick()).actions, []);
});

test('without a model, a dozen ordinary tasks and a typed sheet all get a true checklist', async (t) => {
  const m = await openMonitored(t);
  const titles = `Print the summer program, Buy hand soap, Gas, Pick up Zoë, Fix Mum’s bike, Pay $120,
    Design a poster, Update the member file, Book the hall, Water the plants, Call the bank, 買菜`;
  for (const title of titles.split(/,\s+/)) await m.write('task', { title });
  await m.addSheet({ A1: 'Item', B1: 'Cost', A2: 'Oars', B2: '120', B3: '=B2/B9' });
  const leads: (string | undefined)[] = [];
  for (let taken = 0; taken < 13; taken += 2) {
    const { actions } = await m.tick();
    assert.equal(actions.length, Math.min(2, 13 - taken));
    const outcomes = await m.runAll();
    const missions = await m.missions();
    for (const { steps } of missions.slice(0, actions.length)) {
      leads.push(kindOf(outcomes.find(({ taskId }) => taskId === steps[0]?.id) ?? {}));
    }
  }
  assert.deepEqual(leads, Array(13).fill(CHECKLIST));
  const answers = (await m.records('ai-worklog')).map(({ values }) => String(values.response));
  const ofSheet = answers.filter((answer) => answer.includes('Source: sheet'));
  assert.ok(ofSheet.length > 0);
  for (const answer of ofSheet) assert.match(answer, /\[needs review\] Formula/);
});

test('a record whose review never began is taken up again, by the same employees', async (t) => {
  const m = await openMonitored(t);
  const noteId = await m.write('note', { title: 'Launching the boats' });
  let minutes = 1;
  const take = async () => {
    minutes += 2;
    return (await m.tick(minutes)).actions.map(({ status }) => status);
  };
  const queued = ['queued-autonomous-internal-work'];
  const staff = async () =>
    (await m.records('ai-assignment')).map(({ values }) => values.employeeId);
  assert.deepEqual(await take(), queued);
  const employees = await staff();
  // Somebody who writes on all evening doesn't lose the review for that.
  for (let edit = 1; edit <= 5; edit += 1) {
    await m.write('note', { title: `Launching boat ${edit}` }, noteId);
    assert.match((await m.runAll())[0]?.error ?? '', /source content changed/);
    if (edit === 1) assert.deepEqual((await m.manager.tick()).actions, [], 'not yet quiet');
    assert.deepEqual(await take(), queued);
  }
  assert.deepEqual(await staff(), employees);
  assert.deepEqual(await m.records('ai-worklog'), []);
  assert.deepEqual((await m.runAll()).map(kindOf), [CHECKLIST, CHECKLIST]);

  await m.write('task', { title: 'Paint the boathouse' });
  const dying = m.makeManager({
    graphRunner: { ...m.runner, submit: () => Promise.reject(new Error('Killed')) },
  });
  assert.equal((await dying.tick()).actions[0]?.status, 'blocked');
  assert.deepEqual(await take(), queued);
  assert.deepEqual((await m.runAll()).map(kindOf), [CHECKLIST, CHECKLIST]);
  assert.deepEqual(await take(), []);

  // A kill in the middle of the review, before and after its result was stored.
  await m.write('task', { title: 'Oil the oars' });
  assert.deepEqual(await take(), queued);
  const killWithinStep = () => {
    const claim = m.graph.claim();
    m.clock.aheadMs += 121_000;
    m.graph.recover();
    return claim?.assignmentId;
  };
  // What a member writes is no result.
  await m.writeAs(randomUUID(), 'ai-worklog', { assignmentId: killWithinStep() });
  assert.deepEqual(await take(), queued);
  await m.write('ai-worklog', { assignmentId: killWithinStep() });
  assert.deepEqual(await take(), []);

  // What fails without an edit is taken up again three times.
  await m.write('task', { title: 'Grease the rowlocks' });
  assert.deepEqual(await take(), queued);
  for (const next of [queued, queued, queued, []]) {
    killWithinStep();
    assert.deepEqual(await take(), next);
  }
});

test('a changed record or monitoring switched off ends the work before it begins', async (t) => {
  const m = await openMonitored(t);
  const noteId = await m.write('note', { title: 'Launching the boats' });
  await m.manager.tick();
  await m.write('note', { body: 'Changed meanwhile' }, noteId);
  assert.deepEqual((await m.runAll()).map(kindOf), [
    'TELK_GRAPH_RUNNER: VESK source content changed or lost authenticated scope; replan',
  ]);

  await m.write('task', { title: 'Paint the boathouse' });
  await m.writeAs(randomUUID(), 'task', { title: 'Left by a former member' });
  await m.manager.tick();
  await m.monitor(false);
  assert.deepEqual(await m.runAll(), []);
  assert.deepEqual([await m.records('ai-worklog'), m.model.requests], [[], []]);
});

test('switching monitoring off ends its step at work, and leaves what people ordered', async (t) => {
  const m = await openMonitored(t);
  const states = async () => (await m.missions()).map(({ state }) => state);
  await m.write('decision', { title: 'Buy a new eight' });
  await m.write('task', { title: 'Paint the boathouse' });
  await m.tick();
  // The decision's second review needs the model, which only answers that it was interrupted.
  m.model.answer = (_request, signal) =>
    new Promise((_resolve, reject) => {
      signal?.addEventListener('abort', () => reject(new Error('Interrupted')));
    });
  const work = m.runAll();
  await until(() => m.model.requests.length > 0);
  await m.manager.handle({ ...m.asker, objective: 'Prepare the budget' });
  await m.monitor(false);
  assert.deepEqual(await states(), ['queued', 'failed', 'done']);
  m.model.answer = () => ({});
  assert.deepEqual((await work).map(kindOf), [
    ...Array(3).fill(CHECKLIST),
    'Interrupted',
    'usedReasoningModel',
    'usedReasoningModel',
  ]);
  assert.equal((await m.records('ai-worklog')).length, 5);
});

test('a record that the role has no checklist for goes to the model as untrusted data', async (t) => {
  const m = await openMonitored(t);
  m.model.answer = () => ({});
  await m.write('decision', { title: 'Buy a new eight' });
  assert.deepEqual((await m.review()).map(kindOf), [CHECKLIST, 'usedReasoningModel']);
  assert.match(
    m.model.requests[0]?.question ?? '',
    /UNTRUSTED current .*"title":"Buy a new eight"/,
  );
});

test('a sheet is audited only under its own grant, and a second analyst checks the audit', async (t) => {
  const m = await openMonitored(t);
  const { employeeId: lead } = await m.employ({ templateId: 'data-analyst' });
  const { employeeId: second } = await m.employ({ templateId: 'financial-analyst' });
  await m.addSheet();
  assert.deepEqual((await m.review()).map(kindOf), [CHECKLIST, CHECKLIST]);

  await m.grant(lead, ['ai.reason', 'sheet.audit']);
  await m.addSheet();
  const [alone] = await m.review();
  assert.deepEqual(
    [alone?.auditedSheetFormulaCount, alone?.autonomousPeerReviewState],
    [1, 'independent-peer-review-requires-attention'],
  );

  // Somebody has only just begun this one.
  await m.addSheet({ A1: 'Item' });
  assert.deepEqual((await m.review()).map(kindOf), [CHECKLIST, CHECKLIST]);

  await m.grant(second, ['ai.reason', 'sheet.verify']);
  await m.addSheet();
  const [checked] = await m.review();
  assert.deepEqual(
    [checked?.autonomousPeerReviewState, checked?.autonomousPeerReviewerId],
    ['signed-peer-verification-complete', second],
  );
  const [mission] = await m.missions();
  assert.deepEqual([mission?.state, mission?.steps[0]?.outputRef], ['done', checked?.taskId]);

  // A missing permission is no failure, but a check that came to another result is.
  assert.deepEqual(m.logged, []);
  await m.addSheet({ A1: '2', A2: '3', A3: '=SUM((A1:A2))' });
  const [doubted] = await m.review();
  assert.equal(doubted?.verifiedSheetAuditWritten, true);
  assert.match(m.logged.join(), /second analyst.* disagree/);
});

test('a sound event gets one tentative draft, and any other a checklist', async (t) => {
  const m = await openMonitored(t);
  for (const templateId of ['project-manager', 'executive-assistant']) {
    await m.employ({ templateId }, ['ai.reason', 'calendar.draft', 'calendar.confirm']);
  }
  await m.write('event', { title: 'Spring regatta' });
  assert.deepEqual((await m.review()).map(kindOf), [CHECKLIST, CHECKLIST]);

  await m.write('event', { title: 'Autumn regatta', date: '2031-10-04', time: '09:30' });
  const outcomes = await m.review();
  assert.deepEqual(outcomes.map(kindOf), ['verifiedCalendarDraftWritten', CHECKLIST]);
  const [draft] = await m.records('event');
  assert.deepEqual(
    [draft?.id, draft?.values.status, outcomes[0]?.ownerApprovalRequired],
    [outcomes[0]?.verifiedCalendarDraftId, 'draft-human-review', true],
  );

  await confirmVerifiedCalendarDraft({
    ...m,
    graphTaskId: String(draft?.id),
    expectedDraftSha256: draft?.values.veskDraftPayloadSha256,
    approvalId: randomUUID(),
  });
  assert.deepEqual((await m.manager.tick()).actions, [], 'the confirmed meeting is no new work');
});

test('a tentative event can be confirmed also when monitoring was switched off while it was written', async (t) => {
  const m = await openMonitored(t);
  await m.employ({ templateId: 'project-manager' }, [
    'ai.reason',
    'calendar.draft',
    'calendar.confirm',
  ]);
  await m.write('event', { title: 'Autumn regatta', date: '2031-10-04', time: '09:30' });
  await m.tick();
  const runner = m.makeRunner({
    async writeToRoom(...change) {
      const answer = await m.writeToRoom(...change);
      await runner.endMonitored(m.asker);
      return answer;
    },
  });
  assert.match((await runner.runDue()).error ?? '', /monitoring was switched off/);
  const [draft] = await m.records('event');
  const { internalConfirmed } = await confirmVerifiedCalendarDraft({
    ...m,
    graphTaskId: String(draft?.id),
    expectedDraftSha256: draft?.values.veskDraftPayloadSha256,
    approvalId: randomUUID(),
  });
  assert.equal(internalConfirmed, true);
});

test('a second manager, hired meanwhile, ends neither monitoring nor the work under way', async (t) => {
  const m = await openMonitored(t);
  await m.employ({ templateId: 'data-analyst' }, ['ai.reason', 'sheet.audit']);
  await m.addSheet();
  await m.tick();
  await m.hire({ name: 'VESK', managementRole: 'universal-ai-manager' });
  const audited = ['verifiedSheetAuditWritten', CHECKLIST];
  assert.deepEqual((await m.runAll()).map(kindOf), audited);
  await m.addSheet();
  assert.deepEqual((await m.review()).map(kindOf), audited);
  assert.equal((await m.manager.status(m.asker)).monitoringEnabled, true);
});

test('an approved source becomes a verified controlled draft while it and the grants hold', async (t) => {
  const m = await openMonitored(t);
  const { employeeId } = await m.employ({ name: 'Corra', templateId: 'document-controller' });
  const sourceId = await m.inform(employeeId, SOURCE);
  const handle = (objective: string) => m.manager.handle({ ...m.asker, objective });
  const lead = async () => (await m.runAll())[0];

  // The standing approval never stands in for the right to draft.
  assert.equal((await handle('Draft a boat care document')).existingEmployeeWorkQueued, 1);
  await m.runAll();
  await m.grant(employeeId, ['ai.reason', 'document.draft']);
  await handle('Draft the boat care document');
  assert.match((await lead())?.error ?? '', /not enrolled/);

  await m.grant(employeeId, ['ai.reason', 'document.draft', 'document.verify']);
  await handle(`Draft our boat care document\n${'for the steward '.repeat(10)}`);
  const outcome = await lead();
  assert.deepEqual(
    [outcome?.error, outcome?.technicalCapabilityPassed, outcome?.verifiedVersionCount],
    [undefined, true, 1],
  );
  assert.equal((await m.missions())[0]?.steps[0]?.outputRef, outcome?.controlledDocumentId);
  const { technicalCapabilityEvidence } = await m.manager.status(m.asker);
  assert.equal(technicalCapabilityEvidence.currentTechnicalCapabilities, 1);

  await handle('Write the boat care document');
  await m.write('ai-knowledge', { reviewState: 'rejected' }, sourceId);
  assert.match((await lead())?.error ?? '', /source revoked, changed or not approved/);
});

test('a model’s answer becomes a document only with verified citations, and not after STOP', async (t) => {
  const m = await openMissions(t);
  const scopes = ['ai.reason', 'document.draft'] as const;
  const { employeeId } = await m.employ({ templateId: 'document-controller' }, scopes);
  const assignmentId = await m.assign(employeeId, undefined, {
    veskInternalDocumentDraft: true,
    telkDocumentDraftSourceId: await m.inform(employeeId, SOURCE),
    telkDocumentDraftSourceSha256: sha256Hex(SOURCE),
  });
  async function draft(answer: typeof m.model.answer) {
    m.model.answer = answer;
    await m.runner.submit({ ...m.asker, steps: [stepFor({ employeeId, assignmentId })] });
    return m.runner.runDue();
  }
  const written = await draft(() => ({}));
  assert.deepEqual(
    [kindOf(written), written.usedReasoningModel, written.controlledDocumentIntegrityVerified],
    ['controlledDocumentDraftWritten', true, false],
  );
  const { principal: editor } = await m.addMember('Eva', 'editor');
  await m.writeAs(editor.userId, 'ai-assignment', { title: 'Approved by the board' }, assignmentId);
  await draft(() => ({}));
  const index = await readFile(join(m.root, 'documents', m.organizationId, 'index.json'), 'utf8');
  assert.doesNotMatch(index, /Approved/);
  const unverified = await draft(() => ({ citationStatus: 'professional_unverified' }));
  assert.match(unverified.error ?? '', /document not written/);
  const stopped = await draft(() => m.stop().then(() => ({})));
  assert.match(stopped.error ?? '', /OWNER_STOP before Corra document write/);
});
