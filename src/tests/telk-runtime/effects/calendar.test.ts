import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { type TestContext, test } from 'node:test';
import {
  confirmVerifiedCalendarDraft,
  verifySyncedCalendarConfirmation,
} from '../../../node-runtime/telk-runtime/effects/verified-calendar-confirmation.js';
import {
  calendarDraftPayloadSha256,
  executeVerifiedCalendarDraft,
  proposeSourceBoundCalendarDraft,
  verifySyncedCalendarDraft,
} from '../../../node-runtime/telk-runtime/effects/verified-calendar-draft.js';
import { historyOf } from '../../../public/log/core.js';
import { MEETING, openCheckedWork, refusalOf } from '../../support/checked-work.js';
import { contextOf } from './context.js';

const draftRefusal = refusalOf('VESK_CALENDAR_DRAFT');
const confirmRefusal = refusalOf('VESK_CALENDAR_CONFIRM');
const STALE = confirmRefusal(409, 'stale or changed draft; owner must re-review');

async function openCalendar(t: TestContext) {
  const work = await openCheckedWork(t);
  const scheduler = await work.hire('executive-assistant', 'calendar.draft', 'calendar.confirm');
  const sourceId = await work.write('event', MEETING);
  const order = await work.pinnedStep(scheduler, 'event', sourceId);

  /** Completes with what the owner sends to confirm the draft. */
  async function draft() {
    await work.log(order, await executeVerifiedCalendarDraft(order));
    const { draftPayloadSha256 } = await verifySyncedCalendarDraft(order);
    return { ...order, expectedDraftSha256: draftPayloadSha256, approvalId: randomUUID() };
  }
  return { ...work, scheduler, sourceId, order, draft };
}

test('only an open event with a real date, time and title proposes anything', () => {
  const propose = (changed: object) =>
    proposeSourceBoundCalendarDraft({
      sourceContext: contextOf('event', { ...MEETING, ...changed }),
    });
  for (const [changed, text] of [
    [{ date: '5 April' }, 'source calendar date is missing or invalid'],
    [{ date: '2019-12-31' }, 'date outside supported calendar interval'],
    [{ date: '2100-02-29' }, 'impossible calendar date'],
    [{ time: '24:00' }, 'source calendar time is missing or invalid'],
    [{ time: '9:30' }, 'source calendar time is missing or invalid'],
    [{ title: 'Meet' }, 'source meeting title not eligible for an internal draft'],
  ] as const) {
    assert.throws(() => propose(changed), draftRefusal(422, text));
  }
  assert.throws(() => propose({ status: 'Completed' }), { status: 409 });

  const title = `${'x'.repeat(124)}🚣 outing`;
  const proposal = propose({ title, date: '2100-12-31', time: '23:59', status: 'postponed' });
  assert.equal(proposal.title, `Proposed: ${'x'.repeat(124)}`);
  assert.match(proposal.body, /purpose: Not provided\. Organizer should add the agenda\.\n/);
  assert.match(propose({ agenda: 'Oars' }).body, /purpose: Oars\n/);
});

test('an event gets one tentative draft, and its summary counts conflicts when asked', async (t) => {
  const { order, write, log, pinnedStep, scheduler, sourceId, record } = await openCalendar(t);
  await write('event', { ...MEETING, status: 'Cancelled' });
  await write('event', { ...MEETING, status: 'done' });
  const rival = await pinnedStep(scheduler, 'event', sourceId);
  const result = await executeVerifiedCalendarDraft(order);
  for (const again of [order, rival]) {
    await assert.rejects(executeVerifiedCalendarDraft(again), /already has a tentative draft/);
  }
  assert.equal(result.verifiedCalendarDraftReceipt.conflictCount, 1);
  await assert.rejects(
    verifySyncedCalendarDraft(order),
    draftRefusal(422, 'signed calendar worker evidence missing'),
  );
  await log(order, result);

  await write('event', MEETING);
  await write('event', { owner: 'Ben' }, sourceId);
  const { conflictCount, sourceStillCurrent } = await verifySyncedCalendarDraft(order);
  assert.deepEqual(
    { conflictCount, sourceStillCurrent },
    { conflictCount: 2, sourceStillCurrent: false },
  );
  assert.equal((await record('event', order.graphTaskId))?.values.veskCalendarConflictCount, 1);
});

