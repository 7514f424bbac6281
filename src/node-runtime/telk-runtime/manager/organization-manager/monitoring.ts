// Switches monitoring on and off. While it is on, each tick has some open records reviewed.

import { setImmediate } from 'node:timers/promises';
import { is } from '../../../../public/common/shapes.js';
import { readAccounts } from '../../../accounts/auth-service/database.js';
import type { OrganizationRecord } from '../../../accounts/auth-service/records.js';
import { hasErrorCode } from '../../../common/files.js';
import { classifyVESKInternalWork } from '../../../common/internal-work-policy.js';
import { hasStopMarker } from '../../../common/stop-marker.js';
import { type Asker, failureText } from '../../../workforce/unattended-work.js';
import type { LoadedOrganization } from '../../../workspace/organization-loader.js';
import { isNearlyFull } from '../../../workspace/workspace-rooms.js';
import { workContextOf } from '../../work-basis/organization-work-context.js';
import { approvedRecords, standingApproval } from '../../work-basis/standing-approval.js';
import { type ObservedWork, observeWork, recordKeyOf } from '../organization-work-observer.js';
import { barredEmployees, readLastGrants } from './barred-employees.js';
import { employeeChange } from './employee-records.js';
import { lacksReviewers } from './role-choice.js';
import {
  type ManagerServices,
  managerRefusal,
  mutate,
  requireAuthority,
  requireManager,
  timestamp,
  VESK_ORG_MANAGER_SCHEMA,
} from './services.js';
import { filledRoles, staffOf } from './staffing.js';
import { unbegunReviews } from './unbegun-reviews.js';
import type { WorkHandler } from './work.js';

/** How long nobody may have typed into a sheet, or a record that is taken up again. */
const QUIET_MS = 60_000;
/** After that an organization is looked at again in any case: a clock may have been wrong. */
const LONGEST_REST_MS = 60 * 60_000;

interface TickOrder {
  readonly maxPerOrg: number;
  /** How many missions may begin in all organizations together. They take turns at them. */
  readonly maxNew: number;
  /** The organizations that are monitored, for a caller who has looked already. */
  readonly among: ReadonlySet<string> | undefined;
}

type Limits = Pick<TickOrder, 'maxPerOrg' | 'maxNew'>;

export async function setMonitoring(
  services: ManagerServices,
  order: Asker & { readonly enabled: boolean },
) {
  requireAuthority(order, 'owner');
  const { organizationId, requester, enabled } = order;
  if (!is.boolean(enabled)) throw managerRefusal(400, 'Invalid monitoring setting');
  const patch = {
    workflowAutonomyEnabled: enabled,
    workflowAutonomyAllowReasonEnrollment: enabled,
    workflowAutonomyOwnerId: enabled ? requester.userId : null,
    workflowAutonomyUpdatedAt: timestamp(services),
    workflowAutonomyScope: 'internal-drafts-and-reasoning-no-external-effects',
  };
  const decide = (organization: LoadedOrganization) => {
    const approved = approvedRecords(organization);
    if (!enabled && approved.length > 0) {
      // Every record that was ever approved, also one that an editor has changed so that it no longer
      // looks like the manager's. There may be no manager at all then.
      return { changes: approved.map(({ id }) => employeeChange(id, patch)), answer: true };
    }
    const manager = requireManager(organization);
    const begins = enabled && !standingApproval(organization);
    return { changes: begins ? [employeeChange(manager.id, patch)] : [], answer: begins };
  };
  // Somebody must be able to switch monitoring off even when the log is full.
  const changed = await mutate(services, organizationId, decide, { evenIfFull: !enabled });
  if (!enabled) await services.graphRunner.endMonitored({ organizationId, requester });
  return { organizationId, enabled, changed };
}

/** What a look at an organization rests on, apart from its members and the time. */
async function basisOf(services: ManagerServices, asker: Asker, identity: string | null) {
  const begun = await services.graphRunner.begunAssignments(asker);
  const lastGrants = await readLastGrants(services, asker);
  return { begun, lastGrants, key: JSON.stringify([identity, [...begun], [...lastGrants]]) };
}

async function ownerOf({ resolvePrincipal }: ManagerServices, organizationId: string, id: string) {
  const asker = { organizationId, requester: await resolvePrincipal(organizationId, id) };
  requireAuthority(asker, 'owner');
  return asker;
}

/** An organization's open records and the owner in whose name they are handled, if it is monitored. */
async function observe(services: ManagerServices, organizationId: string) {
  const organization = await services.loadOrganization(organizationId);
  const approval = standingApproval(organization);
  if (!approval) return null;
  const asker = await ownerOf(services, organizationId, approval.ownerId);
  const { requester } = asker;
  const { ops, verifiedWritersByOpId, standing, identity } = organization;
  const quietSince = services.now() - QUIET_MS;
  const { begun, lastGrants, key: basis } = await basisOf(services, asker, identity);
  const barred = barredEmployees(organization, lastGrants);
  const unbegun = unbegunReviews(organization, begun, quietSince, barred);
  const filled = filledRoles(staffOf(organization, barred), barred);
  const items = isNearlyFull(organization)
    ? []
    : observeWork({
        ops,
        organizationId,
        verifiedWritersByOpId,
        standing,
        enabledAt: approval.since,
        quietSince,
        unbegun,
      });
  return { organization, requester, items, unbegun, filled, basis };
}

type Observed = NonNullable<Awaited<ReturnType<typeof observe>>>;

const noteFailure = ({ note }: ManagerServices, organizationId: string, error: unknown): void =>
  note(`VESK organization manager: monitoring of organization ${organizationId}:`, error);

