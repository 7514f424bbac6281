import { randomUUID } from 'node:crypto';
import { is } from '../../../public/common/shapes.js';
import { demand, refusal } from '../../common/refusal.js';
import { isoTime } from '../../common/time.js';
import { requireAdministrator } from '../administrator.js';
import { requireReadWords } from '../ordered-words.js';
import { type Asker, isActive, type UnattendedServices } from '../unattended-work.js';
import {
  type AutonomousMission,
  type MissionJournal,
  type MissionStep,
  MOST_STEPS,
  stepsOf,
} from './journal.js';
import { inspectStep, type StepOrder } from './team.js';

const MOST_ACTIVE_MISSIONS = 12;

/** One step, or a list of them. */
export interface MissionOrder extends Asker, StepOrder {
  readonly steps?: unknown;
}

const Workflow = is.list(
  is.exact({
    assignmentId: is.anything,
    reviewerAssignmentId: is.anything,
    wordsSha256: is.anything,
    reviewerWordsSha256: is.anything,
  }),
  { min: 2, max: MOST_STEPS },
);

function orderedSteps(order: MissionOrder): readonly StepOrder[] {
  if (order.steps === undefined || order.steps === null) return [order];
  const steps = demand(
    Workflow,
    order.steps,
    400,
    'Autonomous workflow must contain 2–5 explicitly assigned employee steps',
  );
  if (order.assignmentId && order.assignmentId !== steps[0]?.assignmentId) {
    throw refusal(400, 'First employee assignment differs from approved workflow');
  }
  return steps;
}

/** Fixes who does each step. The mission runs only while that stays so. */
async function approvedSteps(services: UnattendedServices, order: MissionOrder) {
  const steps: MissionStep[] = [];
  for (const step of orderedSteps(order)) {
    if (steps.some(({ assignmentId }) => assignmentId === step.assignmentId)) {
      throw refusal(409, 'Duplicate assignment within VESK workflow');
    }
    const { worker, reviewer, managerId } = await inspectStep(services, order, step);
    requireReadWords(worker.wordsSha256, step.wordsSha256);
    if (reviewer) requireReadWords(reviewer.wordsSha256, step.reviewerWordsSha256);
    steps.push({
      assignmentId: worker.assignmentId,
      employeeId: worker.employeeId,
      wordsSha256: worker.wordsSha256,
      reviewerAssignmentId: reviewer?.assignmentId ?? null,
      reviewerEmployeeId: reviewer?.employeeId ?? null,
      ...(reviewer && { reviewerWordsSha256: reviewer.wordsSha256 }),
      managedBy: managerId,
    });
  }
  return steps as [MissionStep, ...MissionStep[]];
}

export async function submitMission(
  services: UnattendedServices,
  journal: MissionJournal,
  order: MissionOrder,
): Promise<AutonomousMission> {
  const { now = Date.now } = services;
  const { organizationId, requester } = order;
  requireAdministrator(requester, organizationId);
  const steps = await approvedSteps(services, order);

  return journal.change(({ jobs }) => {
    const active = jobs.filter((job) => job.organizationId === organizationId && isActive(job));
    if (active.length >= MOST_ACTIVE_MISSIONS) {
      throw refusal(429, 'Organization autonomous work capacity reached; review existing missions');
    }
    const taken = new Set(active.flatMap(stepsOf).map(({ assignmentId }) => assignmentId));
    if (steps.some(({ assignmentId }) => taken.has(assignmentId))) {
      throw refusal(409, 'This assignment already has an active mission');
    }
    const { managedBy, ...firstStep } = steps[0];
    const mission: AutonomousMission = {
      id: randomUUID(),
      organizationId,
      ...firstStep,
      steps,
      stepIndex: 0,
      managedBy,
      authorizedBy: requester.userId,
      createdAt: isoTime(now()),
      status: 'queued',
      phase: 'specialist',
      attempts: 0,
      artifactId: null,
      artifactIds: [],
      worklogIds: [],
      completedAt: null,
      error: null,
    };
    jobs.push(mission);
    return mission;
  });
}
