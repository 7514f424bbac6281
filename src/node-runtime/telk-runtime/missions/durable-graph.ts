// The crash-safe ledger of missions: which steps there are, what each waits for, and how far it has
// come. It holds ids, times and digests, never content, and it checks no grant and runs no work.
// Nothing is ever replayed: a step that failed or outlived its lease stays that way. Autonomous missions
// (`workforce/autonomous-workforce.ts`) are not in here, and may be tried again.

import { randomUUID } from 'node:crypto';
import { isUuidInAnyCase } from '../../../public/common/identifiers.js';
import { is } from '../../../public/common/shapes.js';
import { isAdministrator } from '../../workforce/administrator.js';
import type { Asking } from '../../workforce/node-authority/grants.js';
import { NOT_BEGUN } from '../effects/skill-result.js';
import {
  begunAssignments,
  findMission,
  listMissions,
  summarizeMissions,
} from './durable-graph/reading.js';
import { type Database, openDatabase } from './durable-graph/sqlite.js';
import { graphRefusal, readId, readSteps } from './durable-graph/submission.js';
import {
  type MissionState,
  readDependencies,
  type StepState,
  TABLES,
} from './durable-graph/tables.js';

export type { ListedMission, MissionHeading } from './durable-graph/reading.js';
export { isStepList, type MissionStep } from './durable-graph/submission.js';
export { hasStopped, type MissionState } from './durable-graph/tables.js';

export const TELK_GRAPH_SCHEMA = 'krt.telk.durable-graph.v1';

const isOutputRef = is.nullable(is.text({ max: 200 }));
const isFailureCode = is.text({ pattern: /^[A-Z0-9_]{3,70}$/ });

interface Lease {
  readonly taskId: string;
  readonly leaseToken: string;
}

/** How a step was ordered, whatever its assignment's record says by now. */
export interface StepOrder {
  /** The digest of the assignment's words at that time. */
  readonly wordsSha256: string;
  /** Whether monitoring ordered it, and no person. */
  readonly isMonitored: boolean;
}

interface ReadyStep {
  readonly taskId: string;
  readonly missionId: string;
  readonly organizationId: string;
  readonly managerId: string;
  readonly authorizedBy: string;
  readonly employeeId: string;
  readonly assignmentId: string;
  readonly dependsOn: string;
  readonly attempt: number;
  readonly wordsSha256: string | null;
  readonly isMonitored: number | null;
}

function requireAsker({ organizationId, requester }: Asking): void {
  if (!isAdministrator(requester, organizationId)) {
    throw graphRefusal(403, 'verified organization administrator required');
  }
}

