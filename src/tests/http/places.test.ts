import assert from 'node:assert/strict';
import { once } from 'node:events';
import { connect, type Socket } from 'node:net';
import { test } from 'node:test';
import { refusal } from '../../node-runtime/common/refusal.js';
import { MOST_UNANSWERED } from '../../node-runtime/http/http-router.js';
import { MOST_PLACES } from '../../node-runtime/http/places.js';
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
  for (let count = 0; count <= 2 * MOST_PLACES; count += 1) await open(1);
  await until(() => made.get('Ada') === MOST_PLACES);

  const headers = { authorization: 'Ben' };
  const answer = await fetch(`http://127.0.0.1:${port}/api/long`, { headers });
  assert.equal(((await answer.json()) as string).length, LONG.length);
  assert.equal(made.get('Ada'), MOST_PLACES);

  // Who leaves while they wait gets none made.
  const waiting = MOST_PLACES + 2;
  sockets[waiting]?.destroy();
  await until(() => connections[waiting]?.destroyed);
  // A phone that has fallen asleep makes room for the next after a while.
  for (const connection of connections) if (connection.timeout) connection.emit('timeout');
  await until(() => made.get('Ada') === 2 * MOST_PLACES);

  // Who was signed out while waiting gets nothing more.
  isWelcome = false;
  const last = sockets.pop();
  assert.ok(last);
  for (const socket of sockets) socket.destroy();
  await once(last.resume(), 'data');
  assert.deepEqual(Object.fromEntries(made), { Ada: 2 * MOST_PLACES, Ben: 1 });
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
  const { port } = await serveRow(t, row, { signedInUserId: async () => '' });
  const headers = { authorization: `Basic ${btoa('newcomer:club')}` };
  const calls = Array.from({ length: MOST_PLACES + 1 }, () =>
    fetch(`http://127.0.0.1:${port}/api/register`, { method: 'POST', headers }),
  );
  await until(() => waiting === calls.length);
  goOn();
  for (const { status } of await Promise.all(calls)) assert.equal(status, 200);
});
