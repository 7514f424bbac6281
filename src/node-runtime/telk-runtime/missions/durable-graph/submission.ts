// What the graph asks of a mission before it stores one.

import { isUuidInAnyCase } from '../../../../public/common/identifiers.js';
import { is } from '../../../../public/common/shapes.js';
import { refusalsOf } from '../../../common/refusal.js';
import { findDependencyFault } from '../dependency-walk.js';

export interface MissionStep {
  readonly id: string;
  readonly employeeId: string;
  readonly assignmentId: string;
  readonly dependsOn: readonly string[];
}

export const graphRefusal = refusalsOf('TELK_GRAPH');

export const isStepList = is.list(is.anything, { min: 1, max: 256 });

const isStep = is.exact({
  id: is.anything,
  employeeId: is.anything,
  assignmentId: is.anything,
  dependsOn: is.anything,
});
const isDependencyList = is.list(isUuidInAnyCase, { max: 32 });

export function readId(name: string, value: unknown): string {
  if (!isUuidInAnyCase(value)) throw graphRefusal(400, `invalid ${name}`);
  return value;
}

export function readSteps(submitted: unknown): MissionStep[] {
  if (!isStepList(submitted)) {
    throw graphRefusal(400, 'mission requires 1 to 256 specialist tasks');
  }
  const dependenciesById = new Map<string, readonly string[]>();
  const steps = submitted.map((step) => {
    if (!isStep(step)) throw graphRefusal(400, 'invalid specialist task shape');
    const id = readId('id', step.id);
    const employeeId = readId('employeeId', step.employeeId);
    const assignmentId = readId('assignmentId', step.assignmentId);
    if (dependenciesById.has(id)) throw graphRefusal(400, 'duplicate specialist task');
    const { dependsOn } = step;
    if (!isDependencyList(dependsOn) || new Set(dependsOn).size < dependsOn.length) {
      throw graphRefusal(400, 'invalid task dependency list');
    }
    dependenciesById.set(id, dependsOn);
    return { id, employeeId, assignmentId, dependsOn };
  });
  const fault = findDependencyFault(dependenciesById);
  if (fault === 'cycle') throw graphRefusal(400, 'cyclic mission dependencies');
  if (fault === 'missing') throw graphRefusal(400, 'mission has missing dependency');
  return steps;
}
