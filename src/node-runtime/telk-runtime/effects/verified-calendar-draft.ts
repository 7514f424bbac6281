// A scheduling employee turns a shared event into a tentative one in the workspace, which waits for
// the owner's confirmation. Nobody is invited and no outside calendar is touched.

import { type Fields, fieldsOf } from '../../../public/common/fields.js';
import { isUuidInAnyCase } from '../../../public/common/identifiers.js';
import { is } from '../../../public/common/shapes.js';
import { textOf } from '../../../public/common/text.js';
import { itemsByType, type MaterializedRecord } from '../../../public/log/core.js';
import { hasStopMarker } from '../../common/stop-marker.js';
import {
  type LoadedOrganization,
  type LoadOrganization,
  liveRecord,
} from '../../workspace/organization-loader.js';
import type { RoomWriter } from '../../workspace/room-writer.js';
import type { VerifiedWorkContext } from '../work-basis/organization-work-context.js';
import {
  hasRole,
  mayOrderPinned,
  mayReview,
  type PinnedOrder,
  requirePinnedWork,
} from './shared/present-rights.js';
import { claimedReceipt, proveWorklog, sole } from './shared/signed-work.js';
import { requireGrants, skillResult, type TaskRequest, withSkillJob } from './shared/skill.js';
import {
  type CalendarDraftProposal,
  proposeSourceBoundCalendarDraft,
} from './verified-calendar-draft/proposal.js';
import {
  calendarDraftPayloadSha256,
  countConflicts,
  DRAFT_MODEL,
  draftingWorklogs,
  isSourceCurrent,
  PENDING,
  refuse,
  signedDraftResult,
  VESK_CALENDAR_DRAFT_SCHEMA,
} from './verified-calendar-draft/tentative-event.js';

export { calendarDraftPayloadSha256, proposeSourceBoundCalendarDraft, VESK_CALENDAR_DRAFT_SCHEMA };

const PINNED_EVENT = {
  roles: ['executive-assistant', 'project-manager', 'operations-manager'],
  refuse,
  notAllowed: 'current event specialist, owner consent and pinned assignment missing',
  sourceChanged: 'source event changed or lost authenticated scope; replan',
};

const PendingDraft = is.object({
  veskCalendarDraftSchema: is.oneOf(VESK_CALENDAR_DRAFT_SCHEMA),
  veskSourceEventId: isUuidInAnyCase,
  veskSourceSha256: is.digest,
  veskDraftPayloadSha256: is.digest,
  status: is.oneOf(PENDING),
  requiresHumanAcceptance: is.oneOf(true),
  emailInvitationsSent: is.oneOf(false),
  externalCalendarChanges: is.oneOf(false),
});

export interface CalendarServices {
  readonly root: string;
  readonly loadOrganization: LoadOrganization;
  readonly writeToRoom: RoomWriter;
}

export const isScheduler = (employee: MaterializedRecord | null): boolean =>
  hasRole(employee, PINNED_EVENT.roles);

const isPendingDraftOf = (event: Fields, source: VerifiedWorkContext): boolean =>
  event.veskSourceEventId === source.sourceId &&
  event.veskSourceSha256 === source.sourceSha256 &&
  event.status === PENDING;

/** Whether this state of an event has a draft that waits for the owner already. */
export const hasPendingCalendarDraft = (
  { ops }: LoadedOrganization,
  sourceContext: VerifiedWorkContext,
): boolean =>
  itemsByType(ops, 'event').some(({ values }) => isPendingDraftOf(values, sourceContext));

