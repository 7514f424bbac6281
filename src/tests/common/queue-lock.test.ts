import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { createQueueLock } from '../../node-runtime/common/queue-lock.js';

test('between the holders of a lock the node takes up what else has arrived', async () => {
  const withLock = createQueueLock();
  let held = 0;
  const holders = Array.from({ length: 100 }, () =>
    withLock('', async () => {
      held += 1;
    }),
  );
  while (held < holders.length) {
    const before = held;
    await setImmediate();
    assert.ok(held - before <= 1, `${held - before} holders in one turn`);
  }
  await Promise.all(holders);
});