export function createTELKDurableGraph({
  path,
  clock = Date.now,
  leaseMs = 120_000,
}: {
  readonly path: string;
  readonly clock?: () => number;
  readonly leaseMs?: number;
}) {
  if (
    !is.text({ min: 1 })(path) ||
    typeof clock !== 'function' ||
    !is.integer({ min: 1000 })(leaseMs)
  ) {
    throw graphRefusal(400, 'invalid durable graph configuration');
  }
  const database = openDatabase(path, TABLES);
  const { query } = database;
  let isClosed = false;

  function opened(): Database {
    if (isClosed) throw graphRefusal(503, 'graph closed');
    return database;
  }

  function openedFor(asker: Asking): Database {
    requireAsker(asker);
    return opened();
  }

  /** Runs one change in a transaction, with the same time for everything in it. */
  const change = <Answer>(work: (now: number) => Answer): Answer =>
    opened().transaction(() => work(clock()));

  function setMission(missionId: string, state: MissionState, now: number): void {
    query('UPDATE missions SET state = ?, updated_at = ? WHERE id = ?', state, now, missionId);
  }

  function endStep(
    taskId: string,
    state: StepState,
    now: number,
    outputRef: string | null = null,
    evidenceSha256: string | null = null,
  ): void {
    query(
      `UPDATE steps SET state = ?, lease_token = NULL, lease_deadline = NULL, output_ref = ?,
                        evidence_sha256 = ?, updated_at = ? WHERE id = ?`,
      state,
      outputRef,
      evidenceSha256,
      now,
      taskId,
    );
  }

  /** The mission of a step whose lease the caller still holds. */
  function leasedMission({ taskId, leaseToken }: Lease, now: number): string {
    const [step] = query<{ missionId: string; token: string; deadline: number }>(
      `SELECT mission_id AS missionId, lease_token AS token, lease_deadline AS deadline
       FROM steps WHERE id = ? AND state = 'running'`,
      taskId,
    );
    if (!isUuidInAnyCase(leaseToken) || step?.token !== leaseToken) {
      throw graphRefusal(409, 'invalid execution lease');
    }
    if (step.deadline <= now) throw graphRefusal(409, 'execution lease expired');
    return step.missionId;
  }

  function submit(
    order: Asking & {
      readonly managerId: string;
      readonly steps: unknown;
      readonly missionId?: string;
      /** By the steps' ids. */
      readonly orders?: ReadonlyMap<unknown, StepOrder>;
    },
  ) {
    const organizationId = readId('organizationId', order.organizationId);
    const managerId = readId('managerId', order.managerId);
    const missionId = readId('missionId', order.missionId ?? randomUUID());
    requireAsker(order);
    const steps = readSteps(order.steps);
    change((now) => {
      const mission = [missionId, organizationId, managerId, order.requester.userId, now, now];
      query(`INSERT INTO missions VALUES (?, ?, ?, ?, 'queued', ?, ?)`, ...mission);
      for (const { id, employeeId, assignmentId, dependsOn } of steps) {
        query(
          `INSERT INTO steps (id, mission_id, employee_id, assignment_id, depends_on, state, updated_at)
           VALUES (?, ?, ?, ?, ?, ?, ?)`,
          id,
          missionId,
          employeeId,
          assignmentId,
          JSON.stringify(dependsOn),
          dependsOn.length > 0 ? 'blocked' : 'queued',
          now,
        );
        const ordered = order.orders?.get(id);
        if (!ordered) continue;
        const { wordsSha256, isMonitored } = ordered;
        query('INSERT INTO step_orders VALUES (?, ?, ?)', id, wordsSha256, Number(isMonitored));
      }
    });
    return { schema: TELK_GRAPH_SCHEMA, missionId, steps: steps.length, state: 'queued' } as const;
  }

  /** Leases the step that has waited longest, by default of any organization. */
  function claim({ organizationId }: { readonly organizationId?: string } = {}) {
    const only = organizationId === undefined ? null : readId('organizationId', organizationId);
    return change((now) => {
      const [step] = query<ReadyStep>(
        `SELECT steps.id AS taskId, mission_id AS missionId, organization_id AS organizationId,
                manager_id AS managerId, authorized_by AS authorizedBy, employee_id AS employeeId,
                assignment_id AS assignmentId, depends_on AS dependsOn, attempt + 1 AS attempt,
                words_sha256 AS wordsSha256, is_monitored AS isMonitored
         FROM steps JOIN missions ON missions.id = mission_id
              LEFT JOIN step_orders ON step_id = steps.id
         WHERE steps.state = 'queued' AND missions.state IN ('queued', 'running')
           AND organization_id = coalesce(?, organization_id)
         ORDER BY steps.updated_at, steps.id LIMIT 1`,
        only,
      );
      if (!step) return null;
      const { dependsOn, attempt, wordsSha256, isMonitored, ...ids } = step;
      const [leaseToken, leaseDeadline] = [randomUUID(), now + leaseMs];
      query(
        `UPDATE steps SET state = 'running', attempt = ?, lease_token = ?, lease_deadline = ?,
                          updated_at = ? WHERE id = ?`,
        attempt,
        leaseToken,
        leaseDeadline,
        now,
        step.taskId,
      );
      setMission(step.missionId, 'running', now);
      return {
        schema: TELK_GRAPH_SCHEMA,
        ...ids,
        dependsOn: readDependencies(dependsOn),
        leaseToken,
        leaseDeadline,
        attempt,
        /** Null for a step from before orders were kept. */
        order: wordsSha256 === null ? null : { wordsSha256, isMonitored: isMonitored === 1 },
      };
    });
  }

  /** Begins a live lease anew. */
  function renew(lease: Lease): void {
    change((now) => {
      leasedMission(lease, now);
      query('UPDATE steps SET lease_deadline = ? WHERE id = ?', now + leaseMs, lease.taskId);
    });
  }

  function complete(
    order: Lease & { readonly evidenceSha256: string; readonly outputRef?: string | null },
  ) {
    const taskId = readId('taskId', order.taskId);
    const { evidenceSha256, outputRef = null } = order;
    if (!is.digest(evidenceSha256) || !isOutputRef(outputRef)) {
      throw graphRefusal(400, 'signed output evidence required');
    }
    return change((now) => {
      const missionId = leasedMission(order, now);
      endStep(taskId, 'done', now, outputRef, evidenceSha256);
      const unfinished = query<{ id: string; state: StepState; dependsOn: string }>(
        `SELECT id, state, depends_on AS dependsOn FROM steps
         WHERE mission_id = ? AND state != 'done'`,
        missionId,
      );
      const unfinishedIds = new Set(unfinished.map(({ id }) => id));
      for (const { id, state, dependsOn } of unfinished) {
        if (state !== 'blocked') continue;
        if (readDependencies(dependsOn).some((other) => unfinishedIds.has(other))) continue;
        query(`UPDATE steps SET state = 'queued', updated_at = ? WHERE id = ?`, now, id);
      }
      const missionDone = unfinished.length === 0;
      setMission(missionId, missionDone ? 'done' : 'running', now);
      return { missionId, taskId, state: 'done', missionDone } as const;
    });
  }

  function failTask(order: Lease & { readonly errorCode?: string }) {
    const taskId = readId('taskId', order.taskId);
    const { errorCode = 'EXECUTION_FAILED' } = order;
    if (!isFailureCode(errorCode)) throw graphRefusal(400, 'invalid failure code');
    return change((now) => {
      const missionId = leasedMission(order, now);
      endStep(taskId, 'failed', now, errorCode);
      setMission(missionId, 'failed', now);
      return { missionId, taskId, state: 'failed' } as const;
    });
  }

  /**
   * Marks the steps whose lease has run out, and their missions, as interrupted. A lease that ends
   * later than any can is from a time when the clock was ahead, and would hold its step until then.
   */
  const recover = () =>
    change((now) => {
      const expired = query<{ id: string; missionId: string }>(
        `SELECT id, mission_id AS missionId FROM steps
         WHERE state = 'running' AND (lease_deadline <= ? OR lease_deadline > ?)`,
        now,
        now + leaseMs,
      );
      for (const { id, missionId } of expired) {
        endStep(id, 'interrupted', now);
        setMission(missionId, 'interrupted', now);
      }
      return { interrupted: expired.length, replayedExternalEffects: false };
    });

  /**
   * Ends an organization's missions that monitoring has ordered. Those whose work hadn't begun may be
   * taken up again once monitoring is switched on.
   */
  function endMonitored(asker: Asking): void {
    requireAsker(asker);
    change((now) => {
      const open = query<{ id: string; missionId: string }>(
        `SELECT steps.id, mission_id AS missionId
         FROM steps JOIN missions ON missions.id = mission_id JOIN step_orders ON step_id = steps.id
         WHERE organization_id = ? AND is_monitored = 1 AND steps.state IN ('queued', 'running')
           AND missions.state IN ('queued', 'running')`,
        asker.organizationId,
      );
      for (const { id, missionId } of open) {
        endStep(id, 'failed', now, NOT_BEGUN);
        setMission(missionId, 'failed', now);
      }
    });
  }

  return {
    submit,
    claim,
    renew,
    complete,
    failTask,
    recover,
    /** Whether a step waits to be claimed or holds a lease, which may run out. */
    hasOpenSteps: (): boolean =>
      opened().query(
        `SELECT 1 FROM steps JOIN missions ON missions.id = mission_id
         WHERE steps.state IN ('queued', 'running')
           AND (steps.state = 'running' OR missions.state IN ('queued', 'running')) LIMIT 1`,
      ).length > 0,
    /** Whether some work that monitoring ordered, in any organization, has still to be begun. */
    hasWaitingReviews: (): boolean =>
      opened().query(
        `SELECT 1 FROM steps JOIN missions ON missions.id = mission_id
              JOIN step_orders ON step_id = steps.id
         WHERE is_monitored = 1 AND steps.state IN ('queued', 'blocked')
           AND missions.state IN ('queued', 'running') LIMIT 1`,
      ).length > 0,
    list: (asker: Asking) => listMissions(openedFor(asker), asker.organizationId),
    summarize: (asker: Asking) => summarizeMissions(openedFor(asker), asker.organizationId),
    begunAssignments: (asker: Asking) => begunAssignments(openedFor(asker), asker.organizationId),
    findMission: (asker: Asking & { readonly assignmentIds: readonly string[] }) =>
      findMission(openedFor(asker), asker.organizationId, asker.assignmentIds),
    endMonitored,
    close(): void {
      if (isClosed) return;
      isClosed = true;
      database.close();
    },
  };
}

export type DurableGraph = ReturnType<typeof createTELKDurableGraph>;
export type StepClaim = NonNullable<ReturnType<DurableGraph['claim']>>;