async function review(
  services: ManagerServices,
  handle: WorkHandler,
  { organization, requester, unbegun, filled }: Observed,
  item: ObservedWork,
) {
  const { organizationId, sourceId, sourceType, objective } = item;
  if (!classifyVESKInternalWork(objective).safeForSharedAssignment) {
    return { organizationId, sourceId, status: 'held-high-impact-work' } as const;
  }
  const source = { organizationId, sourceId, sourceType };
  const isRepeated = unbegun.has(recordKeyOf(sourceType, sourceId));
  // Held here, such a record doesn't count towards the tick's limit, so it can't block the records
  // behind it.
  if (
    (item.isAuthenticatedAuthor && !workContextOf(organization, source)) ||
    (!isRepeated && lacksReviewers(objective, sourceType, filled))
  ) {
    return { ...source, status: 'held-for-human-review' } as const;
  }
  try {
    const { executionStatus } = await handle({
      ...source,
      requester,
      objective,
      sourceAuthorId: item.attributedEditorId,
      sourceAuthorIdentityVerified: item.isAuthenticatedAuthor,
      isRepeated,
    });
    return { ...source, status: executionStatus };
  } catch (error) {
    noteFailure(services, organizationId, error);
    return { ...source, status: 'blocked', error: failureText(error, 120) } as const;
  }
}

type TickAction = Awaited<ReturnType<typeof review>>;

const isHeld = ({ status }: TickAction): boolean =>
  status === 'held-high-impact-work' || status === 'held-for-human-review';

/** Whether the node has new work. Records that can't be reviewed use up no other organization's turn. */
const isNew = ({ status }: TickAction): boolean => status === 'queued-autonomous-internal-work';

/** A look at a monitored organization after which there was nothing to do. */
interface Rest {
  readonly org: OrganizationRecord;
  readonly ownerId: string;
  readonly basis: string;
  /** When the organization was first and last seen like this. */
  readonly since: number;
  readonly seenAt: number;
  /** The records that are held at every look. */
  readonly held: readonly TickAction[];
}

/**
 * Whether another look would find the same. The log of each monitored organization would otherwise be
 * opened every minute, and all of them don't fit into memory together.
 */
async function isStillSo(services: ManagerServices, rest: Rest, org: OrganizationRecord) {
  const { since, seenAt, ownerId, basis } = rest;
  const restedFor = services.now() - seenAt;
  // Until then some records may only have waited for their writers to finish.
  const isQuiet = seenAt - since >= QUIET_MS;
  if (rest.org !== org || !isQuiet || restedFor < 0 || restedFor > LONGEST_REST_MS) return false;
  const asker = await ownerOf(services, org.id, ownerId);
  const room = await services.rooms.roomState(org.id);
  return room !== null && (await basisOf(services, asker, room.identity)).key === basis;
}

export function createTick(services: ManagerServices, handle: WorkHandler) {
  const rests = new Map<string, Rest>();
  /** The organization that got new work last. The next tick begins behind it. */
  let lastServed: string | null = null;

  async function reviewSome(observed: Observed, limits: Limits): Promise<TickAction[]> {
    const actions: TickAction[] = [];
    let handled = 0;
    let begun = 0;
    for (const item of observed.items) {
      if (handled === limits.maxPerOrg || begun === limits.maxNew) break;
      const action = await review(services, handle, observed, item);
      actions.push(action);
      if (isNew(action)) begun += 1;
      // A held record comes back at every tick. If it counted, two would block all older ones.
      if (!isHeld(action)) handled += 1;
      // There may be thousands of them, and requests are served in between.
      else await setImmediate();
    }
    return actions;
  }

  async function lookAt(org: OrganizationRecord, limits: Limits): Promise<readonly TickAction[]> {
    const last = rests.get(org.id);
    if (last && (await isStillSo(services, last, org).catch(() => false))) return last.held;
    rests.delete(org.id);
    const seenAt = services.now();
    // One organization that cannot be read must not keep the others waiting.
    const observed = await observe(services, org.id).catch((error: unknown) => {
      // A new organization has no room before its first change.
      if (!hasErrorCode(error, 'ENOENT')) noteFailure(services, org.id, error);
      return null;
    });
    if (!observed) return [];
    const actions = await reviewSome(observed, limits);
    if (actions.every(isHeld)) {
      const { basis, requester } = observed;
      const since = last?.org === org && last.basis === basis ? last.since : seenAt;
      const ownerId = requester.userId;
      rests.set(org.id, { org, ownerId, basis, since, seenAt, held: actions });
    }
    return actions;
  }

  return async ({ maxPerOrg = 2, maxNew = Infinity, among }: Partial<TickOrder> = {}) => {
    if (!is.integer({ min: 1, max: 5 })(maxPerOrg)) {
      throw managerRefusal(400, 'Invalid manager scan limit');
    }
    const isStopped = await hasStopMarker(services.root);
    const orgs = isStopped ? [] : (await readAccounts(services.root)).orgs;
    const actions: TickAction[] = [];
    const next = orgs.findIndex(({ id }) => id === lastServed) + 1;
    let left = maxNew;
    for (const org of [...orgs.slice(next), ...orgs.slice(0, next)]) {
      if (left === 0) break;
      if (among && !among.has(org.id)) continue;
      const taken = await lookAt(org, { maxPerOrg, maxNew: left });
      for (const action of taken) actions.push(action);
      const begun = taken.filter(isNew).length;
      if (begun > 0) lastServed = org.id;
      left -= begun;
    }
    return {
      schema: VESK_ORG_MANAGER_SCHEMA,
      checkedOrganizations: orgs.length,
      actions,
      ...(isStopped && { reason: 'OWNER_STOP' }),
      externalEffectsExecuted: false,
    };
  };
}
