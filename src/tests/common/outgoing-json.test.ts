import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { postJson } from '../../node-runtime/common/outgoing-json.js';

setFlagsFromString('--expose-gc');
const collectGarbage = runInNewContext('gc') as () => void;

for (const place of ['status', 'body']) {
  test(`a call that waits for the ${place} can be ended also after a garbage collection`, {
    timeout: 60_000,
  }, async (t) => {
    const server = createServer().listen(0, '127.0.0.1');
    t.after(() => server.close().closeAllConnections());
    await once(server, 'listening');
    const stop = new AbortController();
    const statusArrived = new EventTarget();
    const outcome = postJson({
      url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
      body: {},
      timeoutMs: 120_000,
      mostBytes: 100,
      signal: stop.signal,
      fetch: (url, init) =>
        fetch(url, init).finally(() => statusArrived.dispatchEvent(new Event('status'))),
    });
    const [, response] = (await once(server, 'request')) as [IncomingMessage, ServerResponse];
    if (place === 'body') {
      response.write('{"half":');
      await once(statusArrived, 'status');
    }
    for (let round = 0; round < 3; round += 1) {
      await nextTurn();
      collectGarbage();
    }
    stop.abort(new Error('Stopped'));
    await Promise.all([assert.rejects(outcome, /Stopped/), once(response, 'close')]);
  });
}
