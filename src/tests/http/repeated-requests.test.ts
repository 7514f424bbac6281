import assert from 'node:assert/strict';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { test } from 'node:test';
import { MOST_PLACES } from '../../node-runtime/http/places.js';
import { createRepeatedRequests } from '../../node-runtime/http/repeated-requests.js';
import { guard, route } from '../../node-runtime/http/route.js';
import { serveRow } from '../support/route-table.js';
import { until } from '../support/until.js';

const requestOf = (authorization: string, url = '/api/orgs') =>
  ({
    method: 'POST',
    url,
    complete: true,
    headers: { authorization, 'x-wovent-call': 'one call' },
  }) as unknown as IncomingMessage;

function createResponse() {
  const sent = { status: 0, body: '' };
  const response = {
    writeHead(status: number) {
      sent.status = status;
      return response;
    },
    write: () => true,
    end(body: string | Buffer) {
      sent.body = String(body);
    },
  };
  return { sent, response: response as unknown as ServerResponse };
}

test('a failed call is tried again by one of its copies, and no answer reaches another member', async () => {
  const serveOnce = createRepeatedRequests();
  let served = 0;
  const call = async (request: IncomingMessage): Promise<unknown> => {
    const { sent, response } = createResponse();
    await serveOnce(request, response, async () => {
      served += 1;
      const number = served;
      await Promise.resolve();
      response.writeHead(number === 1 ? 500 : 200).end(`answer ${number}`);
    });
    return [sent.status, sent.body];
  };
  const copies = Array.from({ length: 3 }, () => call(requestOf('Ada')));
  assert.deepEqual(await Promise.all(copies), [
    [500, 'answer 1'],
    [200, 'answer 2'],
    [200, 'answer 2'],
  ]);
  assert.deepEqual(await call(requestOf('Ben')), [200, 'answer 3']);
  assert.deepEqual(await call(requestOf('Ada', '/api/other')), [200, 'answer 4']);
});

test('no other calls make the node forget an answer that was paid for', async () => {
  const serveOnce = createRepeatedRequests();
  let served = 0;
  const call = (url: string, status = 200): Promise<void> => {
    const { response } = createResponse();
    return serveOnce(requestOf('Ada', url), response, async () => {
      served += 1;
      response.writeHead(status).end('');
    });
  };
  await call('/api/ai-bridge/orgs/club/run');
  for (let number = 0; number < 1000; number += 1) {
    await call(`/api/workspaces/${number}`);
    await call(`/api/ai-bridge/orgs/${number}/run`, 403);
  }
  served = 0;
  await call('/api/ai-bridge/orgs/club/run');
  assert.equal(served, 0);
});

test('a call whose connection broke while it waited for its turn is carried out by its copy', async (t) => {
  const arrived: IncomingMessage[] = [];
  let goOn = (): void => undefined;
  const mayGoOn = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  const row = route({
    path: '/api/change',
    methods: ['POST'],
    otherMethods: 'pass',
    guards: [guard.check(({ request }) => arrived.push(request))],
    serve: () => mayGoOn.then(() => 'done'),
  });
  const { port } = await serveRow(t, row);

  const call = (name: string, signal: AbortSignal | null = null) =>
    fetch(`http://127.0.0.1:${port}/api/change`, {
      method: 'POST',
      headers: { authorization: 'Ada', 'x-wovent-call': name },
      signal,
    });
  const others = Array.from({ length: MOST_PLACES }, (_, number) => call(String(number)));
  // Each is looked at again when its turn has come.
  await until(() => arrived.length === 2 * MOST_PLACES);
  const connection = new AbortController();
  const lost = call('lost', connection.signal);
  await until(() => arrived.length > 2 * MOST_PLACES);
  connection.abort();
  await assert.rejects(lost);
  await until(() => arrived.at(-1)?.destroyed === true);
  const copy = call('lost');
  goOn();
  assert.equal(await (await copy).json(), 'done');
  await Promise.all(others);
});

test('a long answer is not held in memory while it is sent', async () => {
  const { response } = createResponse();
  const part = Buffer.alloc(1024 * 1024);
  const before = process.memoryUsage().arrayBuffers;
  let held = 0;
  await createRepeatedRequests()(requestOf('Ada'), response, async () => {
    response.writeHead(200);
    for (let count = 0; count < 64; count += 1) response.write(part);
    held = process.memoryUsage().arrayBuffers - before;
    response.end('');
  });
  assert.ok(held < 16 * part.length, `${held} bytes`);
});
