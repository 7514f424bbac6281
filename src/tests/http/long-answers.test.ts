import assert from 'node:assert/strict';
import { once } from 'node:events';
import { connect, type Socket } from 'node:net';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { UPLOADS_AT_ONCE } from '../../node-runtime/common/http.js';
import { createQueueLock } from '../../node-runtime/common/queue-lock.js';
import { refusal } from '../../node-runtime/common/refusal.js';
import { MOST_UNANSWERED } from '../../node-runtime/http/http-router.js';
import { ANSWERS_AT_ONCE } from '../../node-runtime/http/long-answers.js';
import { guard, route } from '../../node-runtime/http/route.js';
import { serveRow } from '../support/route-table.js';
import { until } from '../support/until.js';

const LONG = 'x'.repeat(5_000_000);

test('whoever asks for long answers and reads none has only a few made, and holds up nobody', async (t) => {
  const made = new Map<unknown, number>();
  let isWelcome = true;
  const row = route({
    path: '/api/long',
    methods: ['GET'],
    otherMethods: 'pass',
    guards: [
      guard.check(() => {
        if (!isWelcome) throw refusal(401, 'Signed out');
      }),
    ],
    serve({ request: { destroyed, headers } }) {
      const reader = destroyed ? 'nobody' : headers.authorization;
      made.set(reader, (made.get(reader) ?? 0) + 1);
      return LONG;
    },
  });
  const { server, handler, port } = await serveRow(t, row);
  const connections: Socket[] = [];
  server.on('connection', (connection) => connections.push(connection));

  const asked = 'GET /api/long HTTP/1.1\r\nhost: node\r\nauthorization: Ada\r\n\r\n';
  const sockets: Socket[] = [];
  const open = async (requests: number): Promise<void> => {
    const socket = connect(port, '127.0.0.1').pause();
    socket.on('error', () => undefined);
    sockets.push(socket);
    await once(socket, 'connect');
    socket.write(asked.repeat(requests));
  };
  // Many requests can come over one connection, and are answered one after another.
  await open(MOST_UNANSWERED);
  for (let count = 0; count <= 2 * ANSWERS_AT_ONCE; count += 1) await open(1);
  await until(() => made.get('Ada') === ANSWERS_AT_ONCE);

  const headers = { authorization: 'Ben' };
  const answer = await fetch(`http://127.0.0.1:${port}/api/long`, { headers });
  assert.equal(((await answer.json()) as string).length, LONG.length);
  assert.equal(made.get('Ada'), ANSWERS_AT_ONCE);

  // Who leaves while they wait gets none made.
  const waiting = ANSWERS_AT_ONCE + 2;
  sockets[waiting]?.destroy();
  await until(() => connections[waiting]?.destroyed);
  // A phone that has fallen asleep makes room for the next after a while.
  for (const connection of connections) if (connection.timeout) connection.emit('timeout');
  await until(() => made.get('Ada') === 2 * ANSWERS_AT_ONCE);

  // Who was signed out while waiting gets nothing more.
  isWelcome = false;
  const last = sockets.pop();
  assert.ok(last);
  for (const socket of sockets) socket.destroy();
  await once(last.resume(), 'data');
  assert.deepEqual(Object.fromEntries(made), { Ada: 2 * ANSWERS_AT_ONCE, Ben: 1 });
  last.destroy();
  await handler.settled();
});

test('a connection with hundreds of requests that wait for their answers is ended', async (t) => {
  let served = 0;
  const row = route({
    path: '/api/slow',
    methods: ['POST'],
    otherMethods: 'pass',
    guards: [],
    async serve({ request }) {
      served += 1;
      await once(request, 'close');
    },
  });
  const { port } = await serveRow(t, row);
  const socket = connect(port, '127.0.0.1').resume();
  socket.on('error', () => undefined);
  socket.write('POST /api/slow HTTP/1.1\r\nhost: node\r\ncontent-length: 0\r\n\r\n'.repeat(500));
  await once(socket, 'close');
  assert.ok(served <= MOST_UNANSWERED, `${served} served`);
});

test('between the quick requests of one person the node takes up those of others', async (t) => {
  let served = 0;
  const serve = (): number => {
    const end = performance.now() + 1;
    while (performance.now() < end);
    served += 1;
    return served;
  };
  const row = route({
    path: '/api/quick',
    methods: ['GET', 'POST'],
    otherMethods: 'pass',
    guards: [],
    serve,
  });
  const { server, port } = await serveRow(t, row);

  let connected = 0;
  server.on('connection', () => {
    connected += 1;
  });
  const sockets = await Promise.all(
    Array.from({ length: 5 * ANSWERS_AT_ONCE }, async () => {
      const socket = connect(port, '127.0.0.1');
      await once(socket, 'connect');
      return socket;
    }),
  );
  await until(() => connected === sockets.length);
  const headers = 'host: node\r\nauthorization: Ada\r\ncontent-length: 0\r\n\r\n';
  const ask = (method: string) => (socket: Socket) =>
    socket.write(`${method} /api/quick HTTP/1.1\r\n${headers}`);
  const withLock = createQueueLock();
  for (const [what, most, begin] of [
    ['answers', ANSWERS_AT_ONCE, ask('GET')],
    ['changes', UPLOADS_AT_ONCE, ask('POST')],
    ['holders of a lock', 1, () => void withLock('', async () => serve())],
  ] as const) {
    served = 0;
    sockets.forEach(begin);
    while (served < sockets.length) {
      const before = served;
      await setImmediate();
      assert.ok(served - before <= most, `${served - before} ${what} in one turn`);
    }
  }
  for (const socket of sockets) socket.destroy();
});

test('newcomers don’t wait for each other, though all send the gateway’s one password', async (t) => {
  let waiting = 0;
  let goOn = (): void => undefined;
  const mayGoOn = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  const row = route({
    path: '/api/register',
    methods: ['POST'],
    otherMethods: 'pass',
    guards: [],
    async serve() {
      waiting += 1;
      await mayGoOn;
      return 'done';
    },
  });
  const { port } = await serveRow(t, row);
  const headers = { authorization: `Basic ${btoa('newcomer:club')}` };
  const calls = Array.from({ length: UPLOADS_AT_ONCE + 1 }, () =>
    fetch(`http://127.0.0.1:${port}/api/register`, { method: 'POST', headers }),
  );
  await until(() => waiting === calls.length);
  goOn();
  for (const { status } of await Promise.all(calls)) assert.equal(status, 200);
});
