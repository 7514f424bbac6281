// Runs one assignment of one AI employee once, unattended, at a time that an owner or admin chose.
// Nothing is repeated, retried or approved: the result is a worklog that waits for a person.

import { randomUUID } from 'node:crypto';
import {
  type FeatureOrganization,
  isFeatureOrganization,
  MAKER_ORGANIZATION,
} from '../../public/common/feature-organizations.js';
import { isUuidInAnyCase } from '../../public/common/identifiers.js';
import { codeOf } from '../../public/common/refusal-codes.js';
import { type Infer, is } from '../../public/common/shapes.js';
import { isOrvan } from '../../public/workforce/named-employees.js';
import type { ManagerPrincipal } from '../accounts/auth-service/principals.js';
import { amend } from '../common/journal-file.js';
import { demand, refusal } from '../common/refusal.js';
import { DAY_MS, isoTime } from '../common/time.js';
import { requireAdministrator } from './administrator.js';
import { activeEmployee, assignmentOf } from './employees.js';
import { verifyJobReceipt } from './node-authority.js';
import { requireReadWords, wordsDigest } from './ordered-words.js';
import { openQueueJournal, type SupervisedQueueItem } from './supervised-queue/journal.js';
import {
  type Asker,
  END_NOT_STORED,
  EXECUTOR_BUSY,
  failureText,
  isActive,
  oneRunAtATime,
  type UnattendedServices,
} from './unattended-work.js';
import type { Worklogs } from './worklogs.js';

export type { SupervisedQueueItem };

/** "Now", as a page meant it, has passed by the time that its request arrives. */
const LATEST_PAST_MS = 30_000;
const FARTHEST_AHEAD_MS = 7 * DAY_MS;

const Work = is.object({
  organizationId: isUuidInAnyCase,
  employeeId: isUuidInAnyCase,
  assignmentId: isUuidInAnyCase,
  runTests: is.boolean,
});
type Work = Infer<typeof Work>;

interface WorkOrder extends Asker {
  readonly employeeId?: unknown;
  readonly assignmentId?: unknown;
  readonly dueAt?: unknown;
  readonly runTests?: unknown;
  /** The digest of the assignment's words, as whoever schedules it has read them. */
  readonly wordsSha256?: unknown;
}

const requireSupervisor = ({ requester, organizationId }: Asker): void =>
  requireAdministrator(
    requester,
    organizationId,
    'Verified organization administrator required for supervised work',
  );

function dueTime(dueAt: unknown, now: number): string {
  const due = typeof dueAt === 'string' ? Date.parse(dueAt) : Number.NaN;
  if (!is.number({ min: now - LATEST_PAST_MS, max: now + FARTHEST_AHEAD_MS })(due)) {
    throw refusal(400, 'Choose a one-time scheduled execution within the next seven days');
  }
  return isoTime(due);
}

