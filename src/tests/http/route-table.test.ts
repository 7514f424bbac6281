import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, type IncomingMessage } from 'node:http';
import { type TestContext, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import type { ManagerPrincipal } from '../../node-runtime/accounts/auth-service/principals.js';
import { withPath } from '../../node-runtime/common/files.js';
import { demand, refusal } from '../../node-runtime/common/refusal.js';
import { createRequestHandler } from '../../node-runtime/http/http-router.js';
import { listen, stopListening } from '../../node-runtime/http/listen.js';
import { guard, type Route, route, withStatus } from '../../node-runtime/http/route.js';
import { REFUSAL_HEADER } from '../../public/common/refusal-codes.js';
import { is } from '../../public/common/shapes.js';
import { tableOf } from '../support/route-table.js';

const ID = 'a1b2c3d4-2222-4333-8444-555555555555';

/** Serves some rows; the headers `role` and `remote` say who calls and from where. */
async function serve(t: TestContext, ...routes: readonly Route[]) {
  const logged: string[] = [];
  const table = tableOf(routes, {
    localOwnerRequest: ({ headers }: IncomingMessage) => !headers.remote,
    async authorizeAIManager({ headers }, organizationId) {
      if (!headers.role) throw refusal(401, 'Sign in');
      return { organizationId, organizationRole: headers.role } as ManagerPrincipal;
    },
  });
  const logError = (line: string) => void logged.push(line);
  const handler = createRequestHandler({ table, serveStatic: async () => undefined, logError });
  const server = createServer();
  const port = await listen(server, handler, { port: 0, host: '127.0.0.1' });
  const stop = () => stopListening(server, handler);
  t.after(stop);
  const ask = (method: string, path: string, headers = {}, body: string | null = null) =>
    fetch(`http://127.0.0.1:${port}${path}`, { method, headers, body });
  return { ask, logged, server, stop };
}

const outcome = async (asked: Promise<Response>) => {
  const response = await asked;
  return [response.status, await response.json()];
};

test('a body’s limit allows texts of the same length in every script', async (t) => {
  const row = { path: '/api/texts', methods: ['POST'], otherMethods: 'pass', guards: [] } as const;
  const echo = route({ ...row, body: { limit: 12 }, serve: ({ body }) => [body] });
  const { ask } = await serve(t, echo);
  for (const text of ['x', 'Ж', '船', '\n', '"', '\u0001', '\\']) {
    const send = (length: number) => ask('POST', row.path, {}, JSON.stringify(text.repeat(length)));
    assert.deepEqual(await outcome(send(10)), [200, [text.repeat(10)]]);
    assert.deepEqual(await outcome(send(11)), [413, { error: 'Request too large' }]);
  }
});

test('guards refuse in the order of their row, and all before the body is read', async (t) => {
  const { ask, logged } = await serve(
    t,
    route({
      path: '/api/orgs/{organizationId}/jobs/{name:text}',
      methods: ['POST'],
      otherMethods: { refuse: 'Post it' },
      guards: [
        guard.ownerLocal('Not from here'),
        guard.method,
        guard.aiUser,
        guard.administrator('Not\nan admin'),
        guard.origin('Foreign'),
        guard.owner('Not the owner'),
      ],
      body: { limit: 8, tooLong: 'Too long' },
      private: true,
      serve: ({ ids, principal, body }) =>
        withStatus(201, [ids.name, principal.organizationId, body]),
    }),
  );
  const path = `/api/orgs/${ID}/jobs/secret-name?token=secret`;
  const [origin, long] = ['http://elsewhere.example', '"a secret body"'];
  for (const [method, headers, body, status, error] of [
    ['PUT', { remote: '1', origin }, long, 403, 'Not from here'],
    ['PUT', { origin }, long, 405, 'Post it'],
    ['POST', { origin }, long, 401, 'Sign in'],
    ['POST', { origin, role: 'editor' }, long, 403, 'Not\nan admin'],
    ['POST', { origin, role: 'admin' }, long, 403, 'Foreign'],
    ['POST', { origin: 'null', role: 'owner' }, long, 403, 'Foreign'],
    ['POST', { role: 'admin' }, long, 403, 'Not the owner'],
    ['POST', { role: 'owner' }, long, 413, 'Too long'],
    ['POST', { role: 'owner' }, '', 400, 'Invalid JSON'],
  ] as const) {
    assert.deepEqual(await outcome(ask(method, path, headers, body)), [status, { error }]);
    assert.equal(
      logged.pop(),
      `Refused: ${method} /api/orgs/{organizationId}/jobs/{name:text} organization=${ID} ${status} ${error.replace('\n', ' ')}`,
    );
  }
  const { headers } = await ask('POST', path, { remote: '1' });
  assert.equal(headers.get(REFUSAL_HEADER), 'OWNER_LOCAL_ONLY');
  const served = await ask('POST', path, { role: 'owner' }, '[1]');
  assert.deepEqual([served.status, await served.json()], [201, ['secret-name', ID, [1]]]);
  assert.equal(served.headers.get('cache-control'), 'private, no-store');
});

test('the first row that matches path and id owns a request, unless it passes a method on', async (t) => {
  const row = (path: string, otherMethods: Route['otherMethods']) =>
    route({ path, methods: ['GET'], otherMethods, guards: [], serve: () => path });
  const { ask, logged } = await serve(
    t,
    row('/api/a/{id:uuid}', 'pass'),
    row('/api/a/{id}', { refuse: 'Get it' }),
    row('/api/a.b{more:rest}', 'pass'),
    route({
      path: '/api/broken',
      methods: 'any',
      otherMethods: 'pass',
      guards: [],
      serve: () => Promise.reject(new Error('the password is 123')),
    }),
    route({
      path: '/api/damaged',
      methods: 'any',
      otherMethods: 'pass',
      guards: [],
      serve: () => withPath('/data/7.json', () => demand(is.id, 7, 500, 'Integrity failure')),
    }),
  );
  const unknown = [404, { error: 'Unknown endpoint' }];
  for (const [method, path, expected] of [
    ['GET', `/api/a/${ID}`, [200, '/api/a/{id:uuid}']],
    ['GET', `/api/a/${'-'.repeat(36)}`, [200, '/api/a/{id}']],
    ['PUT', `/api/a/${ID}`, [405, { error: 'Get it' }]],
    ['GET', '/api/a.b', [200, '/api/a.b{more:rest}']],
    ['GET', '/api/a-b', unknown],
    ['GET', `/api/a/${ID}/more`, unknown],
    ['GET', '/api/broken', [500, { error: 'Server error' }]],
    ['GET', `/api/a/${ID.toUpperCase()}`, unknown],
  ] as const) {
    assert.deepEqual(await outcome(ask(method, path)), expected, path);
  }
  assert.equal(logged.pop(), 'Refused: GET (no route) 404 Unknown endpoint');
  assert.deepEqual(await outcome(ask('GET', '/api/damaged')), [
    500,
    { error: 'Integrity failure' },
  ]);
  assert.equal(
    logged.pop(),
    'Refused: GET /api/damaged 500 Integrity failure: /data/7.json',
    'only the log names the file',
  );
});

test('a node that stops lets a request finish its write', async (t) => {
  let isWritten = false;
  const { ask, server, stop } = await serve(
    t,
    route({
      path: '/api/slow',
      methods: 'any',
      otherMethods: 'pass',
      guards: [],
      async serve({ response }) {
        await once(response, 'close');
        await setImmediate();
        isWritten = true;
        return {};
      },
    }),
  );
  const cut = assert.rejects(ask('GET', '/api/slow'));
  await once(server, 'request');
  await stop();
  assert.ok(isWritten);
  await cut;
});
