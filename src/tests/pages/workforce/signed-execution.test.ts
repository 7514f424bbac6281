import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { executeSigned } from '../../../public/workforce/signed-execution.js';
import { signedReply } from '../../support/signed-reply.js';

test('a busy node is asked again until it answers, and for as long as somebody waits', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const told: boolean[] = [];
  const page = { isOpen: true, refusals: 3, asked: 0 };
  const execute = () =>
    executeSigned({
      async request(path) {
        if (path.endsWith('/verify')) {
          return { valid: true, taskId: 'job', hardwareAttested: false };
        }
        page.asked += 1;
        if (page.asked <= page.refusals) throw Object.assign(new Error('Busy'), { status: 429 });
        // The model takes its time.
        return new Promise((resolve) => setTimeout(resolve, 5000, signedReply('club', 'vesk')));
      },
      organizationId: 'club',
      task: { employeeId: 'vesk', question: 'How do we look after the boats?', runTests: false },
      check: () => undefined,
      unverified: 'Not verified',
      waiting: { isWanted: () => page.isOpen, onBusy: (isBusy) => told.push(isBusy) },
    });
  const pass = async (seconds: number) => {
    for (let second = 0; second < seconds; second += 1) {
      await setImmediate();
      t.mock.timers.tick(1000);
    }
    await setImmediate();
  };
  const answered = execute();
  await pass(12);
  assert.equal((await answered).employeeId, 'vesk');
  assert.deepEqual(told, [true, true, true, false]);

  Object.assign(page, { refusals: Infinity });
  const refused = assert.rejects(execute(), { message: 'Busy' });
  await pass(3);
  page.isOpen = false;
  await pass(3);
  await refused;
  const { asked } = page;
  await pass(10);
  assert.equal(page.asked, asked);
});
