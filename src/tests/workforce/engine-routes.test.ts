import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createInterface } from 'node:readline';
import { test } from 'node:test';
import { isProcessAlive } from '../../node-runtime/common/child-process.js';
import { resultDigest } from '../../node-runtime/workforce/node-authority.js';
import { fieldsOf, listOf } from '../../public/common/fields.js';
import { signedResultOfReply } from '../../public/workforce/signed-result.js';
import { refused } from '../support/node.js';
import { spawnNode } from '../support/program.js';
import { SCRIPTED_ANSWER } from '../support/scripted-model.js';
import { dataRoot } from '../support/sealed-organization.js';
import { until } from '../support/until.js';
import { QUESTION, startWorkforceNode } from '../support/workforce.js';

const jobStates = (root: string) =>
  listOf(dataRoot(root).read('wovent-owner-node/node-enrollments-and-audit.json').jobs).map(
    (job) => fieldsOf(job).status,
  );

test('an owner gets an answer whose receipt verifies; everybody else gets their refusal', async (t) => {
  t.mock.method(console, 'error', () => undefined);
  const node = await startWorkforceNode(t);
  const { ai, call, execute, owner, admin, editor, employeeId, grantId } = node;
  // Any editor's device can write such a record; it must not hide the others' readiness.
  await node.write('ai-employee', { name: 'Odd' }, 'not-an-id');
  const { employees } = await call('GET', `${ai}/readiness`, admin);
  assert.deepEqual(
    listOf(employees).map((each) => fieldsOf(each).code),
    ['READY'],
  );
  const reply = await execute();
  const { receipt, signature } = reply.nodeSignedReceipt;
  assert.equal(reply.response, SCRIPTED_ANSWER);
  assert.equal(resultDigest(signedResultOfReply(reply)), receipt.resultSha256);
  const verified = await call('POST', `${ai}/receipts/verify`, admin, { receipt, signature });
  assert.deepEqual([verified.valid, verified.taskId], [true, reply.jobId]);

  const task = { employeeId, question: QUESTION };
  const grant = { employeeId, scopes: ['ai.reason'] };
  const changed = { receipt: { ...receipt, employeeId: grantId }, signature };
  const foreign = { origin: 'http://evil.example' };
  const proxied = { 'x-forwarded-for': '203.0.113.9' };
  const cases: [string, string, object | undefined, number, RegExp, Record<string, string>?][] = [
    ['POST execute', editor, task, 403, /^Organization AI execution access denied$/],
    ['POST execute', owner, task, 403, /^Cross-origin agent execution denied$/, foreign],
    ['POST execute', owner, task, 403, /^Owner-local VESK node only$/, proxied],
    ['POST execute', owner, { question: 'x'.repeat(4096) }, 413, /^Request too large$/],
    ['GET execute', owner, undefined, 405, /^Method not allowed$/],
    ['GET readiness', editor, undefined, 403, /^Organization AI readiness requires/],
    ['GET readiness', owner, undefined, 403, /^Owner-local VESK readiness only$/, proxied],
    ['GET nodes', editor, undefined, 403, /^Verified organization administrator required$/],
    ['POST nodes', owner, {}, 404, /^Unknown node endpoint$/],
    ['GET nodes/enroll', owner, undefined, 405, /^Unsupported node enrollment method$/],
    ['POST nodes/enroll', admin, grant, 403, /^Only organization owner/],
    ['POST nodes/enroll', owner, grant, 403, /^Cross-origin node authorization denied$/, foreign],
    ['POST nodes/enroll', owner, grant, 403, /^Local owner-node enrollment only$/, proxied],
    ['POST nodes/enroll', owner, { ...grant, days: 9 }, 400, /^Invalid node enrollment schema$/],
    ['POST nodes/enroll', owner, { ...grant, employeeId: grantId }, 403, /^Employee is not/],
    ['POST nodes/enroll', owner, { ...grant, scopes: ['tests.fixed'] }, 403, /^Fixed diagnostics/],
    ['POST nodes/revoke', owner, {}, 400, /^Invalid enrollment identifier$/],
    ['POST receipts/verify', owner, changed, 403, /^Node signature does not verify$/],
    ['POST receipts/verify', owner, reply.nodeSignedReceipt, 400, /^Invalid receipt verification/],
  ];
  for (const [line, token, body, status, message, headers] of cases) {
    const [method = '', path] = line.split(' ');
    const sent = body && JSON.stringify(body);
    const answer = await refused(await node.ask(method, `${ai}/${path}`, token, sent, headers));
    assert.equal(answer[0], status, line);
    assert.match(String(answer[1]), message);
  }
  await call('POST', `${ai}/nodes/revoke`, owner, { grantId });
  await assert.rejects(execute(), /VESK node is not enrolled/);
});

test('a question that nobody waits for any more is given up, and the node is free again', async (t) => {
  t.mock.method(console, 'error', () => undefined);
  const { root, address, ai, owner, employeeId, adapter, execute } = await startWorkforceNode(t);
  adapter.behave({ hangs: true });
  const page = new AbortController();
  const asked = fetch(`${address}${ai}/execute`, {
    method: 'POST',
    headers: { authorization: `Bearer ${owner}` },
    body: JSON.stringify({ employeeId, question: QUESTION }),
    signal: page.signal,
  });
  const { pid } = await until(() => adapter.calls()[0]);
  page.abort();
  await assert.rejects(asked);
  await until(() => jobStates(root)[0] === 'failed');
  assert.equal(isProcessAlive(pid), false);
  adapter.behave({});
  const reply = await until(() => execute().catch(() => null));
  assert.equal(reply.response, SCRIPTED_ANSWER);
});

test('a model that fails, a stop and a kill each end the job, and the next task runs', async (t) => {
  t.mock.method(console, 'error', () => undefined);
  const { root, ai, owner, employeeId, adapter, execute, restart } = await startWorkforceNode(t);
  adapter.behave({ output: 'Once upon a time' });
  await assert.rejects(execute(), /VESK model receipt verification failed/);

  adapter.behave({ hangs: true });
  const stopped = assert.rejects(execute());
  const { pid } = await until(() => adapter.calls()[1]);
  await restart(async () => {
    await stopped;
    assert.deepEqual([isProcessAlive(pid), jobStates(root)], [false, ['failed', 'failed']]);

    const env = { PORT: '0', COLLAB_DATA_DIR: root, WOVENT_VESK_ADAPTER: adapter.path };
    const doomed = spawnNode(t, env);
    const [line] = await once(createInterface(doomed.stdout), 'line');
    const killed = assert.rejects(
      fetch(`${String(line).split(' ').at(-1)}${ai}/execute`, {
        method: 'POST',
        headers: { authorization: `Bearer ${owner}` },
        body: JSON.stringify({ employeeId, question: QUESTION }),
      }),
    );
    const orphan = await until(() => adapter.calls()[2]);
    doomed.kill('SIGKILL');
    await Promise.all([once(doomed, 'exit'), killed]);
    process.kill(orphan.pid);
  });
  adapter.behave({});
  await execute();
  assert.deepEqual(jobStates(root), ['failed', 'failed', 'interrupted', 'review-required']);
  assert.equal(adapter.calls().length, 4);
});
