import { is } from '../../../public/common/shapes.js';
import { demand, refusal } from '../../common/refusal.js';
import { guard, type Route, route, withStatus } from '../../http/route.js';
import { ownerNodeGuards } from '../../workforce/route-guards.js';
import type { OrganizationManager } from './organization-manager.js';

const RosterBody = is.exact({ templates: is.anything, custom: is.anything });
const ImportBody = is.exact({ handoffId: is.text() });
const ManagerBody = is.exact({ action: is.anything, objective: is.anything });

/** Provisioning grants nothing, so it is served on every address of the node. */
const provisioning = (texts: { readonly otherMethod: string; readonly foreign: string }) =>
  ({
    methods: ['POST'],
    otherMethods: { refuse: texts.otherMethod },
    guards: [guard.method, guard.origin(texts.foreign), guard.aiUser],
  }) as const;

export const createManagerRoutes = (manager: OrganizationManager): readonly Route[] => [
  route({
    path: '/api/ai/orgs/{organizationId}/telk/manager/roster',
    ...provisioning({
      otherMethod: 'Owner roster provisioning requires POST',
      foreign: 'Cross-origin employee provisioning denied',
    }),
    body: { limit: 12_000 },
    async serve({ ids, principal, body }) {
      const roster = demand(RosterBody, body, 400, 'Invalid organization workforce payload');
      return { roster: await manager.ensureRoster({ ...roster, ...ids, requester: principal }) };
    },
  }),
  route({
    path: '/api/ai/orgs/{organizationId}/telk/manager/import-role',
    ...provisioning({
      otherMethod: 'Role import is POST only',
      foreign: 'Cross-origin role import denied',
    }),
    body: { limit: 450 },
    async serve({ ids, principal, body }) {
      const order = demand(ImportBody, body, 400, 'Accepted role handoff ID required');
      return { role: await manager.importApprovedRole({ ...order, ...ids, requester: principal }) };
    },
  }),
  route({
    path: '/api/ai/orgs/{organizationId}/telk/manager/ensure',
    ...provisioning({
      otherMethod: 'VESK manager provisioning is POST only',
      foreign: 'Cross-origin VESK manager provisioning denied',
    }),
    body: { limit: 300 },
    async serve({ ids, principal, body }) {
      demand(is.exact({}), body, 400, 'Provisioning accepts no client-defined permissions');
      return { manager: await manager.ensureManager({ ...ids, requester: principal }) };
    },
  }),
  route({
    path: '/api/ai/orgs/{organizationId}/telk/manager',
    methods: ['GET', 'POST'],
    otherMethods: { refuse: 'Unsupported VESK manager operation' },
    guards: ownerNodeGuards({
      notLocal: 'VESK manager requires the trusted authenticated owner-local node',
      foreign: 'Cross-origin VESK management denied',
    }),
    body: { limit: 2200 },
    async serve({ request, ids, principal, body }) {
      const asker = { ...ids, requester: principal };
      if (request.method === 'GET') return { manager: await manager.status(asker) };
      const { action, objective } = demand(ManagerBody, body, 400, 'Invalid VESK manager request');
      if (action === 'monitor' || action === 'stop') {
        return {
          manager: await manager.setMonitoring({ ...asker, enabled: action === 'monitor' }),
        };
      }
      if (action !== 'work') {
        throw refusal(400, 'VESK manager action must be work, monitor or stop');
      }
      return withStatus(202, { manager: await manager.handle({ ...asker, objective }) });
    },
  }),
];
