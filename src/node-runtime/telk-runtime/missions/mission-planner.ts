// Lets the model choose and order an organization's existing, granted assignments for an objective.
// Its answer is data: it can create no employee, grant, source or tool right.

import { randomUUID } from 'node:crypto';
import { isUuidInAnyCase } from '../../../public/common/identifiers.js';
import { areFunctions, is } from '../../../public/common/shapes.js';
import { compareTexts, cutText, textOf } from '../../../public/common/text.js';
import { sha256Hex } from '../../common/digests.js';
import { refusalsOf } from '../../common/refusal.js';
import { isAdministrator } from '../../workforce/administrator.js';
import { isWorkDescription } from '../../workforce/employees.js';
import { finderOf, stemsOf } from '../../workforce/local-adapter/terms.js';
import type { PlannableAssignment } from '../../workforce/planning-resolvers.js';
import {
  LONGEST_QUESTION,
  QUOTED,
  type ReasoningModel,
  type ReasoningReceipt,
} from '../../workforce/reasoning.js';
import type { Asker } from '../../workforce/unattended-work.js';
import { readModelJson } from '../reasoning/model-json.js';
import { findDependencyFault } from './dependency-walk.js';
import type { MissionStep } from './durable-graph.js';

export const TELK_PLANNER_SCHEMA = 'krt.telk.vesk-goal-plan.v1';

const MOST_OPTIONS = 8;
const STOP_WORDS = new Set('this that with need work from into your their will'.split(' '));

export interface PlannedMission extends Asker {
  readonly steps: readonly MissionStep[];
}

export interface PlannerOptions {
  readonly infer: ReasoningModel;
  readonly submit: (mission: PlannedMission) => Promise<{ readonly missionId: string }>;
  readonly resolveAssignments: (asker: Asker) => Promise<readonly PlannableAssignment[]>;
  readonly resolveManager: (asker: {
    readonly organizationId: string;
  }) => Promise<{ readonly id: string } | null>;
}

export interface Goal extends Asker {
  readonly objective: unknown;
}

interface Option extends PlannableAssignment {
  readonly relevance: number;
}

const plannerRefusal = refusalsOf('TELK_PLANNER');

export const isPlannable = is.object({
  assignmentId: isUuidInAnyCase,
  employeeId: isUuidInAnyCase,
  description: isWorkDescription,
  approved: is.oneOf(true),
});
const isPlan = is.exact({ steps: is.list(is.anything, { min: 1, max: 20 }) });
const isPlanStep = is.exact({
  assignmentId: is.text(),
  dependsOn: is.list(is.text(), { max: 20 }),
});

/** Counts an objective's words in other scripts that a text shares. The relevance knows only Latin ones. */
function sharedWordsCounter(objective: string): (text: string) => number {
  const words = [...stemsOf(objective)].filter((stem) => /\P{ASCII}/u.test(stem));
  const find = finderOf(words);
  return (text) => (words.length > 0 ? find(stemsOf(text)).length : 0);
}

function rank(assignments: readonly PlannableAssignment[], objective: string): Option[] {
  const words = new Set(objective.toLowerCase().match(/[a-z]{4,}/g));
  const terms = [...words].filter((word) => !STOP_WORDS.has(word));
  const countShared = sharedWordsCounter(objective);
  return assignments
    .filter((assignment) => isPlannable(assignment))
    .map((assignment) => {
      const text = `${assignment.description} ${assignment.title} ${assignment.role}`.toLowerCase();
      const relevance = terms.filter((term) => text.includes(term)).length;
      return Object.assign({ relevance, shared: countShared(text) }, assignment);
    })
    .sort(
      (a, b) =>
        b.relevance - a.relevance ||
        b.shared - a.shared ||
        compareTexts(a.assignmentId, b.assignmentId),
    );
}

const promptFor = (objective: string, options: readonly Option[]): string =>
  JSON.stringify({
    schema: TELK_PLANNER_SCHEMA,
    objective,
    options: options.map(({ assignmentId, role, description, relevance }) => ({
      assignmentId,
      role: cutText(role, 24),
      summary: cutText(description, 60),
      relevance,
    })),
    outputSchema: { steps: [{ assignmentId: 'uuid', dependsOn: ['assignmentId'] }] },
    rules:
      'Choose only the listed assignment IDs, up to 8. Dependencies precede consumers. Return only JSON.',
  });

