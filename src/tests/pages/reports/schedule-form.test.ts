import assert from 'node:assert/strict';
import { test } from 'node:test';
import { standingIn } from '../../../public/log/authorship.js';
import { newOperation, type WorkspaceOperation } from '../../../public/log/core.js';
import type { Member } from '../../../public/reports/ai-reporting/options.js';
import {
  missedSchedule,
  savedSchedule,
} from '../../../public/reports/ai-reporting/schedule-form.js';

test('nobody else changes a member’s schedule, or keeps it from being saved', () => {
  const ops: WorkspaceOperation[] = [];
  const writers = new Map<string, string>();
  function write(userId: string, patch: Readonly<Record<string, unknown>>): void {
    const config = { entityType: 'ai-report-config', entityId: 'anna' } as const;
    const operation = newOperation({ ...config, actor: 'page', log: ops, patch });
    writers.set(operation.opId, userId);
    ops.push(operation);
  }
  write('anna', { enabled: true, timeZone: 'America/Vancouver' });
  write('ben', { enabled: false, speakOnArrival: true, note: 'Never a field of the form' });
  const saved = () => {
    const log = [...ops];
    const authorOf = (opId: string) => ({
      userId: writers.get(opId) ?? '',
      isInCharge: false,
      place: 0,
    });
    const workspace = { ops: log, standing: standingIn(log, authorOf) };
    return savedSchedule({ workspace, userId: 'anna' } as unknown as Member);
  };
  assert.deepEqual(saved(), { timeZone: 'America/Vancouver' });
  write('anna', { enabled: true });
  assert.deepEqual(saved(), { enabled: true, timeZone: 'America/Vancouver' });

  const slots = [{ mode: 'morning', at: '06:00' }];
  const onNode = {
    backgroundMode: 'owner-local-server',
    enabled: true,
    timeZone: 'America/Vancouver',
    slots,
  } as const;
  write('anna', { slots });
  assert.equal(missedSchedule(saved(), onNode), null);
  assert.equal(missedSchedule(saved(), { ...onNode, slots: [] })?.slots.length, 1);
  write('ben', { enabled: false });
  assert.equal(missedSchedule(saved(), onNode), null);
});
