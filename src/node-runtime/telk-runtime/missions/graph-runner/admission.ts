// The authority that a step needs. It is checked at submission and again before the work, since a
// queued step is no permission.

import { fieldsOf, listOf } from '../../../../public/common/fields.js';
import { is } from '../../../../public/common/shapes.js';
import type { MaterializedRecord } from '../../../../public/log/core.js';
import { hasStopMarker } from '../../../common/stop-marker.js';
import { requireAdministrator } from '../../../workforce/administrator.js';
import {
  activeEmployee,
  assignmentOf,
  findManager,
  isWorkDescription,
} from '../../../workforce/employees.js';
import { wordsDigest } from '../../../workforce/ordered-words.js';
import type { Asker } from '../../../workforce/unattended-work.js';
import type { LoadedOrganization } from '../../../workspace/organization-loader.js';
import { isStepList, type StepOrder } from '../durable-graph.js';
import { type RunnerServices, runnerRefusal } from './services.js';

export function requireAsker({ organizationId, requester }: Asker): void {
  const text = 'TELK_GRAPH_RUNNER: current organization administrator required';
  requireAdministrator(requester, organizationId, text);
}

/** The records behind a step, which must be a real assignment of a present employee. */
export function assignedWork(organization: LoadedOrganization, step: unknown) {
  const { employeeId, assignmentId } = fieldsOf(step);
  const employee = activeEmployee(organization, employeeId);
  const assignment = employee && assignmentOf(organization, employee.id, assignmentId);
  const description = assignment?.values.description;
  if (!employee || !assignment || !isWorkDescription(description)) {
    throw runnerRefusal(403, 'real assigned employee task required');
  }
  const scope = assignment.values.scopeOrganizationId;
  if (scope && scope !== organization.orgId) {
    throw runnerRefusal(403, 'cross-organization work rejected');
  }
  return { employee, assignment, description };
}

const lowerCase = (id: unknown): unknown => (typeof id === 'string' ? id.toLowerCase() : id);

/**
 * A worklog's phase can't hold capital letters, so a step with some in its ids would fail after its
 * work was signed.
 */
function withLowerCaseIds(step: unknown): unknown {
  if (!is.fields(step)) return step;
  const { id, dependsOn } = step;
  return {
    ...step,
    id: lowerCase(id),
    dependsOn: Array.isArray(dependsOn) ? listOf(dependsOn).map(lowerCase) : dependsOn,
  };
}

export interface MissionOrder extends Asker {
  readonly steps: unknown;
  /** Marks work that monitoring has ordered. It no longer runs once monitoring is switched off. */
  readonly isMonitored?: boolean;
  /**
   * Refuses an assignment that no longer says what was ordered. Without it the words that an editor has
   * written while the order was on its way would count as the ordered ones.
   */
  readonly requireWords?: (
    organization: LoadedOrganization,
    assignment: MaterializedRecord,
  ) => void;
}

export async function admitMission(
  { root, graph, authority, loadOrganization }: RunnerServices,
  order: MissionOrder,
) {
  requireAsker(order);
  const { organizationId, requester, steps, isMonitored = false, requireWords } = order;
  if (!isStepList(steps)) throw runnerRefusal(400, '1 to 256 assigned steps required');
  if (await hasStopMarker(root)) throw runnerRefusal(409, 'OWNER_STOP: TELK admission paused');
  const organization = await loadOrganization(organizationId);
  const manager = findManager(organization);
  if (!manager) throw runnerRefusal(403, 'VESK manager not present');
  const granted = new Set<string>();
  const orders = new Map<unknown, StepOrder>();
  for (const step of steps.map(withLowerCaseIds)) {
    const { employee, assignment } = assignedWork(organization, step);
    const employeeId = employee.id;
    requireWords?.(organization, assignment);
    orders.set(fieldsOf(step).id, { wordsSha256: wordsDigest(assignment), isMonitored });
    if (granted.has(employeeId)) continue;
    await authority.requireGrant({ organizationId, employeeId, scope: 'ai.reason', requester });
    granted.add(employeeId);
  }
  return graph.submit({
    organizationId,
    requester,
    managerId: manager.id,
    steps: steps.map(withLowerCaseIds),
    orders,
  });
}
