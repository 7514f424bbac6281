// Walks the whole route table of a started node, so a new row is tested by being there. Requests come
// from the node's own machine and origin: nothing but the missing right can be what refuses them.

import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import type { Method, Route } from '../node-runtime/http/route.js';
import { refused, startTestNode } from './support/node.js';
import { tableOf } from './support/route-table.js';

/** The rows that anybody may call. */
const PUBLIC: ReadonlySet<string> = new Set([
  '/api/health',
  '/api/auth/register',
  '/api/auth/login',
  '/api/auth/recover',
  // Never answers anything but 404 or 405.
  '/api/ai/mesh/{rest:rest}',
]);

interface Particulars {
  /** What stands in the path for a `text` or `rest` id. */
  readonly segment?: string;
  /** A body that the row accepts, where its service reads that before it asks who calls. */
  readonly body?: object;
  /** The 401 or 403 of a row whose callers prove themselves with something else than a session. */
  readonly refusal?: readonly [401 | 403, string];
  /** Why a member of no organization is not refused as one. */
  readonly strangers?: string;
}

const workerRow = (body: object): Particulars => ({
  body,
  refusal: [403, 'Worker identity or enrollment revoked'],
});

const makersRow: Particulars = {
  refusal: [403, 'Corporate legal sources are available only to the KRT local organization'],
};

/** By path, what a row needs for a request to get as far as its guard. */
const PARTICULARS: Readonly<Record<string, Particulars>> = {
  '/api/ai/mesh/workers/{nodeId}/activate': workerRow({ challenge: '' }),
  '/api/ai/mesh/workers/{nodeId}/heartbeat': workerRow({ availableRamMb: 0, modelReady: false }),
  '/api/ai/mesh/workers/{nodeId}/claim': workerRow({}),
  '/api/ai/mesh/workers/{nodeId}/complete': workerRow({ jobId: randomUUID(), result: {} }),
  '/api/ai-bridge/orgs/{organizationId}/coordinate{rest:rest}': {
    refusal: [403, 'VESK custom voice requires owner-local node or approved HTTPS voice gateway'],
  },
  '/api/ai-bridge/orgs/{organizationId}/voice': { body: { coordinationId: randomUUID() } },
  '/api/orgs/{organizationId}/legal-templates': makersRow,
  '/api/orgs/{organizationId}/legal-templates/{sourceId:digest}': makersRow,
  '/api/orgs/{organizationId}/{rest:rest}': {
    strangers: 'Each account endpoint checks the role itself, and has a test of its own for it',
  },
};

const NO_SESSION = [401, 'Registration or sign-in required'];
const NO_MEMBER = [403, 'Organization access denied'];
const ALL_METHODS: readonly Method[] = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE'];

const methodsOf = ({ methods }: Route) => (methods === 'any' ? ALL_METHODS : methods);

const pathOf = ({ path }: Route, organizationId: string): string =>
  path.replace(/\{(\w+)(?::(\w+))?\}/g, (_, name: string, form?: string) => {
    if (form === 'text' || form === 'rest') return PARTICULARS[path]?.segment ?? 'something';
    if (form === 'digest') return '0'.repeat(64);
    return name === 'organizationId' ? organizationId : randomUUID();
  });

test('every route but the public ones refuses who has no session or is no member', async (t) => {
  t.mock.method(console, 'error', () => undefined);
  const { listRoutes, ask, foundOrganization } = await startTestNode(t);
  const routes = await listRoutes();
  const { id, stranger } = await foundOrganization();
  const table = tableOf(routes);
  const faults: string[] = [];

  for (const route of routes.filter(({ path }) => !PUBLIC.has(path))) {
    const { body = {}, refusal, strangers } = PARTICULARS[route.path] ?? {};
    const path = pathOf(route, id);
    const callers: [who: string, token: string, expected: readonly unknown[]][] = [
      ['without a session', '', refusal ?? NO_SESSION],
      ['with a made-up session', 'x'.repeat(43), refusal ?? NO_SESSION],
    ];
    if (route.path.includes('{organizationId') && !strangers) {
      callers.push(['for a stranger', stranger, refusal ?? NO_MEMBER]);
    }
    // Where an earlier row answers in its place, the refusal would prove nothing of this one.
    const reached: Method[] = [];
    for (const method of methodsOf(route)) {
      const found = await table.find({ method }, new URL(`http://node${path}`));
      if (found?.route === route) reached.push(method);
    }
    if (reached.length === 0) faults.push(`${route.path} is hidden by an earlier row`);
    for (const method of reached) {
      for (const [who, token, expected] of callers) {
        const sent = method === 'GET' ? undefined : JSON.stringify(body);
        const response = await ask(method, path, token, sent, {
          'content-type': 'application/json',
        });
        const answer = (await refused(response).catch(() => [response.status])).join(' ');
        if (answer !== expected.join(' ')) faults.push(`${method} ${route.path} ${who}: ${answer}`);
      }
    }
  }
  assert.deepEqual(faults, []);

  const known = new Set(routes.map(({ path }) => path));
  const stale = [...PUBLIC, ...Object.keys(PARTICULARS)].filter((path) => !known.has(path));
  assert.deepEqual(stale, [], 'an exception that names no row');
});
