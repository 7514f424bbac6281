import assert from 'node:assert/strict';
import { once } from 'node:events';
import { type IncomingMessage, request } from 'node:http';
import { text } from 'node:stream/consumers';
import { test } from 'node:test';
import { PASSWORD } from '../support/accounts.js';
import { startTestNode } from '../support/node.js';

test('no other web site changes anything, not even under a name that leads to this computer', async (t) => {
  t.mock.method(console, 'error', () => undefined);
  const node = await startTestNode(t);
  const { id, owner } = await node.foundOrganization();
  const { port } = new URL(node.address);
  let people = 0;

  async function statusOf(path: string, headers: Readonly<Record<string, string>>) {
    people += 1;
    const person = { email: `p${people}@example.org`, password: PASSWORD, displayName: 'Ann Bee' };
    const asking = request(`${node.address}${path}`, { method: 'POST', headers });
    asking.end(JSON.stringify(path.endsWith('register') ? person : {}));
    const [answer] = (await once(asking, 'response')) as [IncomingMessage];
    await text(answer);
    return answer.statusCode;
  }

  const evil = `evil.example:${port}`;
  const rebound = { host: evil, origin: `http://${evil}` };
  const authorization = `Bearer ${owner}`;
  const register = '/api/auth/register';
  const ensure = `/api/ai/orgs/${id}/telk/manager/ensure`;
  for (const [path, headers, status] of [
    [register, { 'sec-fetch-site': 'cross-site' }, 403],
    [register, { origin: 'https://evil.example' }, 403],
    [register, { origin: 'null' }, 403],
    [register, rebound, 403],
    // Its page can send whatever a proxy adds.
    [register, { ...rebound, 'x-forwarded-for': '192.0.2.7', 'x-forwarded-proto': 'https' }, 403],
    [ensure, { ...rebound, authorization }, 403],
    [register, {}, 200],
    [register, { origin: `http://localhost:${port}`, 'sec-fetch-site': 'same-origin' }, 200],
    [register, { origin: `http://[::1]:${port}`, 'sec-fetch-site': 'same-site' }, 200],
    // Behind a gateway, the node has whatever name the gateway has.
    [register, { origin: 'https://wovent.example.org', 'x-forwarded-proto': 'https' }, 200],
    [ensure, { origin: node.address, authorization }, 200],
  ] as const) {
    assert.equal(await statusOf(path, headers), status, JSON.stringify([path, headers]));
  }
});
