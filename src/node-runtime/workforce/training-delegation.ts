// Gives the lessons that wait for review a team of two other AI employees and a pre-check. It approves
// nothing, asks no model and grants nothing: an owner or admin still decides every lesson.

import { basename, dirname, join } from 'node:path';
import { isDelegationEnabled } from '../../public/workforce/vouched.js';
import { readAccounts, userById } from '../accounts/auth-service/database.js';
import { namesIn, removeFile } from '../common/files.js';
import type { WithLock } from '../common/queue-lock.js';
import { isoTime } from '../common/time.js';
import type { LoadedOrganization, LoadOrganization } from '../workspace/organization-loader.js';
import { createRoomWriter, type RoomChange } from '../workspace/room-writer.js';
import { DELEGATION_BACKUP, type WorkspaceRooms } from '../workspace/workspace-rooms.js';
import {
  DELEGATION_VERSION,
  findNamedManager,
  planTrainingDelegations,
} from './training-delegation/plan.js';
import { failureText, oneRunAtATime } from './unattended-work.js';

export { DELEGATION_VERSION, planTrainingDelegations };

interface DelegationServices {
  readonly rooms: WorkspaceRooms;
  readonly loadOrganization: LoadOrganization;
  readonly withLock: WithLock;
  readonly notify?: (organizationId: string, total: number) => void;
  readonly now?: () => number;
}

interface DelegationOrder {
  readonly organizationId: string;
  readonly organizationName: string;
  /** Switches delegation on for the organization. The node's own pass never does. */
  readonly enable?: boolean;
  readonly force?: boolean;
  readonly rebalance?: boolean;
  /** By default it only reports. */
  readonly dryRun?: boolean;
}

const enablingChange = (managerId: string, now: string): RoomChange => ({
  entityType: 'ai-employee',
  entityId: managerId,
  patch: {
    trainingDelegationEnabled: true,
    trainingDelegationVersion: DELEGATION_VERSION,
    trainingDelegationConsent: `owner-authorized-${now.slice(0, 10)}`,
    trainingDelegationLimit: 'source-metadata-triage-and-team-assignment-only',
    independentHumanApprovalRequired: true,
    trainingDelegationLastEnabledAt: now,
  },
});

function planWrite(organization: LoadedOrganization, order: DelegationOrder, now: string) {
  const { org, ops, standing } = organization;
  const { organizationId, organizationName, dryRun = true } = order;
  const { enable = false, force = false, rebalance = false } = order;
  if (org.name !== organizationName) throw new Error('Organization identity changed');
  const manager = findNamedManager(organization);
  if (!manager) throw new Error('VESK manager identity missing');
  // A call that switches delegation on plans as if it were on already. Otherwise the check after
  // the write would find lessons that have no team yet.
  const planning = {
    organizationId,
    organizationName,
    ops,
    standing,
    now,
    force: force || enable,
    rebalance,
  };
  const { enabled, changes: planned, stats } = planTrainingDelegations(planning);
  const enables = enable && !isDelegationEnabled(standing, manager);
  const changes = enables ? [enablingChange(manager.id, now), ...planned] : planned;
  const summary = {
    organization: organizationName,
    organizationId,
    enabled,
    pending: stats.pending,
    assignmentsCreatedOrUpdated: stats.teams,
    trainingRecordsAssigned: stats.assigned,
    alreadyAssigned: stats.alreadyAssigned,
    blockedPrechecks: stats.blocked,
    ...(enabled && {
      orphanRecords: stats.orphaned,
      prechecks: stats.prechecks,
      teamLeadLoad: stats.teamLeads,
    }),
    operations: changes.length,
    humanApprovalsApplied: 0,
    externalActionsExecuted: 0,
    dryRun,
  };
  return { changes: dryRun ? [] : changes, answer: summary };
}

export type DelegationSummary = ReturnType<typeof planWrite>['answer'] & { readonly wrote?: true };

/** Each is a whole copy of the room, so only the newest is kept. */
async function removeBackups(roomFile: string): Promise<void> {
  const folder = dirname(roomFile);
  for (const name of await namesIn(folder)) {
    if (name.startsWith(basename(roomFile) + DELEGATION_BACKUP))
      await removeFile(join(folder, name));
  }
}

export function appendTrainingDelegation(
  options: DelegationServices & DelegationOrder,
): Promise<DelegationSummary> {
  const { rooms, loadOrganization, withLock, notify, now = Date.now } = options;
  const { organizationId, organizationName } = options;
  // The lock is held here, so that it also covers the check between the write and the notice.
  const writeToRoom = createRoomWriter({ rooms, loadOrganization, withLock: (_, run) => run() });
  return withLock(organizationId, async () => {
    const time = isoTime(now());
    const order = {
      organizationId,
      actor: 'vesk-local-manager-training-review-v1',
      conflict: 'Concurrent workspace write; no changes made',
      full: () => new Error('Workspace capacity exceeded'),
      backupSuffix: DELEGATION_BACKUP + time.replace(/[:.]/g, '-'),
    };
    const summary = await writeToRoom(order, async (organization) => {
      const decision = planWrite(organization, options, time);
      if (decision.changes.length > 0) await removeBackups(organization.file);
      return decision;
    });
    if (summary.dryRun || summary.operations === 0) return summary;

    const { ops, standing } = await loadOrganization(organizationId);
    const left = planTrainingDelegations({ organizationId, organizationName, ops, standing });
    if (left.changes.length > 0) {
      throw new Error('VESK team delegation post-write parity check failed');
    }
    notify?.(organizationId, ops.length);
    return { ...summary, wrote: true };
  });
}

export function createTrainingDelegationService(
  services: DelegationServices & {
    readonly root: string;
    /** Loads at least the employees, their lessons and their assignments. */
    readonly loadWorkforce?: LoadOrganization;
  },
) {
  const { loadWorkforce = services.loadOrganization, now = Date.now } = services;
  const tick = oneRunAtATime(async () => {
    const { orgs, users } = await readAccounts(services.root);
    const changed: (DelegationSummary | { organization: string; error: string })[] = [];
    for (const { id: organizationId, name: organizationName, members } of orgs) {
      if (!members.some(({ role, userId }) => role === 'owner' && userById(users, userId)))
        continue;
      try {
        const order = { organizationId, organizationName };
        // Nearly always there is nothing to write, which shows without the whole log.
        const workforce = await loadWorkforce(organizationId);
        if (planWrite(workforce, order, isoTime(now())).answer.operations === 0) continue;
        const delegation = { ...services, ...order, dryRun: false };
        const summary = await appendTrainingDelegation(delegation);
        if (summary.operations > 0) changed.push(summary);
      } catch (error) {
        changed.push({ organization: organizationName, error: failureText(error, 160) });
      }
    }
    return { checked: orgs.length, changed };
  });
  return { tick };
}
