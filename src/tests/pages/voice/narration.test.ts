import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as settle } from 'node:timers/promises';
import {
  createNarrator,
  NarrationInterrupted,
  type NarrationRequest,
} from '../../../public/voice/narration.js';

type Step = 'readiness' | 'queue' | 'status' | 'audio' | 'cancel';

/** Nothing can be played here, so a narration that gets as far as its recording fails with this. */
const REACHED_PLAYER = /Audio is not defined/;

function openNarration(replies: Partial<Record<Step, () => unknown>> = {}) {
  const steps: Step[] = [];
  const delays: number[] = [];
  const state = { isCurrent: true };
  const step =
    <Reply>(name: Step, usual: Reply) =>
    async () => {
      steps.push(name);
      return ((await replies[name]?.()) ?? usual) as Reply;
    };
  const request: NarrationRequest = {
    expectVoice: step('readiness', 'Standard'),
    service: {
      queue: step('queue', { jobId: 'job', state: 'pending' }),
      status: step('status', { state: 'ready', voice: 'Standard' }),
      audio: step('audio', new Blob()),
      cancel: step('cancel', {}),
    },
    isCurrent: () => state.isCurrent,
    patience: { polls: 4, intervalMs: 1000 },
    texts: {
      notAccepted: 'not accepted',
      interrupted: 'interrupted',
      interruptedBeforePlayback: 'interrupted',
      notReady: 'not ready',
    },
  };
  const narrator = createNarrator({ pause: async (ms) => void delays.push(ms) });
  return { steps, delays, state, narrator, speak: () => narrator.speak(request) };
}

test('polls begin quickly, slow down, and end within the time of the slow ones', async () => {
  const { speak, delays, steps } = openNarration({ status: () => ({ state: 'running' }) });
  await assert.rejects(speak(), /not ready/);
  assert.deepEqual(delays, [100, 200, 400, 800, 1000, 1000, 500]);
  await settle();
  assert.equal(steps.at(-1), 'cancel');
});

test('only a finished job of the promised voice reaches the player', async () => {
  for (const [replies, outcome] of [
    [{}, REACHED_PLAYER],
    [{ queue: () => ({ jobId: 'job', state: 'ready' }) }, REACHED_PLAYER],
    [{ queue: () => ({}) }, /not accepted/],
    [{ status: () => ({ state: 'ready', voice: 'Another' }) }, /identity changed/],
    [{ status: () => ({ state: 'failed', message: 'Wrong digest' }) }, /Wrong digest/],
    [{ status: () => ({ state: 'held-for-memory' }) }, /held-for-memory/],
  ] as const) {
    await assert.rejects(openNarration(replies).speak(), outcome);
  }
});

test('a stop or a change of organization at any step plays nothing and cancels the job', async () => {
  for (const moment of ['readiness', 'queue', 'status', 'audio'] as const) {
    for (const cause of ['stop', 'change'] as const) {
      const { speak, narrator, state, steps } = openNarration({
        async [moment]() {
          await settle();
          if (cause === 'stop') narrator.stop();
          else state.isCurrent = false;
        },
      });
      await assert.rejects(speak(), NarrationInterrupted);
      await settle();
      assert.deepEqual(
        steps.slice(steps.indexOf(moment) + 1),
        moment === 'readiness' ? [] : ['cancel'],
      );
    }
  }
});

test('the same words are not queued again before their last job is cancelled', async () => {
  let open = (): void => {};
  const gate = new Promise<void>((resolve) => (open = resolve));
  const { speak, steps } = openNarration({ queue: () => gate, cancel: () => settle() });
  const first = assert.rejects(speak(), { isReplaced: true });
  await settle();
  const second = assert.rejects(speak(), REACHED_PLAYER);
  await settle();
  open();
  await Promise.all([first, second]);
  assert.deepEqual(steps.slice(0, 5), ['readiness', 'queue', 'readiness', 'cancel', 'queue']);
});
