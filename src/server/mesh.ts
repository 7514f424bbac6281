// The coordinator of an organization's own worker machines.

import { readSetting } from '../node-runtime/common/settings.js';
import { createMeshRoutes } from '../node-runtime/mesh/mesh-coordinator/routes.js';
import { createWoventMesh } from '../node-runtime/mesh/mesh-coordinator.js';
import { guardAnswer } from '../node-runtime/packs/answer-guards.js';
import { loadMakerFeatures } from '../node-runtime/packs/maker/maker-features.js';
import type { Core } from './core.js';
import type { Journals } from './journals.js';

export async function assembleMesh(
  { root, environment, accounts, loadOrganization }: Core,
  { worklogs }: Journals,
) {
  const mesh = createWoventMesh({
    root,
    load: loadOrganization,
    authorize: accounts.authorizeAIManager,
    resolvePrincipal: accounts.currentAIPrincipal,
    appendReceipt: worklogs.appendMeshReceipt,
    features: await loadMakerFeatures(),
    guardAnswer,
    gateway: readSetting('WOVENT_MESH_GATEWAY_URL', environment),
  });
  return { recover: mesh.recover, routes: createMeshRoutes(mesh) };
}
