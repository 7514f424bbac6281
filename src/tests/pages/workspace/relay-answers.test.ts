import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { unsentEdits } from '../../../public/workspace/state.js';
import { requestJson } from '../../../public/workspace/sync/relay-client.js';
import { makeDevice } from '../support/page-device.js';

test('an edit stays unsent when something else than the relay answers its push with 200', async (t) => {
  const pushes: unknown[] = [];
  t.mock.method(globalThis, 'fetch', async (_url: unknown, { method, body }: RequestInit) => {
    if (method !== 'POST') return Response.json({ messages: [], cursor: 0 });
    pushes.push(body);
    // If the edit counted as sent, the page would miss it in the room and push it again without
    // end.
    if (pushes.length > 1) throw new Error('Pushed again at once');
    return Response.json({ ok: true });
  });
  const secret = randomBytes(32).toString('base64url');
  const window = makeDevice().open('http://127.0.0.1:9', { secret });
  window.edit('fence', 'Paint the fence');
  const made = unsentEdits(window.workspace());
  await window.sync.syncNow();
  assert.equal(pushes.length, 1);
  assert.deepEqual(unsentEdits(window.workspace()), made);
});

test('a long answer may come slowly, and one that stops coming is given up', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const body = new TransformStream<Uint8Array, Uint8Array>();
  const parts = body.writable.getWriter();
  t.mock.method(globalThis, 'fetch', async (_url: unknown, { signal }: RequestInit) => {
    signal?.addEventListener('abort', () => void parts.abort(signal.reason).catch(() => {}));
    return new Response(body.readable);
  });
  const answer = requestJson('http://127.0.0.1:9', {});
  let isOver = false;
  answer
    .catch(() => undefined)
    .finally(() => {
      isOver = true;
    });
  const send = (text: string): Promise<void> => parts.write(new TextEncoder().encode(text));
  for (const text of ['{"messages":[', '"a",', '"b"']) {
    await send(text);
    await nextTurn();
    t.mock.timers.tick(50_000);
  }
  await nextTurn();
  assert.equal(isOver, false);
  t.mock.timers.tick(10_000);
  await assert.rejects(answer, /cannot be reached/);
});
