// The whole API. The first row that matches owns the request.

import { createAccountRoutes } from '../node-runtime/accounts/account-routes.js';
import { createLogoRoutes, createOrgLogoStore } from '../node-runtime/accounts/logo-store.js';
import { createHealthRoute } from '../node-runtime/http/health.js';
import { below, type RouteList } from '../node-runtime/http/route.js';
import { createMeetingIceRoute } from '../node-runtime/messenger/meeting-ice.js';
import { createWorkspaceRelay } from '../node-runtime/workspace/workspace-relay.js';
import type { Core } from './core.js';
import type { Services } from './services.js';

const ORGANIZATION = '/api/orgs/{organizationId}';
const AI = '/api/ai/orgs/{organizationId}';

export function listRoutes(core: Core, services: Services): RouteList {
  const { root, environment, accounts, rooms, withLock, notify } = core;
  const { stores, mesh, engine, management, voice, reports, legalLibrary, journals } = services;
  return [
    createHealthRoute(root, environment, journals.authority.identity),
    below('/api/ai-bridge/', async () => (await engine()).routes.bridge),
    below('/api/ai-bridge/', async () => (await voice()).routes.coordination),
    below('/api/ai/mesh/', async () => (await mesh()).routes),
    below(`${ORGANIZATION}/messenger`, async () => (await stores()).routes.messenger),
    createMeetingIceRoute(environment),
    below('/api/private/', async () => (await stores()).routes.vault),
    below(`${AI}/hud/`, async () => (await voice()).routes.hud),
    below(`${AI}/assistant/`, async () => (await voice()).routes.assistant),
    below(`${AI}/reports/schedule`, async () => (await reports()).routes),
    below(`${AI}/reports/voice`, async () => (await voice()).routes.reports),
    below(`${AI}/telk/manager/voice`, async () => (await voice()).routes.manager),
    below(`${AI}/telk/`, async () => (await management()).routes),
    below(`${AI}/`, async () => (await engine()).routes.work),
    below('/api/organizations/', async () => (await stores()).routes.documents),
    below(`${ORGANIZATION}/legal-templates`, async () => (await legalLibrary()).routes),
    ...createLogoRoutes(createOrgLogoStore({ root, principal: accounts.authorizePrivateVault })),
    ...createAccountRoutes(accounts),
    createWorkspaceRelay({ ...accounts, rooms, withLock, notify }),
  ];
}
