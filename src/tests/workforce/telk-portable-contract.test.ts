import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import { sha256Hex } from '../../node-runtime/common/digests.js';
import {
  createPortableResult,
  createPortableTask,
  portableSha256,
  validatePortableResult,
  validatePortableTask,
} from '../../node-runtime/workforce/telk-portable-contract.js';

const issuedAt = '2030-03-01T12:00:00.000Z';
const now = Date.parse(issuedAt);
const order = {
  organizationId: randomUUID(),
  employeeId: randomUUID().toUpperCase(),
  managerId: randomUUID(),
  assignmentId: randomUUID(),
  authorizedBy: randomUUID(),
  payload: { goal: 'Rinse the boats' },
  issuedAt,
};
const task = createPortableTask(order);
const broken = (reason: string) => new TypeError(`TELK_PORTABLE_CONTRACT: ${reason}`);

test('a text is hashed as it is, anything else as canonical JSON', () => {
  assert.equal(portableSha256('abc'), sha256Hex('abc'));
  const value = { b: [1.5, null, 'a b'], 9: true, 10: { z: 1, Z: 2 } };
  assert.equal(
    portableSha256(value),
    sha256Hex('{"10":{"Z":2,"z":1},"9":true,"b":[1.5,null,"a b"]}'),
  );
  assert.throws(() => portableSha256({ size: Infinity }), broken('non-finite number'));
});

test('two dispatches of the same work share their key and not their digest', () => {
  const again = createPortableTask({ ...order, authorizedBy: randomUUID() });
  assert.equal(again.idempotencyKey, task.idempotencyKey);
  assert.notEqual(validatePortableTask(again, { now }).digest, portableSha256(task));
  assert.notEqual(
    createPortableTask({ ...order, payload: '' }).idempotencyKey,
    task.idempotencyKey,
  );
  assert.equal(task.expiresAt, '2030-03-01T12:15:00.000Z');
});

test('the first broken rule names a task’s fault', () => {
  const day = '2030-03-02T12:00:00.00';
  validatePortableTask({ ...task, expiresAt: `${day}0Z` }, { now: now - 300_000 });
  validatePortableTask({ ...task, kind: 'verify', scope: 'tests.fixed' }, { now });
  for (const [fields, options, reason] of [
    [{ extra: 1 }, {}, 'unknown or missing task fields'],
    [{ schema: 'v2' }, {}, 'task schema mismatch'],
    [{ managerId: 'boss' }, {}, 'invalid managerId'],
    [{ kind: 'constructor' }, {}, 'unrecognized task or scope'],
    [{ targetPlatform: 'dos' }, {}, 'unsupported platform'],
    [{ kind: 'retrieve' }, {}, 'retrieval capability mismatch'],
    [{ payloadSha256: 'A'.repeat(64) }, {}, 'invalid digest'],
    [{ expiresAt: `${day}1Z` }, {}, 'invalid task time window'],
    [{ issuedAt: '2030-02-29T12:00:00.000Z' }, {}, 'invalid task time window'],
    [{ issuedAt: '2030-03-01T12:00:00Z' }, {}, 'invalid task time window'],
    [{}, { now: now - 300_001 }, 'expired or future task'],
    [{}, { now: now + 900_001 }, 'expired or future task'],
    [{}, { now: Number.NaN }, 'expired or future task'],
    [{}, { expectedOrganizationId: randomUUID() }, 'cross-tenant task'],
    [{}, { expectedEmployeeId: randomUUID() }, 'employee mismatch'],
  ] as const) {
    assert.throws(
      () => validatePortableTask({ ...task, ...fields }, { now, ...options }),
      broken(reason),
    );
  }
});

test('a result binds its own dispatch, and only while that is valid', () => {
  const done = { task, nodeReceipt: { taskId: 'job' }, completedAt: issuedAt };
  const result = createPortableResult(done);
  assert.ok(validatePortableResult(result, task, now));
  const other = { ...task, authorizedBy: randomUUID() };
  assert.throws(
    () => validatePortableResult(result, other, now),
    broken('result does not bind dispatch'),
  );
  assert.throws(() => validatePortableResult(result, task, now + 900_001), /expired/);
  assert.throws(() => createPortableResult({ ...done, effectsExecuted: true }), /external effect/);
});
