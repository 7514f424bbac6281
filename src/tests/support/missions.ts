// `openWorkforce` with the mission graph, its runner and the organization's manager, without HTTP.

import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { createFile, OWNER_FOLDER, removeFile } from '../../node-runtime/common/files.js';
import { createDocumentStore } from '../../node-runtime/documents/document-store.js';
import { createTELKSpecialistEffectHost } from '../../node-runtime/telk-runtime/effects/specialist-effect-host.js';
import {
  createVESKOrganizationManager,
  type ManagerOptions,
} from '../../node-runtime/telk-runtime/manager/organization-manager.js';
import {
  createTELKGraphRunner,
  type DispatchOutcome,
  type RunnerServices,
} from '../../node-runtime/telk-runtime/missions/graph-runner.js';
import { createLazyGraph } from '../../node-runtime/telk-runtime/missions/lazy-graph.js';
import { openWorkforce } from './workforce.js';

/** A mission step for an employee's assignment, behind these other steps. */
export const stepFor = (
  { employeeId, assignmentId }: { readonly employeeId: string; readonly assignmentId: string },
  ...after: readonly { readonly id: string }[]
) => ({ id: randomUUID(), employeeId, assignmentId, dependsOn: after.map(({ id }) => id) });

export async function openMissions(t: TestContext) {
  const workforce = await openWorkforce(t);
  const { root, organizationId, requester, accounts } = workforce;
  const { auth } = accounts;
  const { currentAIPrincipal, verifyApprovedRoleHandoff } = auth;
  const asker = { organizationId, requester };
  /** Moves the graph's clock ahead. */
  const clock = { aheadMs: 0 };
  const graph = createLazyGraph(root, () => Date.now() + clock.aheadMs);
  t.after(() => graph.close());
  const services = { ...workforce, resolvePrincipal: currentAIPrincipal };

  const documents = createDocumentStore(
    root,
    auth.authorizeDocumentService,
    auth.authorizePrivateVault,
    auth.currentWorkspaceEncryptionSecret,
  );
  const effectHost = createTELKSpecialistEffectHost({
    auth,
    nodeAuthority: workforce.authority,
    documentStore: documents,
    loadOrganization: workforce.loadOrganization,
  });

  const logged: string[] = [];
  const makeRunner = (options: Partial<RunnerServices> = {}) =>
    createTELKGraphRunner({
      ...services,
      graph,
      effectHost,
      appendReceipt: workforce.appendAutonomousReceipt,
      log: (line) => logged.push(line),
      ...options,
    });
  const runner = makeRunner();
  const makeManager = (options: Partial<ManagerOptions> = {}) =>
    createVESKOrganizationManager({
      ...services,
      graphRunner: runner,
      verifyApprovedRoleHandoff,
      ...options,
    });
  const manager = makeManager();
  const { employeeId: managerId } = await manager.ensureManager(asker);

  /** Dispatches until no step is ready; completes with what each dispatch answered. */
  async function runAll(): Promise<DispatchOutcome[]> {
    const outcome = await runner.runDue();
    return outcome.processed ? [outcome, ...(await runAll())] : [];
  }

  const stopMarker = join(root, OWNER_FOLDER, 'STOP');

  return {
    ...workforce,
    asker,
    clock,
    graph,
    documents,
    effectHost,
    logged,
    makeRunner,
    runner,
    runAll,
    makeManager,
    manager,
    managerId,
    missions: async () => (await runner.list(asker)).missions,
    monitor: (enabled = true) => manager.setMonitoring({ ...asker, enabled }),
    stop: () => createFile(stopMarker, ''),
    resume: () => removeFile(stopMarker),
  };
}

export type Missions = Awaited<ReturnType<typeof openMissions>>;
