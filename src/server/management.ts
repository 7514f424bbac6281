// What turns goals and open records into missions, and their steps into checked work.

import { readSetting } from '../node-runtime/common/settings.js';
import { createEffectRoutes } from '../node-runtime/telk-runtime/effects/routes.js';
import { createTELKSpecialistEffectHost } from '../node-runtime/telk-runtime/effects/specialist-effect-host.js';
import { createVESKOrganizationManager } from '../node-runtime/telk-runtime/manager/organization-manager.js';
import { createManagerRoutes } from '../node-runtime/telk-runtime/manager/routes.js';
import { createTELKGoalAdmission } from '../node-runtime/telk-runtime/missions/goal-admission.js';
import { createTELKGraphRunner } from '../node-runtime/telk-runtime/missions/graph-runner.js';
import { createMissionRoutes } from '../node-runtime/telk-runtime/missions/routes.js';
import { createTELKOriginalCognition } from '../node-runtime/telk-runtime/reasoning/original-cognition-bridge.js';
import { createPlanningResolvers } from '../node-runtime/workforce/planning-resolvers.js';
import type { Core } from './core.js';
import type { Engine } from './engine.js';
import type { Journals } from './journals.js';
import type { Stores } from './stores.js';

export function assembleManagement(
  { root, environment, accounts, rooms, withLock, loadOrganization, writeToRoom }: Core,
  { authority, graph, workforce, worklogs }: Journals,
  { executor, experience, model }: Engine,
  { documents }: Stores,
) {
  const resolvePrincipal = accounts.currentAIPrincipal;
  const shared = { root, authority, resolvePrincipal, withLock, loadOrganization, writeToRoom };
  /** Ends the planner's model call and the cognition worker, which run outside the executor. */
  const closing = new AbortController();
  const { signal } = closing;

  const effectHost = createTELKSpecialistEffectHost({
    auth: accounts,
    nodeAuthority: authority,
    documentStore: documents,
    loadOrganization,
  });
  const cognition = createTELKOriginalCognition({
    enabled: readSetting('TELK_ORIGINAL_COGNITION_ENABLED', environment),
    environment,
    signal,
  });
  const graphRunner = createTELKGraphRunner({
    ...shared,
    graph,
    executor,
    cognition,
    effectHost,
    appendReceipt: worklogs.appendAutonomousReceipt,
  });
  const goalAdmission = createTELKGoalAdmission({
    ...createPlanningResolvers(shared),
    infer: (request) => model(request, { signal }),
    runner: graphRunner,
  });
  const manager = createVESKOrganizationManager({
    ...shared,
    rooms,
    graphRunner,
    listOrdered: async (asker) => (await workforce.list(asker)).jobs,
    verifyApprovedRoleHandoff: accounts.verifyApprovedRoleHandoff,
  });

  return {
    graphRunner,
    manager,
    routes: [
      ...createManagerRoutes(manager),
      ...createEffectRoutes({ ...shared, effectHost, experience }),
      ...createMissionRoutes(graphRunner, goalAdmission),
    ],
    close: () => closing.abort(),
  };
}

export type Management = ReturnType<typeof assembleManagement>;
