// Turns an objective into one mission whose steps run one after another.

import { randomUUID } from 'node:crypto';
import { isUuidInAnyCase } from '../../../../public/common/identifiers.js';
import { is } from '../../../../public/common/shapes.js';
import { classifyVESKInternalWork } from '../../../common/internal-work-policy.js';
import { createQueueLock } from '../../../common/queue-lock.js';
import { isRefusal } from '../../../common/refusal.js';
import { hasStopMarker } from '../../../common/stop-marker.js';
import { REWORDED, rewordedRefusal } from '../../../workforce/ordered-words.js';
import type { Asker } from '../../../workforce/unattended-work.js';
import { hasStopped, type MissionHeading, type MissionStep } from '../../missions/durable-graph.js';
import { isManagersOwn, isSourceType } from '../../work-basis/organization-work-context.js';
import {
  type PreparedAssignment,
  prepareAssignments,
  type Work,
  workKeyOf,
} from './assignments.js';
import { authorizeAssignments } from './authorization.js';
import { readLastGrants } from './barred-employees.js';
import {
  type ManagerServices,
  managerRefusal,
  mutate,
  requireAuthority,
  VESK_ORG_MANAGER_SCHEMA,
} from './services.js';

interface WorkOrder extends Asker, Partial<Omit<Work, keyof Asker | 'objective'>> {
  readonly objective: unknown;
}

const HELD = {
  mission: null,
  executionStatus: 'held-for-human-review',
  authorized: [],
  enrollments: 0,
} as const;
const AWAITING = { mission: null, executionStatus: 'awaiting-employee-capability' } as const;

function readWork(order: WorkOrder): Work {
  const { organizationId, requester, objective, sourceType = 'assistant', sourceId = null } = order;
  if (
    !(sourceType === 'assistant' || isSourceType(sourceType)) ||
    !is.nullable(isUuidInAnyCase)(sourceId)
  ) {
    throw managerRefusal(400, 'Invalid managed work source');
  }
  if (typeof objective !== 'string') {
    throw managerRefusal(400, 'VESK requires a text work objective');
  }
  return {
    organizationId,
    requester,
    objective: objective.trim(),
    sourceType,
    sourceId,
    sourceAuthorId: order.sourceAuthorId ?? null,
    sourceAuthorIdentityVerified: order.sourceAuthorIdentityVerified === true,
    isRepeated: order.isRepeated === true,
  };
}

function chain(assignments: readonly PreparedAssignment[]): MissionStep[] {
  const steps: MissionStep[] = [];
  for (const { id: assignmentId, employeeId } of assignments) {
    const dependsOn = steps.slice(-1).map(({ id }) => id);
    steps.push({ id: randomUUID(), employeeId, assignmentId, dependsOn });
  }
  return steps;
}

async function startMission(
  { graphRunner }: ManagerServices,
  asker: Asker,
  authorized: readonly PreparedAssignment[],
  isMonitored: boolean,
) {
  if (authorized.length === 0) return AWAITING;
  const assignmentIds = authorized.map(({ id }) => id);
  const existing = await graphRunner.findMission({ ...asker, assignmentIds });
  if (existing) return { mission: existing, executionStatus: 'existing-mission' } as const;
  try {
    const mission = await graphRunner.submit({
      ...asker,
      steps: chain(authorized),
      isMonitored,
      requireWords({ standing }, assignment) {
        if (!isManagersOwn(standing, assignment)) throw rewordedRefusal();
      },
    });
    return { mission, executionStatus: 'queued-autonomous-internal-work' } as const;
  } catch (error) {
    // A database that cannot be written must not pass for a missing grant.
    if (isRefusal(error) && error.code !== REWORDED) return AWAITING;
    throw error;
  }
}

function messageFor(riskHeld: boolean, mission: MissionHeading | null): string {
  if (riskHeld) {
    return 'VESK identified a protected or high-impact action. It was not entered into the shared AI workforce; authorized human review is required.';
  }
  if (!mission) {
    return 'VESK organized the work and employee roles. An active authorized execution node or approved source is still needed.';
  }
  return hasStopped(mission.state)
    ? 'VESK assigned this work earlier, but its mission stopped and is not repeated. Review what it left, then order the remaining work in new words.'
    : 'VESK assigned and queued authorized specialists. Work receipts will be checked.';
}

export function createWorkHandler(services: ManagerServices) {
  // Two calls for the same work would both find no mission and both submit one. The organization's
  // own lock cannot serve here, since an activation takes that.
  const oneStartAtATime = createQueueLock();

  const start = (asker: Asker, assignments: readonly PreparedAssignment[], isMonitored: boolean) =>
    oneStartAtATime(asker.organizationId, async () => {
      const authorization = await authorizeAssignments(services, asker, assignments);
      const { authorized } = authorization;
      const started = await startMission(services, asker, authorized, isMonitored);
      return { ...authorization, ...started };
    });

  return async (order: WorkOrder) => {
    requireAuthority(order, 'admin');
    if (await hasStopMarker(services.root)) {
      throw managerRefusal(409, 'VESK management is paused by OWNER_STOP');
    }
    const work = readWork(order);
    const { organizationId, requester } = work;
    const lastGrants = await readLastGrants(services, work);
    const { assignments, riskHeld, alreadyRecorded } = await mutate(
      services,
      organizationId,
      (organization) => prepareAssignments(services, organization, work, lastGrants),
    );
    const { authorized, enrollments, mission, executionStatus } = riskHeld
      ? HELD
      : await start({ organizationId, requester }, assignments, work.sourceType !== 'assistant');
    return {
      schema: VESK_ORG_MANAGER_SCHEMA,
      organizationId,
      workKey: workKeyOf(work),
      managedBy: 'VESK',
      assignments,
      internalPolicy: classifyVESKInternalWork(work.objective),
      employeesCreated: assignments.filter(({ newEmployee }) => newEmployee).length,
      existingEmployeeWorkQueued: authorized.length,
      internalReasoningEnrollments: enrollments,
      mission,
      executionStatus,
      riskHeld,
      alreadyRecorded,
      ownerActionRequired: !mission || hasStopped(mission.state),
      externalEffectsExecuted: false,
      trainingAutoApproved: false,
      professionalCompetenceCertified: false,
      message: messageFor(riskHeld, mission),
    };
  };
}

export type WorkHandler = ReturnType<typeof createWorkHandler>;
