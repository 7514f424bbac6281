// What the mission planner may plan with: the organization's manager, and the assignments whose
// employees hold a grant.

import { textOf } from '../../public/common/text.js';
import { itemsByType } from '../../public/log/core.js';
import type { AuthService } from '../accounts/auth-service.js';
import { succeeds } from '../common/refusal.js';
import type { LoadOrganization } from '../workspace/organization-loader.js';
import { requireAdministrator } from './administrator.js';
import { activeEmployee, findManager, isManager, isWorkDescription } from './employees.js';
import type { NodeAuthority } from './node-authority.js';

export interface PlannableAssignment {
  readonly assignmentId: string;
  readonly employeeId: string;
  readonly description: string;
  readonly title: string;
  readonly role: string;
  /** Says that a grant exists, not that the employee is qualified. */
  readonly approved: true;
}

export function createPlanningResolvers(options: {
  readonly loadOrganization: LoadOrganization;
  readonly authority: Pick<NodeAuthority, 'requireGrant'>;
  readonly resolvePrincipal: AuthService['currentAIPrincipal'];
}) {
  const { loadOrganization, authority, resolvePrincipal } = options;

  async function resolveManager(order: {
    readonly organizationId: string;
  }): Promise<{ readonly id: string } | null> {
    const manager = findManager(await loadOrganization(order.organizationId));
    return manager && { id: manager.id };
  }

  /** The newest first. */
  async function resolveAssignments(order: {
    readonly organizationId: string;
    readonly requester: { readonly userId: string };
  }): Promise<PlannableAssignment[]> {
    const { organizationId } = order;
    const requester = await resolvePrincipal(organizationId, order.requester.userId);
    requireAdministrator(requester, organizationId, 'Current organization owner/admin required');
    const organization = await loadOrganization(organizationId);
    const plannable: PlannableAssignment[] = [];
    // Many assignments share a few employees.
    const granted = new Map<string, boolean>();
    for (const { id, values } of itemsByType(organization.ops, 'ai-assignment')) {
      const { description, scopeOrganizationId, managerSourceId } = values;
      // Monitoring adds two reviews for every record and has them done itself. A plan has eight places.
      if (managerSourceId) continue;
      const employee = activeEmployee(organization, values.employeeId);
      if (!employee || isManager(employee)) continue;
      if (!isWorkDescription(description)) continue;
      if (scopeOrganizationId && scopeOrganizationId !== organizationId) continue;
      const employeeId = employee.id;
      if (!granted.has(employeeId)) {
        const asked = { organizationId, employeeId, scope: 'ai.reason', requester } as const;
        granted.set(employeeId, await succeeds(authority.requireGrant(asked)));
      }
      if (!granted.get(employeeId)) continue;
      const [title, role] = [textOf(values.title), textOf(employee.values.role)];
      plannable.push({ assignmentId: id, employeeId, description, title, role, approved: true });
    }
    return plannable;
  }

  return { resolveManager, resolveAssignments };
}