function tentativeEvent(
  organization: LoadedOrganization,
  graphTaskId: string,
  { title, date, time, owner, body, ...source }: CalendarDraftProposal,
) {
  const veskSourceEventId = source.sourceEventId;
  const conflicts = countConflicts(organization, graphTaskId, { date, time, veskSourceEventId });
  const event = {
    title,
    date,
    time,
    owner,
    body,
    status: PENDING,
    reviewState: 'pending',
    scopeOrganizationId: organization.orgId,
    classification: 'general',
    veskCalendarDraftSchema: VESK_CALENDAR_DRAFT_SCHEMA,
    veskCalendarDraftTaskId: graphTaskId,
    veskSourceEventId,
    veskSourceSha256: source.sourceSha256,
    veskSourceWriterUserId: source.sourceWriterUserId,
    veskCalendarConflictCount: conflicts,
    managedBy: 'VESK',
    requiresHumanAcceptance: true,
    emailInvitationsSent: false,
    externalCalendarChanges: false,
    professionalCompetenceCertified: false,
  };
  return { ...event, veskDraftPayloadSha256: calendarDraftPayloadSha256(event) };
}

/** An event that was written is never removed: whatever fails later, a person can see it. */
async function writeDraft(order: PinnedOrder & CalendarServices, proposal: CalendarDraftProposal) {
  const { root, organizationId, graphTaskId, sourceContext } = order;
  const write = {
    organizationId,
    actor: `vesk-calendar-draft:${graphTaskId}`,
    conflict: 'VESK_CALENDAR_DRAFT: organization changed during draft',
  };
  const event = await order.writeToRoom(write, async (organization) => {
    if (await hasStopMarker(root)) throw refuse(409, 'OWNER_STOP prevents calendar write');
    requirePinnedWork(organization, order, PINNED_EVENT);
    const isDrafted = itemsByType(organization.ops, 'event').some(
      ({ id, values }) =>
        id === graphTaskId ||
        values.veskCalendarDraftTaskId === graphTaskId ||
        isPendingDraftOf(values, sourceContext),
    );
    if (isDrafted) {
      throw refuse(409, 'calendar source already has a tentative draft; review it before another');
    }
    const patch = tentativeEvent(organization, graphTaskId, proposal);
    return { changes: [{ entityType: 'event', entityId: graphTaskId, patch }], answer: patch };
  });
  const organization = await order.loadOrganization(organizationId);
  const stored = liveRecord(organization, 'event', graphTaskId)?.values ?? {};
  const digests = [stored.veskDraftPayloadSha256, calendarDraftPayloadSha256(stored)];
  if (digests.some((digest) => digest !== event.veskDraftPayloadSha256)) {
    throw refuse(502, 'persisted encrypted draft read-back mismatch');
  }
  return event;
}

export async function executeVerifiedCalendarDraft(order: PinnedOrder & CalendarServices) {
  const { organizationId, employeeId, graphTaskId, sourceContext } = order;
  const { sourceId: sourceEventId, sourceSha256 } = sourceContext;
  if (!mayOrderPinned(order, 'event')) {
    throw refuse(403, 'owner-authorized synced calendar tool required');
  }
  const grant = await requireGrants(order, employeeId, 'calendar.draft', 'ai.reason');
  requirePinnedWork(await order.loadOrganization(organizationId), order, PINNED_EVENT);
  const proposal = proposeSourceBoundCalendarDraft({ sourceContext });

  // Begun before the organization's lock is taken, and signed after it was given back.
  return withSkillJob(order, { grant, mode: 'calendar-draft' }, async (job) => {
    const event = await writeDraft(order, proposal);
    const { date, time, veskCalendarConflictCount: conflictCount } = event;
    return {
      ...skillResult(order, {
        employeeName: 'Scheduling Specialist',
        response: [
          'VESK CALENDAR DRAFT CREATED — REAL SYNCED ORGANIZATION EVENT',
          `Tentative event ID: ${graphTaskId}`,
          `Original event ID: ${sourceEventId}`,
          `Date/time: ${date} ${time} (source local time; zone unverified)`,
          `Original event SHA-256: ${sourceSha256}`,
          `Other same-time calendar entries: ${conflictCount}`,
          'Status: DRAFT. No invitations sent and no confirmed meeting created.',
          'Human organizer approval or revision is required before scheduling is final.',
          'Internal audit is signed; professional competence is not certified.',
        ].join('\n'),
        model: DRAFT_MODEL,
        source: sourceContext,
        nodeSignedReceipt: await job.sign(signedDraftResult(order, event)),
      }),
      verifiedCalendarDraftReceipt: {
        schema: VESK_CALENDAR_DRAFT_SCHEMA,
        eventId: graphTaskId,
        graphTaskId,
        sourceEventId,
        sourceSha256,
        draftPayloadSha256: event.veskDraftPayloadSha256,
        conflictCount,
        ownerApprovalRequired: true,
        syncedInternalEffectExecuted: true,
        externalInvitationsSent: false,
      },
    } as const;
  });
}

