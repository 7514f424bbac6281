// A model's plan never starts work by itself. The preview shows it with a digest; the submission plans
// again and goes on only if the digest is the reviewed one. Nothing is kept between the two.

import { randomUUID } from 'node:crypto';
import { areFunctions, is } from '../../../public/common/shapes.js';
import { cutText } from '../../../public/common/text.js';
import { sha256Hex } from '../../common/digests.js';
import { createQueueLock } from '../../common/queue-lock.js';
import { refusalsOf } from '../../common/refusal.js';
import type { PlannableAssignment } from '../../workforce/planning-resolvers.js';
import type { ReasoningModel } from '../../workforce/reasoning.js';
import type { MissionStep } from './durable-graph.js';
import type { GraphRunner } from './graph-runner.js';
import {
  createVESKMissionPlanner,
  type Goal,
  isPlannable,
  type PlannedMission,
  type PlannerOptions,
} from './mission-planner.js';

export const TELK_GOAL_ADMISSION_SCHEMA = 'krt.telk.goal-admission.v1';

const GRANTS_NOTHING = { externalEffectsGranted: false, professionalCompetenceCertified: false };

const admissionRefusal = refusalsOf('TELK_GOAL_ADMISSION');

/**
 * The digest of an assignment's description as a JSON string. In a dispatch's portable task it is that of
 * the bare text.
 */
const plannedWords = (description: unknown): string => sha256Hex(JSON.stringify(description));

/** The steps in terms of assignments, since step ids are random and differ with every planning. */
function proposeSteps(steps: readonly MissionStep[], eligible: readonly PlannableAssignment[]) {
  if (steps.length < 1 || steps.length > 20) {
    throw admissionRefusal(422, 'no valid mission plan steps');
  }
  const assignmentIds = new Map(steps.map(({ id, assignmentId }) => [id, assignmentId]));
  if (assignmentIds.size < steps.length) throw admissionRefusal(422, 'duplicate task identifiers');
  if (steps.some(({ dependsOn }) => !dependsOn.every((id) => assignmentIds.has(id)))) {
    throw admissionRefusal(422, 'plan dependency is not bound');
  }
  return steps.map(({ assignmentId, employeeId, dependsOn }) => {
    const entry = eligible.find((each) => each.assignmentId === assignmentId);
    if (!isPlannable(entry) || entry.employeeId !== employeeId) {
      throw admissionRefusal(403, 'planned assignment is not currently authorized');
    }
    return {
      assignmentId,
      employeeId,
      dependsOn: dependsOn.flatMap((id) => assignmentIds.get(id) ?? []),
      assignmentSha256: plannedWords(entry.description),
      assignmentTitle: cutText(entry.title, 140),
      assignmentSummary: cutText(entry.description, 240),
      role: cutText(entry.role, 80),
    };
  });
}

export function createTELKGoalAdmission(
  options: Omit<PlannerOptions, 'submit'> & {
    readonly runner: Pick<GraphRunner, 'submit'>;
    readonly planFactory?: typeof createVESKMissionPlanner;
  },
) {
  const { resolveAssignments, resolveManager, runner } = options;
  const { planFactory = createVESKMissionPlanner } = options;
  const functions = [
    options.infer,
    resolveAssignments,
    resolveManager,
    runner?.submit,
    planFactory,
  ];
  if (!areFunctions(...functions)) {
    throw new Error('Verified model, organization assignments and graph are required');
  }
  // One call at a time, because each call of the local model takes gigabytes of memory and two
  // threads.
  const withModel = createQueueLock();
  const infer: ReasoningModel = (...task) => withModel('plan', () => options.infer(...task));

  async function generatePlan(goal: Goal) {
    const { organizationId, requester } = goal;
    const captured: { eligible: readonly PlannableAssignment[]; mission?: PlannedMission } = {
      eligible: [],
    };
    const planner = planFactory({
      infer,
      resolveManager,
      async resolveAssignments(asker) {
        const eligible = await resolveAssignments(asker);
        if (!Array.isArray(eligible)) {
          throw admissionRefusal(503, 'trusted authorization catalogue unavailable');
        }
        captured.eligible = eligible;
        return captured.eligible;
      },
      async submit(mission) {
        if (captured.mission) throw admissionRefusal(422, 'multiple mission submissions denied');
        captured.mission = mission;
        return { missionId: randomUUID() };
      },
    });
    const answer = await planner.planAndSubmit(goal);
    const { mission, eligible } = captured;
    if (
      mission?.organizationId !== organizationId ||
      mission.requester.userId !== requester.userId ||
      answer.professionalCompetenceCertified
    ) {
      throw admissionRefusal(502, 'untrusted model plan attempted to bypass admission');
    }
    const { managerId, objectiveSha256, plannerProvider } = answer;
    const proposedSteps = proposeSteps(mission.steps, eligible);
    const commitment = {
      schema: TELK_GOAL_ADMISSION_SCHEMA,
      organizationId,
      requestedBy: requester.userId,
      managerId,
      objectiveSha256,
      steps: proposedSteps.map(({ employeeId, assignmentId, assignmentSha256, dependsOn }) => ({
        employeeId,
        assignmentId,
        assignmentSha256,
        dependsOn,
      })),
    };
    const planSha256 = sha256Hex(JSON.stringify(commitment));
    return {
      mission,
      plan: { objectiveSha256, planSha256, managerId, proposedSteps, plannerProvider },
    };
  }

  return {
    preview: async (goal: Goal) => ({
      schema: TELK_GOAL_ADMISSION_SCHEMA,
      mode: 'preview',
      organizationId: goal.organizationId,
      ...(await generatePlan(goal)).plan,
      ownerActivationRequired: true,
      ...GRANTS_NOTHING,
    }),

    async submit({ expectedPlanSha256, ...goal }: Goal & { readonly expectedPlanSha256: unknown }) {
      if (!is.digest(expectedPlanSha256)) {
        throw admissionRefusal(400, 'exact reviewed plan hash is mandatory');
      }
      const changed = () => admissionRefusal(409, 'model plan changed after review; preview again');
      const { mission, plan } = await generatePlan(goal);
      if (plan.planSha256 !== expectedPlanSha256) throw changed();
      const planned = new Map(
        plan.proposedSteps.map((step) => [step.assignmentId, step.assignmentSha256]),
      );
      return {
        schema: TELK_GOAL_ADMISSION_SCHEMA,
        mode: 'submitted',
        organizationId: goal.organizationId,
        planSha256: plan.planSha256,
        // A model takes its time to plan, and an editor may have reworded an assignment meanwhile.
        mission: await runner.submit({
          ...mission,
          requireWords(_, { id, values }) {
            if (planned.get(id) !== plannedWords(values.description)) throw changed();
          },
        }),
        ...GRANTS_NOTHING,
      };
    },
  };
}

export type GoalAdmission = ReturnType<typeof createTELKGoalAdmission>;
