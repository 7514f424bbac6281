import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate, setTimeout } from 'node:timers/promises';
import { measure, workedFor } from '../../node-runtime/common/work-time.js';

test('of two who are served at the same time, each is charged for their own work', async () => {
  const work = async (milliseconds: number): Promise<void> => {
    for (let piece = 0; piece < 10; piece += 1) {
      const end = performance.now() + milliseconds;
      while (performance.now() < end);
      await setImmediate();
    }
  };
  const [much, little] = [{ worked: 0 }, { worked: 0 }];
  await Promise.all([measure(much, () => work(20)), measure(little, () => work(1))]);
  // Waiting is no work.
  await measure(little, () => setTimeout(200));
  assert.ok(workedFor(much) >= 200);
  assert.ok(workedFor(little) >= 10);
  assert.ok(workedFor(little) < workedFor(much) / 2, `${workedFor(little)} ms`);
});
