import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import type { Refusal } from '../../node-runtime/common/refusal.js';
import { runSoftwareTests } from '../../node-runtime/workforce/fixed-test-run.js';
import { runPinnedVESK } from '../../node-runtime/workforce/local-model.js';
import type { ReasoningRequest } from '../../node-runtime/workforce/reasoning.js';
import { codeOf } from '../../public/common/refusal-codes.js';
import { receiptFor, scriptedAdapter } from '../support/scripted-model.js';
import { CLUB, openDataRoot } from '../support/sealed-organization.js';

const request: ReasoningRequest = {
  organizationId: CLUB,
  organizationName: 'Rowing club',
  employeeId: randomUUID(),
  kind: 'organizational_assistant',
  question: 'How do we look after the boats?',
  evidence: [{ organizationId: CLUB, id: 'a', title: 'Boats', content: 'Rinse', approved: true }],
  roleStandards: [],
  legalStandards: [],
};

test('the adapter gets the request and none of the node’s secrets', async (t) => {
  const { path, calls } = scriptedAdapter(t);
  const environment = { WOVENT_VESK_ADAPTER: path, TELK_MODEL_API_KEY: 'secret', Temp: '/tmp' };
  assert.deepEqual(await runPinnedVESK(request, { environment }), receiptFor(request));
  const [call] = calls();
  assert.deepEqual(call?.request, request);
  const { Temp, CUDA_VISIBLE_DEVICES, TELK_MODEL_API_KEY } = call.environment;
  assert.deepEqual([Temp, CUDA_VISIBLE_DEVICES, TELK_MODEL_API_KEY], ['/tmp', '', undefined]);

  const question = request.question.padEnd(
    request.question.length + 17_001 - JSON.stringify(request).length,
  );
  await assert.rejects(
    runPinnedVESK({ ...request, question }, { environment }),
    /request too large/,
  );
  assert.equal(calls().length, 1);
});

test('every way in which an adapter fails has its name, and nothing of its words gets out', async (t) => {
  const { path: adapter, behave } = scriptedAdapter(t);
  const fails = (error: string) => ({ output: JSON.stringify({ error }), exitCode: 1 });
  for (const [script, status, code, message] of [
    [fails('PermissionError'), 422, 'EVIDENCE', /rejected/],
    [fails('MemoryError'), 503, 'RAM', /RAM$/],
    [fails('OS_Error: 7'), 503, 'UNAVAILABLE', /\(OSError\)$/],
    [{ output: '', errors: '/home/olive', exitCode: 1 }, 503, 'UNAVAILABLE', /\(RuntimeError\)$/],
    [{ receipt: { answer: 'x'.repeat(30_000) } }, 503, 'UNAVAILABLE', /\(RuntimeError\)$/],
    [{ output: 'Once upon a time' }, 502, 'RECEIPT_INVALID', /verification failed$/],
    [{ receipt: { gpuLayers: 1 } }, 502, 'RECEIPT_INVALID', /verification failed$/],
    [{ receipt: { cpuOnly: 'true' } }, 502, 'RECEIPT_INVALID', /verification failed$/],
    [{ receipt: { employeeId: randomUUID() } }, 502, 'RECEIPT_INVALID', /verification failed$/],
    [{ receipt: { answer: ' \n' } }, 502, 'RECEIPT_INVALID', /verification failed$/],
  ] as const) {
    behave(script);
    const expected = { status, code: `VESK_MODEL_${code}`, message };
    await assert.rejects(runPinnedVESK(request, { adapter }), expected);
  }
  for (const [name, pageCode] of [
    ['TimeoutError', 'VESK_MODEL_TIMEOUT'],
    ['ModelFileMissing', 'VESK_MODEL_SETUP'],
    ['KeyError', 'VESK_MODEL_UNAVAILABLE'],
  ] as const) {
    behave(fails(name));
    await assert.rejects(runPinnedVESK(request, { adapter }), (error: Refusal) => {
      assert.deepEqual([error.code, codeOf(error)], ['VESK_MODEL_UNAVAILABLE', pageCode]);
      return true;
    });
  }
  behave({ ...fails('ValueError'), hangs: true });
  const late = { status: 504, code: 'VESK_MODEL_TIMEOUT' };
  await assert.rejects(runPinnedVESK(request, { adapter, timeout: 500 }), late);
  const stopped = runPinnedVESK(request, { adapter, signal: AbortSignal.timeout(500) });
  const unavailable = { status: 503, code: 'VESK_MODEL_UNAVAILABLE', pageCode: null };
  await assert.rejects(stopped, unavailable);
  const missing = runPinnedVESK(request, { adapter: 'adapter.py', python: '/no/such/python' });
  await assert.rejects(missing, { status: 503, code: 'VESK_MODEL_START_FAILED' });
});

test('the fixed test run reports what its suite really did', async (t) => {
  const { root: cwd, write } = openDataRoot(t);
  await assert.rejects(runSoftwareTests({ cwd }), { code: 'ENOENT' });
  write('tests/deeper/other.test.js', 'throw new Error("Not part of the suite")');
  await assert.rejects(runSoftwareTests({ cwd }), /No approved bounded test suite/);

  const outcome = async (body: string, timeoutMs = 60_000) => {
    const source = `const { test } = require('node:test'); test('a', () => {}); test('b', ${body});`;
    write('tests/suite.test.js', source);
    const { exitCode, tests, fail, timedOut, passed } = await runSoftwareTests({ cwd, timeoutMs });
    return [exitCode, tests, fail, timedOut, passed];
  };
  assert.deepEqual(await outcome('() => console.log("no fail 3")'), [0, 2, 0, false, true]);
  assert.deepEqual(await outcome('() => { throw new Error() }'), [1, 2, 1, false, false]);
  assert.deepEqual(await outcome('() => { for (;;); }', 500), [null, 0, 0, true, false]);
});
