// Three places put a request together, and each has to be handed the playbooks.

import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { test } from 'node:test';
import { promisify } from 'node:util';
import { isEnrolment } from '../../../public/mesh/mesh-listing.js';
import { enterOrganizations } from '../../support/installation.js';
import { runWorker, serve } from '../../support/mesh-worker.js';
import { until } from '../../support/until.js';
import { startWorkforceNode } from '../../support/workforce.js';

test("the maker's playbook reaches the model from the node, a terminal and a worker machine", async (t) => {
  const node = await startWorkforceNode(t);
  const { id, owner, adapter } = node;
  const { employeeId, assignmentId } = await node.employ({ name: 'Orvan' });
  const env = { WOVENT_VESK_ADAPTER: adapter.path };
  const task = { employeeId, assignmentId };

  await node.execute(task);
  const root = await enterOrganizations(t, node, { maker: { id, name: 'Rowing club' } });
  await node.execute(task);

  const program = join(root, 'node-runtime/workforce/vesk-org-worker.js');
  await promisify(execFile)(
    process.execPath,
    [program, '--org', id, '--employee', 'Orvan', '--assignment', assignmentId],
    { env: { ...env, COLLAB_DATA_DIR: node.root } },
  );

  const [mesh, folder] = [`/api/ai/mesh/orgs/${id}`, join(node.root, 'worker')];
  const { identityFile: _, ...keys } = JSON.parse((await runWorker('init', folder)).output);
  const machine = { employeeId, ...keys, capabilities: ['ai.reason'] };
  const enrolment = await node.call('POST', `${mesh}/nodes`, owner, machine);
  assert.ok(isEnrolment(enrolment));
  const target = [folder, enrolment.node.id, node.address];
  await runWorker('activate', ...target, enrolment.challenge);
  await node.call('POST', `${mesh}/jobs`, owner, { ...task, nodeId: enrolment.node.id });
  serve(t, target, env);
  await until(() => adapter.calls().length === 4);

  assert.deepEqual(
    adapter
      .calls()
      .map(({ request }) => request.roleInstructions?.includes('mandate: Turn accepted')),
    [false, true, true, true],
  );
});