/** The best assignments, as many as fit into one question beside the objective. */
function offer(ranked: readonly Option[], objective: string) {
  if (ranked.length === 0) {
    throw plannerRefusal(409, 'no assigned employees available for this goal');
  }
  for (let count = Math.min(ranked.length, MOST_OPTIONS); count > 0; count -= 1) {
    const options = ranked.slice(0, count);
    const question = promptFor(objective, options);
    if (question.length <= LONGEST_QUESTION) return { options, question };
  }
  throw plannerRefusal(413, 'goal plan context exceeds safe limit');
}

function readPlan(
  { answer, citationStatus }: ReasoningReceipt,
  options: readonly Option[],
): MissionStep[] {
  const plan = readModelJson(answer);
  if (plan === undefined) {
    // A node without a model says so, in words of its own. A model's prose is never shown.
    const reason = citationStatus === QUOTED ? `. ${cutText(answer, 200)}` : '';
    throw plannerRefusal(422, `planner did not produce an executable structured plan${reason}`);
  }
  if (!isPlan(plan)) throw plannerRefusal(422, 'plan has invalid structure');

  const invented = () =>
    plannerRefusal(422, 'planner invented or duplicated an employee assignment');
  const candidates = new Map(
    options.map(({ assignmentId, employeeId }) => [
      assignmentId,
      { id: randomUUID(), employeeId, assignmentId },
    ]),
  );
  function offered(assignmentId: string) {
    const candidate = candidates.get(assignmentId);
    if (!candidate) throw invented();
    return candidate;
  }
  const dependenciesById = new Map<string, readonly string[]>();
  const steps = plan.steps.map((step) => {
    if (!isPlanStep(step)) throw invented();
    const { id, employeeId, assignmentId } = offered(step.assignmentId);
    const dependsOn = step.dependsOn.map((other) => offered(other).id);
    if (dependenciesById.has(id) || new Set(dependsOn).size < dependsOn.length) {
      throw invented();
    }
    dependenciesById.set(id, dependsOn);
    return { id, employeeId, assignmentId, dependsOn };
  });
  const fault = findDependencyFault(dependenciesById);
  if (fault === 'cycle') throw plannerRefusal(422, 'planner introduced cyclic dependencies');
  if (fault === 'missing') throw plannerRefusal(422, 'planner dependency was not selected');
  return steps;
}

export function createVESKMissionPlanner(options: PlannerOptions) {
  const { infer, submit, resolveAssignments, resolveManager } = options;
  if (!areFunctions(infer, submit, resolveAssignments, resolveManager)) {
    throw new Error('VESK goal planner requires verified Wovent capabilities');
  }

  async function planAndSubmit({ organizationId, requester, objective: stated }: Goal) {
    if (!isUuidInAnyCase(organizationId) || !isAdministrator(requester, organizationId)) {
      throw plannerRefusal(403, 'verified organization manager required');
    }
    const objective = is.text({ max: 900 })(stated) ? stated.trim() : '';
    if (objective.length < 20) {
      throw plannerRefusal(400, 'a concrete organizational objective is required');
    }
    const managerId = (await resolveManager({ organizationId }))?.id;
    if (!isUuidInAnyCase(managerId)) throw plannerRefusal(403, 'VESK manager unavailable');
    const assignments = await resolveAssignments({ organizationId, requester });
    if (!Array.isArray(assignments)) throw plannerRefusal(503, 'approved workforce unavailable');
    const { options: offered, question } = offer(rank(assignments, objective), objective);

    const receipt = await infer({
      organizationId,
      employeeId: managerId,
      organizationName: requester.organizationName || 'Organization',
      kind: 'workforce_manager',
      question,
      evidence: [],
      roleStandards: [],
      legalStandards: [],
    });
    const isOurs = is.object({
      organizationId: is.oneOf(organizationId),
      employeeId: is.oneOf(managerId),
      answer: is.text({ max: 13_000 }),
      externalActionExecuted: is.oneOf(false),
    });
    if (!isOurs(receipt)) throw plannerRefusal(502, 'unverified VESK plan receipt');

    const steps = readPlan(receipt, offered);
    const { missionId } = await submit({ organizationId, requester, steps });
    return {
      schema: TELK_PLANNER_SCHEMA,
      missionId,
      steps: steps.length,
      objectiveSha256: sha256Hex(objective),
      managerId,
      plannerProvider: textOf(receipt.routerProvider || receipt.model) || 'unqualified',
      professionalCompetenceCertified: false,
      planAccepted: true,
    };
  }

  return { planAndSubmit };
}
