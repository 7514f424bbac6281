// What the graph tells about one organization's missions.

import { isoTime } from '../../../common/time.js';
import { NOT_BEGUN } from '../../effects/skill-result.js';
import type { Database } from './sqlite.js';
import type { MissionStep } from './submission.js';
import { type MissionState, readDependencies, type StepState } from './tables.js';

const NEWEST_FIRST = 'ORDER BY missions.created_at DESC, missions.rowid DESC';
const RECENT_MISSIONS = 15;
/**
 * Of a mission: whether it has done some work, or still may. Of what people ordered, a step that a kill
 * interrupted counts as work, since only they can tell what it left. Nobody looks after monitored work.
 */
const HAS_BEGUN = `(
  EXISTS (SELECT 1 FROM steps WHERE mission_id = missions.id AND state = 'done')
  OR NOT EXISTS (
    SELECT 1 FROM steps LEFT JOIN step_orders ON step_id = steps.id
    WHERE mission_id = missions.id
      AND (output_ref = '${NOT_BEGUN}' OR (steps.state = 'interrupted' AND is_monitored = 1))))`;

/**
 * Of a mission: whether monitoring has given it up, since it was switched off or the record has changed.
 * Nobody has to see to it: where there is still something to review, a new mission does it.
 */
const IS_GIVEN_UP = `EXISTS (
  SELECT 1 FROM steps JOIN step_orders ON step_id = steps.id
  WHERE mission_id = missions.id AND is_monitored = 1
    AND (output_ref = '${NOT_BEGUN}' OR (steps.state = 'interrupted' AND NOT ${HAS_BEGUN})))`;

export interface MissionHeading {
  readonly missionId: string;
  readonly state: MissionState;
}

interface ListedStep extends MissionStep {
  readonly state: StepState;
  readonly attempt: number;
  readonly evidenceSha256: string | null;
  /** What a finished step left, or a failed step's code. */
  readonly outputRef: string | null;
}

function stepsOf({ query }: Database, missionId: string): ListedStep[] {
  return query<Omit<ListedStep, 'dependsOn'> & { dependsOn: string }>(
    `SELECT id, employee_id AS employeeId, assignment_id AS assignmentId, depends_on AS dependsOn,
            state, attempt, evidence_sha256 AS evidenceSha256, output_ref AS outputRef
     FROM steps WHERE mission_id = ? ORDER BY rowid`,
    missionId,
  ).map((step) => Object.assign({}, step, { dependsOn: readDependencies(step.dependsOn) }));
}

export const listMissions = (database: Database, organizationId: string) =>
  database
    .query<MissionHeading & { createdAt: number }>(
      `SELECT id AS missionId, state, created_at AS createdAt
       FROM missions WHERE organization_id = ? ${NEWEST_FIRST}`,
      organizationId,
    )
    .map(({ missionId, state, createdAt }) => ({
      missionId,
      organizationId,
      state,
      createdAt: isoTime(createdAt),
      steps: stepsOf(database, missionId),
    }));

export type ListedMission = ReturnType<typeof listMissions>[number];

export function summarizeMissions(database: Database, organizationId: string) {
  /** How many missions are in each state that occurs, but for those that monitoring has given up. */
  const counts = database.query<{ readonly state: MissionState; readonly missions: number }>(
    `SELECT state, count(*) AS missions FROM missions
     WHERE organization_id = ? AND NOT ${IS_GIVEN_UP} GROUP BY state`,
    organizationId,
  );
  const headings = database.query<MissionHeading>(
    `SELECT id AS missionId, state FROM missions WHERE organization_id = ? ${NEWEST_FIRST} LIMIT ?`,
    organizationId,
    RECENT_MISSIONS,
  );
  const recent = headings.map(({ missionId, state }) => {
    const steps = stepsOf(database, missionId);
    const inState = (...states: StepState[]) =>
      steps.filter((step) => states.includes(step.state)).length;
    return {
      missionId,
      state,
      assignedSteps: steps.length,
      completedSteps: inState('done'),
      failedSteps: inState('failed', 'interrupted'),
    };
  });
  return { counts, recent };
}

/** The newest mission with a step for one of these assignments, unless its work never began. */
export function findMission(
  { query }: Database,
  organizationId: string,
  assignmentIds: readonly string[],
): MissionHeading | null {
  const [found] = query<MissionHeading>(
    `SELECT missions.id AS missionId, missions.state
     FROM missions JOIN steps ON steps.mission_id = missions.id
     WHERE organization_id = ? AND assignment_id IN (SELECT value FROM json_each(?)) AND ${HAS_BEGUN}
     ${NEWEST_FIRST} LIMIT 1`,
    organizationId,
    JSON.stringify(assignmentIds),
  );
  return found ? { ...found } : null;
}

/** The assignments whose work has begun, or still may. */
export const begunAssignments = (
  { query }: Database,
  organizationId: string,
): ReadonlySet<string> =>
  new Set(
    query<{ assignmentId: string }>(
      `SELECT assignment_id AS assignmentId
       FROM steps JOIN missions ON missions.id = mission_id
       WHERE organization_id = ? AND ${HAS_BEGUN}`,
      organizationId,
    ).map(({ assignmentId }) => assignmentId),
  );
