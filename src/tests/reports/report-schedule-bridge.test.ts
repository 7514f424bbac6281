import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import { createReportScheduleBridge } from '../../public/reports/report-schedule-bridge.js';
import { createScheduledSpeechGate } from '../../public/reports/vesk-scheduled-speech.js';

const ON = { ok: true, enabled: true, slots: [], backgroundMode: 'owner-local-server' };
const SCHEDULE = { enabled: true, timeZone: 'UTC', slots: [], speakOnArrival: true };

function openBridge() {
  const page = { id: randomUUID(), now: 0 };
  const user = { id: randomUUID() };
  const calls: ((answer: unknown) => void)[] = [];
  const committed: unknown[] = [];
  const bridge = createReportScheduleBridge({
    workspace: () => page,
    getUser: () => user,
    request: () => new Promise((resolve) => void calls.push(resolve)),
    commit: async (_type, _id, { speakOnArrival }) => committed.push(speakOnArrival) > 0,
    now: () => page.now,
  });
  return { bridge, page, calls, committed };
}

test('the node is asked once in two minutes, and a slow read does not undo a save', async () => {
  const { bridge, page, calls } = openBridge();
  const reads = [bridge.refresh(), bridge.refresh()];
  const saving = bridge.save(SCHEDULE);
  calls[1]?.(ON);
  await saving;
  calls[0]?.({ ...ON, enabled: false });
  await Promise.all(reads);
  await bridge.refresh();
  assert.deepEqual([calls.length, bridge.backgroundEnabled()], [2, true]);
  page.now = 120_000;
  const later = bridge.refresh();
  calls[2]?.({});
  await assert.rejects(later, /did not confirm its state/);
});

test('an unconfirmed save is kept in the workspace, and one for a left organization nowhere', async () => {
  const { bridge, page, calls, committed } = openBridge();
  const unconfirmed = bridge.save(SCHEDULE);
  calls[0]?.({ ...ON, enabled: false });
  assert.match((await unconfirmed).message, /unavailable: Server did not confirm/);
  assert.equal(bridge.backgroundEnabled(), false);
  const left = bridge.save(SCHEDULE);
  page.id = randomUUID();
  calls[1]?.(ON);
  await assert.rejects(left, /Organization changed/);
  assert.deepEqual([committed, bridge.state()], [[true], null]);
});

test('only the member’s fresh scheduled reports are spoken, oldest first and each once', () => {
  const own = {
    organizationId: 'o',
    requestedBy: 'u',
    scheduled: true,
    schema: 'wovent.org-report.v1',
  };
  const report = (id: string, seconds: number, values = {}) => ({
    id,
    values: { ...own, createdAt: new Date(seconds * 1000).toISOString(), ...values },
  });
  const reports = [
    report('second', 290),
    report('first', 280),
    report('future', 301),
    report('stale', 119),
    report('asked for', 270, { scheduled: false }),
    report('a colleague’s', 270, { requestedBy: 'v' }),
  ];
  const { take } = createScheduledSpeechGate({ openedAt: 100_000 });
  const taken = [false, true, true, true].map((isOn) => take(reports, 'o', 'u', isOn, 300_000));
  assert.deepEqual(taken, [null, 'first', 'second', null]);
  assert.equal(
    createScheduledSpeechGate({ openedAt: 295_000 }).take(reports, 'o', 'u', true, 300_000),
    null,
  );
});