test('a changed tentative event is refused, also with its digests made to fit', async (t) => {
  const { order, write, log, record } = await openCalendar(t);
  const result = await executeVerifiedCalendarDraft(order);
  const worklogId = await log(order, result);
  await write('event', { time: '07:00' }, order.graphTaskId);
  await assert.rejects(
    verifySyncedCalendarDraft(order),
    draftRefusal(422, 'valid pending synchronized calendar draft not found'),
  );
  const digest = calendarDraftPayloadSha256(
    (await record('event', order.graphTaskId))?.values ?? {},
  );
  await write('event', { veskDraftPayloadSha256: digest }, order.graphTaskId);
  const named = { ...result.verifiedCalendarDraftReceipt, draftPayloadSha256: digest };
  await write('ai-worklog', { verifiedCalendarDraftReceipt: named }, worklogId);
  await assert.rejects(
    verifySyncedCalendarDraft(order),
    draftRefusal(422, 'calendar event bytes do not match the signed specialist result'),
  );
});

test('the stop marker, or a source changed while the lock is awaited, writes nothing', async (t) => {
  const { order, write, sourceId, record, jobs, stop, resume } = await openCalendar(t);
  await stop();
  await assert.rejects(
    executeVerifiedCalendarDraft(order),
    draftRefusal(409, 'OWNER_STOP prevents calendar write'),
  );
  await resume();
  const writeToRoom: typeof order.writeToRoom = async (...args) => {
    await write('event', { time: '07:00' }, sourceId);
    return order.writeToRoom(...args);
  };
  await assert.rejects(
    executeVerifiedCalendarDraft({ ...order, writeToRoom }),
    draftRefusal(409, 'source event changed or lost authenticated scope; replan'),
  );
  assert.equal(await record('event', order.graphTaskId), null);
  assert.deepEqual(
    (await jobs()).map(({ status }) => status),
    ['failed', 'failed'],
  );
});

test('the owner confirms once, in their own name, and a later edit shows', async (t) => {
  const { draft, write, jobs, admin, ownerId, stop, resume } = await openCalendar(t);
  const approval = await draft();
  const { graphTaskId } = approval;
  const [first, second] = await Promise.all([
    confirmVerifiedCalendarDraft(approval),
    confirmVerifiedCalendarDraft(approval),
  ]);
  assert.deepEqual([first.status, first.approvedBy], ['confirmed-internal', ownerId]);
  assert.equal(first.idempotentReplay, false);
  assert.deepEqual(second, { ...first, idempotentReplay: true });
  assert.deepEqual(
    (await jobs()).map(({ status }) => status),
    ['review-required', 'completed-internal'],
  );
  const organization = await approval.loadOrganization(approval.organizationId);
  const writers = historyOf(organization.ops)('event', graphTaskId).map(({ opId }) =>
    organization.verifiedWritersByOpId.get(opId),
  );
  assert.deepEqual(writers, [undefined, { userId: ownerId, receivedAt: first.approvedAt }]);

  await assert.rejects(
    confirmVerifiedCalendarDraft({ ...approval, approvalId: randomUUID() }),
    confirmRefusal(409, 'draft already confirmed with another approval'),
  );
  await stop();
  await assert.rejects(confirmVerifiedCalendarDraft(approval), { message: /owner STOP prevents/ });
  await resume();
  await assert.rejects(verifySyncedCalendarDraft(approval), { status: 422 });
  await verifySyncedCalendarConfirmation({ ...approval, requester: admin });
  await write('event', { date: '2031-04-06' }, graphTaskId);
  await assert.rejects(
    verifySyncedCalendarConfirmation(approval),
    confirmRefusal(422, 'verified internal confirmation not found or changed'),
  );
});

test('nothing is signed without the owner, the draft they saw, its grant and its conflicts', async (t) => {
  const { draft, write, grant, jobs, admin, scheduler, sourceId } = await openCalendar(t);
  const approval = await draft();
  const confirm = (changed: object = {}) =>
    confirmVerifiedCalendarDraft({ ...approval, ...changed });
  await assert.rejects(
    confirm({ requester: admin }),
    confirmRefusal(403, 'explicit authenticated owner approval required'),
  );
  await assert.rejects(confirm({ expectedDraftSha256: 'A'.repeat(64) }), STALE);
  await write('event', MEETING);
  await assert.rejects(confirm(), { message: /must explicitly acknowledge conflicting/ });
  await grant(scheduler, 'calendar.draft');
  await assert.rejects(confirm({ acknowledgeConflicts: true }), { message: /not enrolled/ });
  await write('event', { owner: 'Ben' }, sourceId);
  await assert.rejects(confirm({ acknowledgeConflicts: true }), STALE);
  assert.equal((await jobs()).length, 1);
});
