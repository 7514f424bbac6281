import assert from 'node:assert/strict';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { test } from 'node:test';
import { createRepeatedRequests } from '../../node-runtime/http/repeated-requests.js';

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
