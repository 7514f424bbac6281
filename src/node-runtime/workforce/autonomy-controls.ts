// The rules that bound unattended missions: when a failed one is tried again, and how much an
// organization may run in a day. They read no files and grant nothing.

import { is } from '../../public/common/shapes.js';
import { isoTime } from '../common/time.js';

export const WORKFORCE_CONTROL_SCHEMA = 'wovent.employee-autonomy-controls.v1';
export const MAX_ATTEMPTS = 3;
export const MAX_ORG_ATTEMPTS_UTC_DAY = 30;

const TRANSIENT =
  /another task|busy|temporar(?:y|ily)|timeout|timed out|EAGAIN|ECONNRESET|unavailable|resource contention|rate limit|429/i;

const isUtcDay = is.text({ pattern: /^\d{4}-\d\d-\d\d$/ });

/** Only an attempt that left nothing behind is repeated, so that no work is ever stored twice. */
export function nextWorkerAttempt({
  error,
  attempts,
  worklogIds = [],
  artifactIds = [],
  now = Date.now(),
}: {
  readonly error: string;
  readonly attempts: number;
  readonly worklogIds?: readonly string[];
  readonly artifactIds?: readonly string[];
  readonly now?: number;
}) {
  if (!is.integer({ min: 1 })(attempts)) throw new Error('Invalid employee attempt count');
  if (typeof error !== 'string' || ![worklogIds, artifactIds].every(Array.isArray)) {
    throw new Error('Invalid autonomous worker receipt');
  }
  const leftNothing = worklogIds.length === 0 && artifactIds.length === 0;
  if (attempts >= MAX_ATTEMPTS || !leftNothing || !TRANSIENT.test(error)) {
    return {
      retry: false,
      retryAt: null,
      reason: 'fail-closed-no-replay-of-partial-work',
    } as const;
  }
  const retryAt = isoTime(now + Math.min(120_000, 10_000 * 2 ** (attempts - 1)));
  return { retry: true, retryAt, reason: 'bounded-retry' } as const;
}

interface Attempted {
  readonly organizationId: string;
  readonly startedAt?: string | undefined;
  readonly attempts?: unknown;
}

/** A mission counts, with all its attempts, on the UTC day on which it was last started. */
export function orgAttemptsToday(
  jobs: readonly Attempted[],
  organizationId: string,
  todayIso: string,
): number {
  if (!is.list(is.anything)(jobs) || typeof organizationId !== 'string' || !isUtcDay(todayIso)) {
    throw new Error('Invalid daily workforce quota query');
  }
  return jobs
    .filter((job) => job.organizationId === organizationId && job.startedAt?.startsWith(todayIso))
    .reduce((sum, job) => sum + Math.min(MAX_ATTEMPTS, Math.max(1, Number(job.attempts) || 1)), 0);
}

export function allowExecutionStatus({ stopPresent = false, attemptsToday = 0 } = {}) {
  if (stopPresent) return { allowed: false, reason: 'OWNER_STOP' } as const;
  if (!is.integer({ min: 0 })(attemptsToday)) throw new Error('Invalid autonomous execution quota');
  return attemptsToday >= MAX_ORG_ATTEMPTS_UTC_DAY
    ? ({ allowed: false, reason: 'TENANT_DAILY_ATTEMPT_LIMIT' } as const)
    : ({ allowed: true, reason: 'AUTHORIZED_CONTINUATION' } as const);
}
