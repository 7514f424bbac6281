import assert from 'node:assert/strict';
import { once } from 'node:events';
import { connect } from 'node:net';
import { type TestContext, test } from 'node:test';
import { createQueueLock } from '../../node-runtime/common/queue-lock.js';
import { AHEAD_MS, MOST_STRANGERS, SHORT_BYTES } from '../../node-runtime/common/turns.js';
import { route } from '../../node-runtime/http/route.js';
import { serveRow } from '../support/route-table.js';
import { until } from '../support/until.js';

const WORK_MS = 50;
/** Timers count whole milliseconds. */
const ROUNDED_MS = 2;

function workFor(milliseconds: number): void {
  const end = performance.now() + milliseconds;
  while (performance.now() < end);
}

/** A route that keeps the node busy, and notes for whom and when. A session is a person's name and a device. */
async function serveWork(t: TestContext, serve: () => unknown = () => workFor(WORK_MS)) {
  const served: { readonly by: string; readonly from: number; readonly to: number }[] = [];
  const row = route({
    path: '/api/work/{by:text}',
    methods: ['GET', 'POST'],
    otherMethods: 'pass',
    guards: [],
    body: { limit: 65_536 },
    async serve({ ids: { by } }) {
      const from = performance.now();
      await serve();
      served.push({ by, from, to: performance.now() });
      return 'done';
    },
  });
  const { port } = await serveRow(t, row, {
    signedInUserId: async ({ headers }) =>
      String(headers['x-worker-of'] ?? headers.authorization?.split(' ', 1)[0] ?? ''),
  });
  const ask = async (by: string, session: string, body?: string, headers = {}): Promise<number> => {
    const { status } = await fetch(`http://127.0.0.1:${port}/api/work/${by}`, {
      headers: session ? { authorization: session } : headers,
      ...(body && { method: 'POST', body }),
    });
    return status;
  };
  /** Between the pieces of work the others had the node for as long as these took, but for what is done ahead. */
  const assertPauses = (pause = WORK_MS): void => {
    const pauses = served.slice(1).map(({ from }, place) => from - (served[place]?.to ?? 0));
    const least = pauses.length * (pause - ROUNDED_MS) - AHEAD_MS;
    assert.ok(Math.min(...pauses) >= 0, 'one at a time');
    assert.ok(pauses.reduce((sum, each) => sum + each) >= least, pauses.join());
  };
  return { port, served, ask, assertPauses };
}

test('for as long as one person’s requests take, the others have the node', async (t) => {
  const { ask, assertPauses } = await serveWork(t);
  await Promise.all(
    Array.from({ length: 16 }, (_, place) =>
      ask(`route${place % 3}`, `Ada ${place % 2}`, place % 4 ? '"change"' : undefined),
    ),
  );
  assertPauses();
});

test('whoever holds back the end of many bodies doesn’t have them served all at once', async (t) => {
  const { port, served, assertPauses } = await serveWork(t);
  const sockets = await Promise.all(
    Array.from({ length: 16 }, async () => {
      const socket = connect(port, '127.0.0.1');
      await once(socket, 'connect');
      const headers =
        'host: node\r\nauthorization: Ben\r\nexpect: 100-continue\r\ncontent-length: 2';
      socket.write(`POST /api/work/late HTTP/1.1\r\n${headers}\r\n\r\n`);
      // The node has taken it up.
      await once(socket, 'data');
      return socket;
    }),
  );
  for (const socket of sockets) socket.write('{}');
  await until(() => served.length === sockets.length);
  assertPauses();
  for (const socket of sockets) socket.destroy();
});

test('long requests of strangers leave others more time, and hold up no short one and no worker', async (t) => {
  const { ask, served, assertPauses } = await serveWork(t, () => workFor(20));
  const long = JSON.stringify('x'.repeat(SHORT_BYTES));
  const longOnes = Array.from({ length: MOST_STRANGERS + 10 }, () => ask('long', '', long));
  await until(() => served.length > 0);
  assert.equal(await ask('short', '', '"sign-in"'), 200);
  assert.equal(await ask('worker', '', long, { 'x-worker-of': 'Ada' }), 200);
  for (const name of ['short', 'worker']) {
    const place = served.findIndex(({ by }) => by === name);
    served.splice(place, 1);
    assert.ok(place < MOST_STRANGERS - 1, `the ${name} one came after ${place} others`);
  }
  const statuses = await Promise.all(longOnes);
  assertPauses(4 * 20);
  // They would fill the memory.
  assert.ok(statuses.includes(503));
});

test('a person’s second device doesn’t wait behind all that the first one asks for', async (t) => {
  const { ask, served } = await serveWork(t);
  const stolen = Array.from({ length: 15 }, () => ask('phone', 'Cleo phone'));
  await until(() => served.length > 0);
  await ask('laptop', 'Cleo laptop');
  assert.ok(served.length < stolen.length);
  await Promise.all(stolen);
});

test('what only waits gives its turn to the next, which may be what it waits for', async (t) => {
  const withLock = createQueueLock();
  for (const isBusy of [false, true]) {
    let goOn = (): void => undefined;
    const stopped = new Promise<void>((resolve) => {
      goOn = resolve;
    });
    let begun = 0;
    const { ask } = await serveWork(t, () => {
      begun += 1;
      // The second order waits for the lock that the first one holds, and the third request ends them.
      return begun === 3 ? goOn() : withLock('', () => stopped);
    });
    const keepBusy = (): void => {
      workFor(1);
      if (begun < 3) setImmediate(keepBusy);
    };
    if (isBusy) keepBusy();
    const statuses = await Promise.all(['order', 'order', 'stop'].map((by) => ask(by, 'Dan')));
    assert.deepEqual(statuses, [200, 200, 200]);
  }
});
