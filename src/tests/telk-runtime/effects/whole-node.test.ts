// Checked work from a mission's submission to its assessment, over HTTP and through two key changes.

import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import { ADVICE, MEETING, SOUND_CELLS } from '../../support/checked-work.js';
import { startCheckedWork } from '../../support/checked-work-node.js';
import { refused } from '../../support/node.js';
import { QUESTION } from '../../support/workforce.js';

test('mission steps leave work that others check, and that outlives two key changes', async (t) => {
  const node = await startCheckedWork(t);
  const { get, post, hire, review, write } = node;

  const corra = await hire('document-controller', 'document.draft', 'document.verify');
  const drafted = await node.draftDocument(corra);
  await assert.rejects(node.assess('corra', drafted, node.owner), /must be independent/);
  await node.assess('corra', drafted);
  const corraStatus = async () =>
    (await get(`qualification/corra?employeeId=${corra}&graphTaskId=`))
      .acceptedHumanReviewedScenarios;
  assert.equal(await corraStatus(), 1);

  const analyst = await hire('data-analyst', 'sheet.audit');
  const peer = await hire('financial-analyst', 'sheet.verify');
  const sheetId = await write('sheet', { title: 'Boat costs' });
  for (const [address, value] of Object.entries(SOUND_CELLS)) {
    await write('cell', { sheetId, address, value });
  }
  const audited = await review(analyst, 'sheet', sheetId);
  const audit = `sheets/audits/${audited.graphTaskId}`;
  const again = await post(`${audit}/peer`, { action: 'verify', reviewerEmployeeId: peer });
  assert.equal(again.idempotentReplay, true);
  await assert.rejects(node.assess('sheet', audited, node.owner), /must be distinct/);
  await node.assess('sheet', audited);

  const scheduler = await hire('executive-assistant', 'calendar.draft', 'calendar.confirm');
  const meeting = await review(scheduler, 'event', await node.editorsMeeting());
  const confirmation = `calendar/confirm/${meeting.graphTaskId}`;
  await write('event', { ...MEETING, title: 'Private outing' });
  const { draftPayloadSha256, conflictCount } = await get(`calendar/drafts/${meeting.graphTaskId}`);
  const approval = {
    action: 'confirm-internal',
    expectedDraftSha256: draftPayloadSha256,
    approvalId: randomUUID(),
  };
  assert.equal(conflictCount, 1);
  await assert.rejects(
    post(confirmation, { ...approval, acknowledgeConflicts: 'true' }),
    /acknowledge/,
  );
  const confirmed = await post(confirmation, { ...approval, acknowledgeConflicts: true });
  assert.equal(confirmed.sourceStillCurrent, true);

  await review(corra, 'note', await write('note', { title: 'Boat care' }));
  const [checklist] = await node.records('ai-worklog');
  assert.equal(String(checklist?.values.response).match(/\[needs review\]/g)?.length, 4);
  const lesson = {
    action: 'review',
    worklogId: checklist?.id,
    verdict: 'corrected',
    lesson: ADVICE,
  };
  const { experienceId } = await post('experience', lesson, node.admin);
  async function isTaught(): Promise<boolean> {
    await node.execute({ employeeId: corra, question: QUESTION });
    const evidence = node.adapter.calls().at(-1)?.request.evidence ?? [];
    return evidence.some(({ content }) => content === ADVICE);
  }
  assert.equal(await isTaught(), true);

  for (const [removed, isEditorsSourceCurrent] of [
    [node.viewer, true],
    [node.editor, false],
  ] as const) {
    await node.remove(removed);
    assert.equal((await get(audit)).sourceStillCurrent, true);
    assert.equal((await get(`${audit}/peer`)).signedTaskId, again.signedTaskId);
    const analystStatus = await get(`qualification/sheet?employeeId=${analyst}`);
    assert.equal(analystStatus.acceptedDistinctHumanReviewedScenarios, 1);
    assert.equal((await get(confirmation)).sourceStillCurrent, isEditorsSourceCurrent);
    assert.equal(await isTaught(), true);

    assert.equal(await corraStatus(), 0);
    await assert.rejects(node.assess('corra', drafted), /metadata changed or disappeared/);
    await node.assess('corra', await node.draftDocument(corra));
    assert.equal(await corraStatus(), 1);
  }

  await post('experience', { action: 'revoke', experienceId });
  assert.equal(await isTaught(), false);
});

test('the routes ask for origin, method, role and body in their order', async (t) => {
  const { telk, ask, owner, admin, editor } = await startCheckedWork(t);
  const task = randomUUID();
  const [peer, confirm] = [`sheets/audits/${task}/peer`, `calendar/confirm/${task}`];
  const foreign = { origin: 'https://elsewhere.example' };
  const long = JSON.stringify({ action: 'x'.repeat(600) });
  for (const [method, path, token, body, status, message, headers] of [
    ['POST', 'effects', editor, '{}', 403, /owner\/admin required for document/, foreign],
    ['PUT', 'effects', admin, '{}', 403, /Cross-origin TELK effect/, foreign],
    ['PUT', 'effects', admin, '{}', 405, /Unsupported TELK effect/],
    ['POST', 'effects', admin, '{"actorUserId":""}', 400, /Unrecognized specialist effect input/],
    ['POST', 'effects', admin, '{}', 400, /invalid typed TELK document effect/],
    ['GET', 'experience', editor, undefined, 403, /Cross-origin VESK experience/, foreign],
    ['GET', 'experience', editor, undefined, 403, /owner\/admin required/],
    ['POST', 'experience', admin, '{"action":"train"}', 400, /must be review or revoke/],
    ['POST', `calendar/drafts/${task}`, owner, '{}', 405, /cannot be confirmed through/],
    ['GET', `calendar/drafts/${task}`, editor, undefined, 403, /administrator required/],
    ['GET', confirm, editor, undefined, 403, /administrator required/],
    ['POST', confirm, admin, long, 403, /Cross-origin owner calendar/, foreign],
    ['POST', confirm, admin, long, 403, /Only the authenticated owner/],
    ['POST', confirm, owner, long, 413, /too large/],
    ['POST', confirm, owner, '{"action":"confirm"}', 400, /exact draft hash required/],
    ['GET', peer, editor, undefined, 403, /node verifier required/],
    ['GET', peer, admin, undefined, 404, /No second analyst has checked this audit yet/],
    ['DELETE', peer, admin, '{}', 405, /Unsupported spreadsheet peer review method/],
    ['POST', peer, admin, '{}', 403, /Only the organization owner/],
    ['POST', peer, owner, '{"action":"verify","force":1}', 400, /Explicit reviewer employee/],
    ['GET', 'qualification/sheet', editor, undefined, 403, /access denied/],
    ['GET', 'qualification/corra?graphTaskId=..', admin, undefined, 400, /valid real work/],
    ['POST', 'qualification/corra', admin, '{"reviewerUserId":""}', 400, /specialist review input/],
  ] as const) {
    const [found, text] = await refused(await ask(method, `${telk}/${path}`, token, body, headers));
    assert.match(String(text), message, `${method} ${path}`);
    assert.equal(found, status, `${method} ${path}`);
  }
});
