// VESK, each organization's manager: it hires AI employees, assigns them work and starts their
// missions. It calls no model, performs nothing outside the organization and approves nothing.

import { MAKER_ORGANIZATION } from '../../../public/common/feature-organizations.js';
import { areFunctions } from '../../../public/common/shapes.js';
import { oncePerCause } from '../../common/log.js';
import type { Asker } from '../../workforce/unattended-work.js';
import { createTick, setMonitoring } from './organization-manager/monitoring.js';
import {
  ensureManager,
  ensureRoster,
  importApprovedRole,
  type RosterOrder,
} from './organization-manager/provisioning.js';
import { type ManagerServices, managerRefusal } from './organization-manager/services.js';
import { managerStatus } from './organization-manager/status.js';
import { createWorkHandler } from './organization-manager/work.js';

export { VESK_ORG_MANAGER_SCHEMA } from './organization-manager/services.js';
export { planVESKStaffing } from './organization-manager/staffing.js';

type Optional = 'listOrdered' | 'verifyApprovedRoleHandoff' | 'maker' | 'now' | 'note';
export type ManagerOptions = Omit<ManagerServices, Optional> &
  Partial<Pick<ManagerServices, Optional>>;

export function createVESKOrganizationManager(options: ManagerOptions) {
  const { root, authority, graphRunner, resolvePrincipal, withLock } = options;
  const functions = [authority?.requireGrant, graphRunner?.submit, resolvePrincipal, withLock];
  if (!root || !areFunctions(...functions)) {
    throw new Error('VESK management needs current tenant, node grants and durable graph');
  }
  const services: ManagerServices = {
    listOrdered: async () => [],
    verifyApprovedRoleHandoff: () =>
      Promise.reject(managerRefusal(403, 'Role transfer not authorized')),
    maker: MAKER_ORGANIZATION,
    now: Date.now,
    note: oncePerCause(),
    ...options,
  };
  const handle = createWorkHandler(services);

  return {
    handle,
    tick: createTick(services, handle),
    setMonitoring: (order: Asker & { readonly enabled: boolean }) => setMonitoring(services, order),
    status: (asker: Asker) => managerStatus(services, asker),
    ensureManager: (asker: Asker) => ensureManager(services, asker),
    ensureRoster: (order: RosterOrder) => ensureRoster(services, order),
    importApprovedRole: (order: Asker & { readonly handoffId: string }) =>
      importApprovedRole(services, order),
  };
}

export type OrganizationManager = ReturnType<typeof createVESKOrganizationManager>;
