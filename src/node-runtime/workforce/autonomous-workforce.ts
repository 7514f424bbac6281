// Autonomous missions: chains of one to five existing assignments that the node runs unattended, each
// with an optional peer review. A mission approves nothing; its worklogs and draft notes wait for a
// person. What VESK orders goes into the mission graph (`telk-runtime/missions`), which has other rules.

import { amend } from '../common/journal-file.js';
import { refusal } from '../common/refusal.js';
import { hasStopMarker } from '../common/stop-marker.js';
import { DAY_MS, isoTime } from '../common/time.js';
import { requireAdministrator } from './administrator.js';
import {
  AUTONOMY_SCHEMA,
  type AutonomousMission,
  openMissionJournal,
} from './autonomous-workforce/journal.js';
import { wordsForRetry } from './autonomous-workforce/passing-failures.js';
import { attemptMission, type MissionServices } from './autonomous-workforce/steps.js';
import { type MissionOrder, submitMission } from './autonomous-workforce/submission.js';
import { allowExecutionStatus, nextWorkerAttempt, orgAttemptsToday } from './autonomy-controls.js';
import { type Asker, END_NOT_STORED, EXECUTOR_BUSY, oneRunAtATime } from './unattended-work.js';

export { AUTONOMY_SCHEMA, type AutonomousMission };

const ENDINGS = {
  passed: { status: 'review-required', phase: 'human-acceptance' },
  retried: { status: 'queued', phase: 'retry-wait' },
  failed: { status: 'failed', phase: 'blocked' },
} as const;

export function createAutonomousWorkforce(services: MissionServices) {
  const { root, now = Date.now } = services;
  const journal = openMissionJournal(root);
  const timestamp = (): string => isoTime(now());

  const submit = (order: MissionOrder) => submitMission(services, journal, order);

  async function list({ organizationId, requester }: Asker) {
    requireAdministrator(requester, organizationId);
    const { jobs } = await journal.read();
    return {
      schema: AUTONOMY_SCHEMA,
      manager: 'VESK — human assistant and autonomous workforce manager',
      jobs: jobs.filter((job) => job.organizationId === organizationId),
      externalActionsAuthorized: false,
      autoApprove: false,
      requiresHumanAcceptance: true,
    } as const;
  }

  async function cancel(order: Asker & { readonly missionId: string }): Promise<AutonomousMission> {
    const { organizationId, missionId, requester } = order;
    requireAdministrator(requester, organizationId);
    return journal.change(({ jobs }) => {
      const job = jobs.find(
        (each) => each.id === missionId && each.organizationId === organizationId,
      );
      if (!job) throw refusal(404, 'Mission not found');
      // Somebody else may have done it, or the answer got lost.
      if (job.status === 'cancelled') return job;
      if (job.status !== 'queued') throw refusal(409, 'Only queued missions can be cancelled');
      return amend(jobs, job, { status: 'cancelled', completedAt: timestamp() });
    });
  }

  /** For missions on which nobody works. An interrupted mission is never resumed. */
  const interrupt = (error: string) =>
    journal.change(({ jobs }) => {
      const running = jobs.filter(({ status }) => status === 'running');
      for (const job of running) {
        amend(jobs, job, { status: 'interrupted', error, completedAt: timestamp() });
      }
      return { interrupted: running.length };
    });

  /** At start-up. */
  const recover = () =>
    interrupt('Interrupted during execution; inspect encrypted worklogs before resubmission');

  /** Nothing is put off for more than a day, but by a clock that was ahead at that time. */
  function isPutOff({ retryAt }: AutonomousMission): boolean {
    const left = retryAt ? Date.parse(retryAt) - now() : 0;
    return left > 0 && left <= DAY_MS;
  }

  /** Starts the first due mission, or says why none starts. */
  const startNext = () =>
    journal.change(({ jobs }) => {
      const due = jobs.find((job) => job.status === 'queued' && !isPutOff(job));
      if (!due) return { held: { processed: false } } as const;
      const startedAt = timestamp();
      const attemptsToday = orgAttemptsToday(jobs, due.organizationId, startedAt.slice(0, 10));
      const { allowed, reason } = allowExecutionStatus({ attemptsToday });
      if (!allowed) {
        // Until then these would stand before the missions of all other organizations.
        const retryAt = isoTime((Math.floor(now() / DAY_MS) + 1) * DAY_MS);
        for (const job of jobs.filter(({ status }) => status === 'queued')) {
          if (job.organizationId === due.organizationId) amend(jobs, job, { retryAt });
        }
        return { held: { processed: false, reason } } as const;
      }
      const attempts = due.attempts + 1;
      return {
        mission: amend(jobs, due, { status: 'running', attempts, startedAt, retryAt: null }),
      };
    });

  const updateRunning = (id: string, fields: Partial<AutonomousMission>, notRunning: string) =>
    journal.change(({ jobs }) => {
      const job = jobs.find((each) => each.id === id);
      if (job?.status !== 'running') throw refusal(403, notRunning);
      amend(jobs, job, fields);
    });

  async function run(mission: AutonomousMission) {
    const { cause, ...attempt } = await attemptMission(services, mission, (progress) =>
      updateRunning(
        mission.id,
        { ...progress, phase: 'specialist-completed' },
        'Mission changed during execution',
      ),
    );
    const { error, stepIndex, ...stored } = attempt;
    const passed = error === null;
    const { retry, retryAt } = passed
      ? { retry: false, retryAt: null }
      : nextWorkerAttempt({
          ...stored,
          error: wordsForRetry(cause),
          attempts: mission.attempts,
          now: now(),
        });
    const ending = passed ? ENDINGS.passed : ENDINGS[retry ? 'retried' : 'failed'];
    await updateRunning(
      mission.id,
      { ...attempt, ...ending, retryAt, completedAt: timestamp() },
      'Mission state changed during execution',
    );
    return {
      processed: true,
      missionId: mission.id,
      passed,
      reviewRequired: passed,
      ...stored,
      completedSteps: stepIndex,
      error,
      scheduledRetry: retry,
    } as const;
  }

  const runDue = oneRunAtATime(async () => {
    if (await hasStopMarker(root)) return { processed: false, reason: 'OWNER_STOP' } as const;
    if ((await services.executor.status()).busy) return EXECUTOR_BUSY;
    await interrupt(END_NOT_STORED);
    const { mission, held } = await startNext();
    return mission ? run(mission) : held;
  });

  return { submit, list, cancel, recover, runDue };
}

export type AutonomousWorkforce = ReturnType<typeof createAutonomousWorkforce>;
