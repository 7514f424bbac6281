import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { createTELKContinuityHost } from '../../node-runtime/workforce/telk-continuity-host.js';

/** Three schedulers, each of which runs until the test lets it end. */
function openHost() {
  const started: string[] = [];
  const errors: unknown[] = [];
  let end = (_failure?: Error): void => undefined;
  const scheduler = (name: string) => ({
    runDue: () =>
      new Promise<{ processed: boolean }>((resolve, reject) => {
        started.push(name);
        end = (failure) => (failure ? reject(failure) : resolve({ processed: name === 'queue' }));
      }),
  });
  const host = createTELKContinuityHost({
    queue: scheduler('queue'),
    workforce: scheduler('missions'),
    graphRunner: scheduler('graph'),
    onError: (error) => errors.push(error),
    clock: () => 0,
  });
  const finish = (failure?: Error): Promise<void> => {
    end(failure);
    return setImmediate();
  };
  return { host, started, errors, finish };
}

test('schedulers run one after another, and expiries inside a long tick are skipped', async (t) => {
  t.mock.timers.enable({ apis: ['setInterval'] });
  const { host, started, finish } = openHost();
  host.start();
  assert.deepEqual(host.start(), { started: false, reason: 'ALREADY_RUNNING' });
  t.mock.timers.tick(40_000);
  assert.deepEqual(started, ['queue']);
  await finish();
  assert.deepEqual(started, ['queue', 'missions']);
  await finish();
  await finish();
  const time = new Date(0).toISOString();
  assert.deepEqual(host.status().lastTick, {
    startedAt: time,
    finishedAt: time,
    supervised: true,
    autonomous: false,
    graph: false,
  });
  assert.deepEqual(started, ['queue', 'missions', 'graph']);
  t.mock.timers.tick(5000);
  assert.equal(started.length, 4);
});

test('a failure ends its tick and not the host', async () => {
  const { host, started, errors, finish } = openHost();
  const failure = new Error('Damaged journal');
  const tick = host.tick();
  await finish(failure);
  assert.deepEqual(await tick, { processed: false, error: 'TELK_HOST_TICK_FAILED' });
  assert.deepEqual([errors, host.status().failures, host.status().executions], [[failure], 1, 0]);
  void host.tick();
  assert.deepEqual(started, ['queue', 'queue']);
});

test('stop waits for the tick that really runs, which starts nothing more', async () => {
  const { host, started, finish } = openHost();
  host.start();
  assert.deepEqual(await host.tick(), { busy: true });
  const stopped = host.stop();
  assert.equal(await Promise.race([stopped, setImmediate('waiting')]), 'waiting');
  await finish();
  const { running, active } = await stopped;
  assert.deepEqual([running, active, started], [false, false, ['queue']]);
  assert.deepEqual(await host.tick(), { processed: false, reason: 'SERVICE_STOPPED' });
});