async function proveDrafting(
  request: TaskRequest,
  organization: LoadedOrganization,
  event: Fields,
) {
  const { graphTaskId } = request;
  const worklog = sole(
    draftingWorklogs(organization, graphTaskId).filter((each) => {
      const { eventId, sourceSha256 } = fieldsOf(each.verifiedCalendarDraftReceipt);
      return eventId === graphTaskId && sourceSha256 === event.veskSourceSha256;
    }),
  );
  if (
    !worklog ||
    claimedReceipt(worklog).mode !== 'calendar-draft' ||
    fieldsOf(worklog.verifiedCalendarDraftReceipt).draftPayloadSha256 !==
      event.veskDraftPayloadSha256
  ) {
    throw refuse(422, 'signed calendar worker evidence missing');
  }
  await proveWorklog(request, worklog, {
    result: {
      value: signedDraftResult(request, event),
      differs: () => refuse(422, 'calendar event bytes do not match the signed specialist result'),
    },
    otherJob: () => refuse(422, 'calendar worklog signature invalid'),
  });
}

/** Proves that a step's event is pending and as it was signed. */
export async function proveCalendarDraft(
  request: TaskRequest & { readonly requireWorklog?: boolean },
  organization: LoadedOrganization,
) {
  const { organizationId, graphTaskId, requireWorklog = true } = request;
  const event: Fields = liveRecord(organization, 'event', graphTaskId)?.values ?? {};
  const { title, date, time, scopeOrganizationId, veskCalendarDraftTaskId } = event;
  if (
    !PendingDraft(event) ||
    scopeOrganizationId !== organizationId ||
    veskCalendarDraftTaskId !== graphTaskId ||
    event.veskDraftPayloadSha256 !== calendarDraftPayloadSha256(event)
  ) {
    throw refuse(422, 'valid pending synchronized calendar draft not found');
  }
  if (requireWorklog) await proveDrafting(request, organization, event);
  const sourceStillCurrent = isSourceCurrent(organization, event);
  return {
    schema: VESK_CALENDAR_DRAFT_SCHEMA,
    organizationId,
    graphTaskId,
    eventId: graphTaskId,
    title: textOf(title),
    date: textOf(date),
    time: textOf(time),
    status: PENDING,
    sourceEventId: event.veskSourceEventId,
    sourceSha256: event.veskSourceSha256,
    draftPayloadSha256: event.veskDraftPayloadSha256,
    sourceStillCurrent,
    sourceNeedsRevalidation: !sourceStillCurrent,
    // Not the signed count: the owner acknowledges what this shows, also an event added since.
    conflictCount: countConflicts(organization, graphTaskId, event),
    requiresHumanAcceptance: true,
    externalInvitationsSent: false,
    professionalCompetenceCertified: false,
  } as const;
}

export async function verifySyncedCalendarDraft(
  request: TaskRequest &
    Pick<CalendarServices, 'loadOrganization'> & { readonly requireWorklog?: boolean },
) {
  if (!mayReview(request)) {
    throw refuse(403, 'current organization administrator required to review draft');
  }
  return proveCalendarDraft(request, await request.loadOrganization(request.organizationId));
}