export function createSupervisedQueue({
  root,
  loadOrganization,
  authority,
  executor,
  resolvePrincipal,
  appendReceipt,
  maker = MAKER_ORGANIZATION,
  now = Date.now,
}: UnattendedServices & {
  readonly appendReceipt: Worklogs['appendQueuedReceipt'];
  readonly maker?: FeatureOrganization;
}) {
  const journal = openQueueJournal(root);
  const timestamp = (): string => isoTime(now());

  /** Asked when work is queued and again when it runs, up to seven days later. */
  async function requirePermitted(work: Work, requester: ManagerPrincipal) {
    const { organizationId, employeeId, assignmentId, runTests } = work;
    const organization = await loadOrganization(organizationId);
    const employee = activeEmployee(organization, employeeId);
    const assignment = assignmentOf(organization, employeeId, assignmentId);
    if (!employee || !assignment) {
      throw refusal(403, 'Supervised job must match a real assigned employee and organization');
    }
    const isMakersEngineer = isFeatureOrganization(maker, organization.org) && isOrvan(employee);
    if (runTests && !isMakersEngineer) {
      throw refusal(403, "Only KRT's assigned software engineer may run the fixed test suite");
    }
    const scope = runTests ? 'tests.fixed' : 'ai.reason';
    await authority.requireGrant({ organizationId, employeeId, scope, requester });
    return assignment;
  }

  async function enqueue({ runTests = false, ...order }: WorkOrder): Promise<SupervisedQueueItem> {
    requireSupervisor(order);
    const work = demand(Work, { ...order, runTests }, 400, 'Invalid supervised work request');
    const dueAt = dueTime(order.dueAt, now());
    const wordsSha256 = wordsDigest(await requirePermitted(work, order.requester));
    requireReadWords(wordsSha256, order.wordsSha256);

    const { organizationId, employeeId, assignmentId } = work;
    return journal.change(({ items }) => {
      const isSameWork = (item: SupervisedQueueItem): boolean =>
        item.organizationId === organizationId &&
        item.employeeId === employeeId &&
        item.assignmentId === assignmentId;
      if (items.some((item) => isActive(item) && isSameWork(item))) {
        throw refusal(409, 'This assignment is already queued; cancel it before scheduling again');
      }
      const item: SupervisedQueueItem = {
        id: randomUUID(),
        organizationId,
        employeeId,
        assignmentId,
        scheduledBy: order.requester.userId,
        createdAt: timestamp(),
        dueAt,
        runTests: work.runTests,
        status: 'queued',
        attempts: 0,
        completedAt: null,
        taskId: null,
        error: null,
        wordsSha256,
      };
      items.push(item);
      return item;
    });
  }

  async function list(asker: Asker) {
    requireSupervisor(asker);
    const { items } = await journal.read();
    return {
      items: items.filter((item) => item.organizationId === asker.organizationId),
      scheduler: 'owner-local-single-fire',
      autoApproval: false,
      externalServicesAuthorized: false,
    } as const;
  }

  async function cancel(order: Asker & { readonly queueId: string }): Promise<SupervisedQueueItem> {
    requireSupervisor(order);
    return journal.change(({ items }) => {
      const item = items.find(
        ({ id, organizationId }) => id === order.queueId && organizationId === order.organizationId,
      );
      if (!item) throw refusal(404, 'Unknown supervised job');
      // Somebody else may have done it, or the answer got lost.
      if (item.status === 'cancelled') return item;
      if (item.status !== 'queued') {
        throw refusal(409, 'Running or completed work cannot be cancelled');
      }
      return amend(items, item, { status: 'cancelled', completedAt: timestamp() });
    });
  }

  /** For items on which nobody works. Nobody knows how far they came, so they are never run again. */
  const interrupt = (error: string) =>
    journal.change(({ items }) => {
      const running = items.filter(({ status }) => status === 'running');
      for (const item of running) {
        amend(items, item, { status: 'interrupted', error, completedAt: timestamp() });
      }
      return { interrupted: running.length };
    });

  /** At start-up. */
  const recover = () => interrupt('Execution interrupted by node shutdown; manual review required');

  /**
   * Starts the due item that was queued first, and records it as running before its work begins.
   */
  const startNext = () =>
    journal.change(({ items }) => {
      const due = items.find(
        ({ status, dueAt }) => status === 'queued' && Date.parse(dueAt) <= now(),
      );
      if (!due) return null;
      return amend(items, due, {
        status: 'running',
        attempts: due.attempts + 1,
        startedAt: timestamp(),
      });
    });

  async function run(item: SupervisedQueueItem) {
    const { organizationId, employeeId, assignmentId, runTests } = item;
    let taskId: string | null = null;
    try {
      const requester = await resolvePrincipal(organizationId, item.scheduledBy);
      requireSupervisor({ organizationId, requester });
      await requirePermitted(item, requester);
      const result = await executor.executeApproved({
        orgId: organizationId,
        employeeId,
        assignmentId,
        runTests,
        requester,
        orderedWordsSha256: item.wordsSha256,
      });
      taskId = result.jobId;
      await verifyJobReceipt(
        authority,
        { organizationId, requester, signed: result.nodeSignedReceipt, jobId: result.jobId },
        () => refusal(403, 'Scheduled VESK signature did not validate'),
      );
      await appendReceipt({ organizationId, result });
      return { taskId, error: null };
    } catch (error) {
      return { taskId, error: failureText(error, 200), errorCode: codeOf(error) };
    }
  }

  const runDue = oneRunAtATime(async () => {
    if ((await executor.status()).busy) return EXECUTOR_BUSY;
    await interrupt(END_NOT_STORED);
    const started = await startNext();
    if (!started) return { processed: false } as const;
    const { taskId, error, errorCode } = await run(started);
    const passed = error === null;
    await journal.change(({ items }) => {
      const item = items.find(({ id }) => id === started.id);
      if (item?.status !== 'running') throw refusal(403, 'Supervised queue concurrent mutation');
      const status = passed ? 'review-required' : 'failed';
      amend(items, item, { status, completedAt: timestamp(), error, errorCode, taskId });
    });
    return { processed: true, jobId: started.id, passed, error } as const;
  });

  return { enqueue, list, cancel, recover, runDue };
}

export type SupervisedQueue = ReturnType<typeof createSupervisedQueue>;
