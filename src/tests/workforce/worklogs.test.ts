import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { type TestContext, test } from 'node:test';
import { sealOperation } from '../../node-runtime/common/envelopes.js';
import { createPlanningResolvers } from '../../node-runtime/workforce/planning-resolvers.js';
import { refuses } from '../support/accounts.js';
import { openWorkforce, QUESTION } from '../support/workforce.js';

async function withResult(t: TestContext) {
  const workforce = await openWorkforce(t);
  const { executor, organizationId, employeeId, assignmentId, requester, model } = workforce;
  model.answer = () => ({ cpuOnly: false, remoteManaged: true });
  const task = { orgId: organizationId, employeeId, assignmentId, requester };
  const result = await executor.executeApproved(task);
  const step = { organizationId, missionId: randomUUID(), phase: 'specialist', result };
  const remote = {
    ...result,
    assignmentId,
    requestedBy: requester.userId,
    workerId: randomUUID(),
    workerFingerprint: 'f',
    workerRequestSignature: 's',
    sourceSnapshotSha256: 'a',
    encryptedJobSha256: 'b',
  };
  return { ...workforce, result, step, remote };
}

test('a queued worklog carries a receipt that verifies, and where the answer was really made', async (t) => {
  const { appendQueuedReceipt, organizationId, result, records, authority, requester } =
    await withResult(t);
  const id = await appendQueuedReceipt({ organizationId, result });
  const [worklog] = await records('ai-worklog');
  const { nodeReceipt, nodeReceiptSignature, ...values } = worklog?.values ?? {};
  assert.deepEqual(
    [worklog?.id, values.question, values.modelCpuOnly, values.reviewState, values.sourceHashes],
    [id, QUESTION, false, 'pending', result.sourceHashes],
  );
  const payload = { receipt: nodeReceipt, signature: nodeReceiptSignature };
  const { taskId } = await authority.verifySigned({ organizationId, requester, payload });
  assert.equal(taskId, values.nodeTaskId);
  const foreign = appendQueuedReceipt({ organizationId: randomUUID(), result });
  await refuses(foreign, 403, 'A verified node receipt is required');
});

test('each phase of a mission is stored once, with its draft note', async (t) => {
  const { appendAutonomousReceipt: append, step, records, write, employeeId } = await withResult(t);
  const [stored] = await Promise.all([
    append({ ...step, createWorkProduct: true }),
    refuses(append(step), 409, 'Autonomous receipt already persisted; no duplicate work'),
  ]);
  const [[worklog], [note]] = [await records('ai-worklog'), await records('note')];
  assert.deepEqual(stored, { worklogId: note?.values.sourceWorklogId, artifactId: note?.id });
  assert.deepEqual([worklog?.values.artifactId, note?.values.title], [note?.id, 'AI draft: Mara']);
  assert.equal(worklog?.values.modelCpuOnly, false);
  assert.equal((await append({ ...step, phase: 'peer-review-2' })).artifactId, null);

  for (const fault of [
    { phase: 'specialist-6' },
    { phase: 'peer-review-1' },
    { phase: 'graph-A1B2C3D4-2222-4333-8444-555555555555' },
    { missionId: 'mission' },
    { result: { ...step.result, externalActionsExecuted: true } },
  ]) {
    await refuses(append({ ...step, ...fault }), 403, 'Autonomous receipt integrity denied');
  }
  await write('ai-employee', null, employeeId);
  const late = append({ ...step, phase: 'specialist-2' });
  await refuses(late, 403, 'Employee no longer belongs to this organization');
});

test('a full room refuses a mission, and still takes a queued job and a mesh job, once', async (t) => {
  const { organizationId, result, step, remote, notices, ...node } = await withResult(t);
  const { key, ops } = await node.loadOrganization(organizationId);
  const filler = { opId: 'x', actor: 'a', clock: 1, entityType: 'note', entityId: 'x' } as const;
  const copies = Array.from({ length: 30_000 - ops.length }, () => filler);
  await node.rooms.appendToRoom(
    organizationId,
    copies.map((each) => sealOperation(key, each)),
  );
  await refuses(node.appendAutonomousReceipt(step), 413, 'Organization capacity exceeded');
  await node.appendQueuedReceipt({ organizationId, result });
  const ids = await Promise.all([node.appendMeshReceipt(remote), node.appendMeshReceipt(remote)]);
  assert.deepEqual(ids, [result.jobId, result.jobId]);
  assert.deepEqual(
    notices.map(([, total]) => total),
    [30_001, 30_002],
  );
  const forged = node.appendMeshReceipt({ ...remote, workerId: 'worker' });
  await refuses(forged, 403, 'Invalid remotely signed AI result');
});

test('the planner gets the manager, and only the assignments that can run', async (t) => {
  const workforce = await openWorkforce(t);
  const { organizationId, requester, employeeId, assignmentId, assign, employ } = workforce;
  const { resolveAssignments, resolveManager } = createPlanningResolvers({
    ...workforce,
    resolvePrincipal: workforce.accounts.auth.currentAIPrincipal,
  });
  assert.equal(await resolveManager({ organizationId }), null);
  const manager = await employ({ managementRole: 'universal-ai-manager' });
  await employ({ managementRole: 'universal-ai-manager', executionState: 'revoked' });
  await employ({ executionState: 'revoked' });
  await assign(await workforce.hire());
  await assign(employeeId, 'Eleven char');
  await assign(employeeId, QUESTION, { managerSourceType: 'task', managerSourceId: randomUUID() });
  await assign(employeeId, QUESTION, { scopeOrganizationId: randomUUID() });
  assert.deepEqual(await resolveManager({ organizationId }), { id: manager.employeeId });
  const facts = { description: QUESTION, title: 'Boat care', role: 'Steward', approved: true };
  assert.deepEqual(await resolveAssignments({ organizationId, requester }), [
    { assignmentId, employeeId, ...facts },
  ]);
  const { principal: editor } = await workforce.addMember('Ben', 'editor');
  await assert.rejects(resolveAssignments({ organizationId, requester: editor }), { status: 403 });
});
