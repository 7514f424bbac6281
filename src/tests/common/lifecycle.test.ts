import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { createLifecycle, logTick } from '../../node-runtime/common/lifecycle.js';

test('close stops everything once, the last first, also behind a stop that fails', async () => {
  const { onClose, close } = createLifecycle();
  const stopped: string[] = [];
  onClose(() => stopped.push('folder'));
  onClose(() => Promise.reject(new Error('stuck')));
  onClose(() => setImmediate().then(() => stopped.push('listener')));
  await assert.rejects(close(), { message: 'stuck' });
  await assert.rejects(close(), { message: 'stuck' });
  assert.deepEqual(stopped, ['listener', 'folder']);
});

test('ticks go on after a failure, and close ends them and waits for a running one', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] });
  const events: string[] = [];
  const lifecycle = createLifecycle((line) => events.push(line));
  const finishes: (() => void)[] = [];
  lifecycle.onClose(() => events.push('closed'));
  lifecycle.repeat({
    label: 'Reports:',
    firstMs: 12,
    everyMs: 60,
    tick() {
      if (events.length === 0) throw new Error('no paper');
      return new Promise<void>((resolve) => finishes.push(resolve));
    },
  });
  const pass = async (ms: number) => {
    t.mock.timers.tick(ms);
    await setImmediate();
  };
  await pass(12);
  await pass(48);
  const closing = lifecycle.close();
  await pass(600);
  assert.deepEqual([events, finishes.length], [['Reports: no paper'], 1]);
  finishes[0]?.();
  await closing;
  assert.equal(events.at(-1), 'closed');
});

test('a tick that fails every minute for the same reason is logged once', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] });
  const lines: string[] = [];
  const lifecycle = createLifecycle((line) => lines.push(line));
  const tick = () => Promise.reject(new Error(lines.length === 0 ? 'no paper' : 'no ink'));
  lifecycle.repeat({ label: 'Reports:', firstMs: 12, everyMs: 60, tick });
  for (let minute = 0; minute < 10; minute += 1) {
    t.mock.timers.tick(60);
    await setImmediate();
  }
  assert.deepEqual(lines, ['Reports: no paper', 'Reports: no ink']);
  await lifecycle.close();
});

test('services on demand are built once, and none after close has begun', async (t) => {
  const lifecycle = createLifecycle();
  const assemble = t.mock.fn(async () => ({}));
  const [used, unused] = [lifecycle.onDemand(assemble), lifecycle.onDemand(assemble)];
  const [first, second] = await Promise.all([used(), used()]);
  assert.equal(first, second);

  await lifecycle.close();
  assert.equal(await used.ifAssembled(), first);
  await assert.rejects(unused(), { status: 503 });
  const lines: string[] = [];
  await unused().catch((error: unknown) => logTick('Reports:', error, (line) => lines.push(line)));
  logTick('Reports:', new Error('The node is stopping'), (line) => lines.push(line));
  assert.deepEqual(lines, ['Reports: The node is stopping'], 'only a stopping node is no failure');
  assert.equal(await unused.ifAssembled(), undefined);
  assert.equal(assemble.mock.callCount(), 1);
});
