import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { afterWaking, createWorkClock } from '../../node-runtime/common/awake-time.js';

const MINUTE = 60_000;

/** A computer whose clock the test moves, with or without its timers. */
function startComputer(t: TestContext) {
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] });
  const clock = { now: 1000 };
  return {
    clock: () => clock.now,
    jump: (ms: number) => {
      clock.now += ms;
    },
    wake(ms: number) {
      for (let passed = 0; passed < ms; passed += 1000) {
        clock.now += 1000;
        t.mock.timers.tick(1000);
      }
    },
  };
}

test('a limit that a sleep has used up gets the rest of its waking time', (t) => {
  const { clock, jump, wake } = startComputer(t);
  const ended: string[] = [];
  afterWaking(85_000, () => ended.push('slept'), clock);
  wake(30_000);
  // On macOS and Windows, the timers run out in the moment of waking.
  jump(10 * MINUTE);
  t.mock.timers.tick(55_000);
  wake(45_000);
  assert.equal(ended.length, 0);
  wake(10_000);
  assert.equal(ended.length, 1);

  afterWaking(5000, () => ended.push('awake'), clock);
  const cancel = afterWaking(5000, () => ended.push('cancelled'), clock);
  cancel();
  wake(5000);
  wake(MINUTE);
  assert.deepEqual(ended, ['slept', 'awake']);
});

test('during its work a clock ignores sleep and corrections, and afterwards tells the time', async (t) => {
  const { clock, jump, wake } = startComputer(t);
  const work = createWorkClock(clock);
  await work.during(async () => {
    const began = work.now();
    for (const leap of [8 * 60 * MINUTE, -60 * MINUTE]) {
      wake(MINUTE);
      jump(leap);
    }
    const passed = work.now() - began;
    assert.ok(passed >= 2 * MINUTE - 5000 && passed <= 2 * MINUTE + 10_000, String(passed));
  });
  assert.equal(work.now(), clock());
});
