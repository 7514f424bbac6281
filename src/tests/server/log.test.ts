// The node is made to fail in the ways that reach its log, each with a secret within reach.

import assert from 'node:assert/strict';
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { format } from 'node:util';
import { readAccounts } from '../../node-runtime/accounts/auth-service/database.js';
import { roomProof } from '../../node-runtime/common/envelopes.js';
import type { Answer } from '../support/accounts.js';
import { CONNECTION, REQUEST } from '../support/bridge.js';
import { stepFor } from '../support/missions.js';
import { answering, saying, startModelService } from '../support/model-service.js';
import { startTestNode } from '../support/node.js';
import { API_KEY, failsWith, startProviders } from '../support/providers.js';
import { until } from '../support/until.js';
import { LESSON, QUESTION, startWorkforceNode } from '../support/workforce.js';
import { methodsOf, pathOf } from './route-calls.js';
import { openWorkload } from './workload.js';

/** Short, since a parser's message quotes only a few characters. */
const MARK = 'hush';

function watchLog(t: TestContext) {
  const lines: string[] = [];
  for (const level of ['log', 'warn', 'error'] as const) {
    t.mock.method(console, level, (...parts: unknown[]) => void lines.push(format(...parts)));
  }
  return {
    count: (part: string): number => lines.filter((line) => line.includes(part)).length,
    holdsNoneOf: (...secrets: readonly string[]): void =>
      assert.deepEqual(
        lines.filter((line) => secrets.some((secret) => line.includes(secret))),
        [],
      ),
  };
}

test('no log line holds what a request carried', async (t) => {
  const log = watchLog(t);
  const node = await startTestNode(t);
  const { id, owner } = await node.foundOrganization();
  await node.call('POST', `/api/ai/orgs/${id}/telk/manager/ensure`, owner, {});
  const secret = (await readAccounts(node.root)).orgs[0]?.secret ?? '';
  const proof = roomProof(Buffer.from(secret, 'base64url'));
  const fields = `password code apiKey provider question objective content title action mode
    employeeId timeZone messages templates scopes ${MARK}`.split(/\s+/);
  const bodies = [
    `{"text": ${MARK}}`,
    JSON.stringify(Object.fromEntries(fields.map((name) => [name, MARK]))),
    JSON.stringify({ action: MARK, mode: MARK }),
    JSON.stringify({ timeZone: MARK }),
    JSON.stringify([MARK]),
  ];
  for (const row of await node.listRoutes()) {
    const path = `${pathOf(row, id, MARK)}?token=${MARK}`;
    for (const method of methodsOf(row)) {
      for (const body of method === 'GET' ? [undefined] : bodies) {
        const headers = { 'x-workspace-proof': proof, 'x-wovent-title': MARK };
        await (await node.ask(method, path, owner, body, headers)).arrayBuffer();
      }
    }
  }
  assert.ok(log.count('Refused: ') > 100);
  log.holdsNoneOf(MARK, owner, proof, secret);
});

test('no log line holds what a failing model or provider was sent or has said', async (t) => {
  const log = watchLog(t);
  t.mock.timers.enable({ apis: ['setInterval'] });
  const [service, providers] = [await startModelService(t), await startProviders(t)];
  const local = await startWorkforceNode(t);
  const served = await startWorkforceNode(t, {
    ...service.environment,
    TELK_MODEL_API_KEY: API_KEY,
  });
  const said = `${MARK} ${API_KEY} ${QUESTION}`;

  /**
   * Fails once for a member who waits for the answer, and once in a mission's step, where only the
   * log gives the reason.
   */
  async function failTwice(node: typeof local): Promise<void> {
    const [refusals, steps] = [log.count('/execute'), log.count('TELK continuity: step')];
    await assert.rejects(node.execute());
    assert.equal(log.count('/execute'), refusals + 1);
    await node.call('POST', `${node.ai}/telk/manager/ensure`, node.owner, {});
    await node.call('POST', `${node.ai}/telk/missions`, node.owner, { steps: [stepFor(node)] });
    await until(() => {
      t.mock.timers.tick(15_000);
      return log.count('TELK continuity: step') > steps;
    });
  }

  for (const script of [
    { errors: said, output: said, exitCode: 1 },
    { output: JSON.stringify({ error: 'OSError', message: said }), exitCode: 1 },
    { output: said },
    { receipt: { answer: said, schema: said } },
  ]) {
    local.adapter.behave(script);
    await failTwice(local);
  }
  for (const behaviour of [
    (response) => response.writeHead(401, MARK).end(JSON.stringify({ error: said })),
    (response) => response.end(said),
    saying(said),
    answering(said, [MARK]),
  ] satisfies (typeof service.behaviour)[]) {
    service.behaviour = behaviour;
    await failTwice(served);
  }

  const bridge = `/api/ai-bridge/orgs/${local.id}`;
  const delegated = { ...CONNECTION, scope: 'organization', allowVeskDelegation: true };
  await local.call('POST', `${bridge}/connections`, local.owner, delegated);
  await local.grant(local.employeeId, ['ai.reason', 'ai.bridge.delegate']);
  for (const behaviour of [
    failsWith(401),
    failsWith(302, { location: `https://example.org/${MARK}` }),
    (response) => response.end(said),
    (response) => response.end(JSON.stringify({ error: { message: said } })),
  ] satisfies (typeof providers.behaviour)[]) {
    providers.behaviour = behaviour;
    await failTwice(local);
    const request = { ...REQUEST, scope: 'organization' };
    await assert.rejects(local.call('POST', `${bridge}/run`, local.owner, request), /Provider/);
  }

  log.holdsNoneOf(MARK, API_KEY, QUESTION, LESSON, REQUEST.prompt, local.owner, served.owner);
});

test('no log line holds a piece of a damaged file', async (t) => {
  const log = watchLog(t);
  const { node, root, organizationId, writersFor } = await openWorkload(t, {});
  const { owner } = node;
  const writers = await writersFor(
    {
      async call(path, token, body, headers) {
        const sent = Buffer.isBuffer(body) ? body : JSON.stringify(body);
        const response = await node.ask(body ? 'POST' : 'GET', path, token, sent, headers);
        assert.ok(response.ok, path);
        return (await response.json()) as Answer;
      },
    },
    1,
  );
  for (const { write } of writers) await write();
  await node.call('POST', `/api/ai-bridge/orgs/${organizationId}/connections`, owner, CONNECTION);
  const secret = (await readAccounts(root)).orgs[0]?.secret ?? '';
  const proof = { 'x-workspace-proof': roomProof(Buffer.from(secret, 'base64url')) };
  const readings = (await node.listRoutes())
    .filter((row) => methodsOf(row).includes('GET'))
    .map((row) => pathOf(row, organizationId, 'x'));
  const read = async (path: string) =>
    (await node.ask('GET', path, owner, undefined, proof)).arrayBuffer();

  const names = await readdir(root, { recursive: true });
  for (const path of names
    .filter((name) => name.endsWith('.json'))
    .map((name) => join(root, name))) {
    const sound = await readFile(path, 'utf8');
    // The parser's own message quotes the text around the place where it stopped.
    for (const damaged of [`{"key": ${MARK}}`, sound.replace(/":\s*"[^"]*/g, `":"${MARK}`)]) {
      await writeFile(path, damaged);
      await Promise.all(readings.map(read));
    }
    await writeFile(path, sound);
  }

  assert.ok(log.count('SyntaxError') > 0);
  log.holdsNoneOf(MARK, owner, secret, API_KEY);
});
