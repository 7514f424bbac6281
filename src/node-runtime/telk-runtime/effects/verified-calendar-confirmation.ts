// The owner turns a tentative event into a confirmed internal one. The node signs that as a job of
// the employee who drafted it, so it needs that employee's grants as they are now.

import { randomUUID } from 'node:crypto';
import { type Fields, fieldsOf } from '../../../public/common/fields.js';
import { isSha256HexInAnyCase, isUuidInAnyCase } from '../../../public/common/identifiers.js';
import { is } from '../../../public/common/shapes.js';
import { historyOf } from '../../../public/log/core.js';
import { refusalsOf } from '../../common/refusal.js';
import { hasStopMarker } from '../../common/stop-marker.js';
import { resultDigest, withSignedJob } from '../../workforce/node-authority.js';
import { type LoadedOrganization, liveRecord } from '../../workspace/organization-loader.js';
import type { RoomDecision } from '../../workspace/room-writer.js';
import { mayOrder, mayReview } from './shared/present-rights.js';
import { claimedReceipt, proveWorklog, sole, worklogsOf } from './shared/signed-work.js';
import { requireGrants, type TaskRequest } from './shared/skill.js';
import {
  calendarDraftPayloadSha256,
  draftingWorklogs,
  isSourceCurrent,
  PENDING,
  signedDraftResult,
  VESK_CALENDAR_DRAFT_SCHEMA,
} from './verified-calendar-draft/tentative-event.js';
import { type CalendarServices, proveCalendarDraft } from './verified-calendar-draft.js';

export const VESK_CALENDAR_CONFIRM_SCHEMA = 'krt.telk.owner-confirmed-internal-calendar.v1';

const MODEL = 'source-bound-owner-approved-calendar-confirm-v1';
const CONFIRMED = 'confirmed-internal';

const refuse = refusalsOf('VESK_CALENDAR_CONFIRM');

const ConfirmedEvent = is.object({
  status: is.oneOf(CONFIRMED),
  reviewState: is.oneOf('owner-accepted'),
  veskCalendarConfirmationSchema: is.oneOf(VESK_CALENDAR_CONFIRM_SCHEMA),
  veskCalendarApprovalId: isUuidInAnyCase,
  veskCalendarApprovedBy: isUuidInAnyCase,
  requiresHumanAcceptance: is.oneOf(false),
  emailInvitationsSent: is.oneOf(false),
  externalCalendarChanges: is.oneOf(false),
});

export const calendarConfirmationPayloadSha256 = (event: Fields): string =>
  resultDigest({
    title: event.title,
    date: event.date,
    time: event.time,
    owner: event.owner,
    body: event.body,
    status: event.status,
    reviewState: event.reviewState,
    sourceEventId: event.veskSourceEventId,
    sourceSha256: event.veskSourceSha256,
    sourceWriterUserId: event.veskSourceWriterUserId,
    draftPayloadSha256: event.veskDraftPayloadSha256,
    approvalId: event.veskCalendarApprovalId,
    approvedBy: event.veskCalendarApprovedBy,
    approvedAt: event.veskCalendarApprovedAt,
    conflictCount: event.veskCalendarConflictCount,
    requiresHumanAcceptance: event.requiresHumanAcceptance,
    emailInvitationsSent: event.emailInvitationsSent,
    externalCalendarChanges: event.externalCalendarChanges,
  });

/** What the signed result and the worklog both say of a confirmed event. */
const approvalOf = (event: Fields) => ({
  approvalId: event.veskCalendarApprovalId,
  approvedBy: event.veskCalendarApprovedBy,
  draftPayloadSha256: event.veskDraftPayloadSha256,
  confirmationPayloadSha256: event.veskCalendarConfirmationPayloadSha256,
  conflictCount: event.veskCalendarConflictCount,
  internalConfirmed: true,
});

const signedResult = ({ organizationId, graphTaskId }: TaskRequest, event: Fields) => ({
  schema: VESK_CALENDAR_CONFIRM_SCHEMA,
  organizationId,
  graphTaskId,
  eventId: graphTaskId,
  ...approvalOf(event),
  effectsExecuted: true,
  externalActionsExecuted: false,
});

const eventOf = (organization: LoadedOrganization, graphTaskId: string): Fields =>
  liveRecord(organization, 'event', graphTaskId)?.values ?? {};

/** The event as it was drafted, and by whom. The merged record no longer shows that. */
async function proveOriginalDraft(request: TaskRequest, organization: LoadedOrganization) {
  const { graphTaskId } = request;
  const drafted = sole(
    historyOf(organization.ops)('event', graphTaskId).filter(
      ({ patch }) =>
        patch?.veskCalendarDraftSchema === VESK_CALENDAR_DRAFT_SCHEMA && patch.status === PENDING,
    ),
  )?.patch;
  if (!drafted || drafted.veskDraftPayloadSha256 !== calendarDraftPayloadSha256(drafted)) {
    throw refuse(422, 'original draft source payload not authentic');
  }
  const worklog = sole(draftingWorklogs(organization, graphTaskId));
  const { draftPayloadSha256 } = fieldsOf(worklog?.verifiedCalendarDraftReceipt);
  if (!worklog || draftPayloadSha256 !== drafted.veskDraftPayloadSha256) {
    throw refuse(422, 'original signed specialist draft missing');
  }
  const differs = () => refuse(422, 'original draft signing payload mismatch');
  if (claimedReceipt(worklog).mode !== 'calendar-draft') throw differs();
  const { employeeId } = await proveWorklog(request, worklog, {
    result: { value: signedDraftResult(request, drafted), differs },
    otherJob: () => refuse(422, 'original specialist signing record invalid'),
  });
  return { drafted, employeeId };
}

async function proveConfirmation(request: TaskRequest, organization: LoadedOrganization) {
  const { organizationId, graphTaskId } = request;
  const { drafted, employeeId } = await proveOriginalDraft(request, organization);
  const event = eventOf(organization, graphTaskId);
  const { approvalId, approvedBy, draftPayloadSha256, confirmationPayloadSha256, conflictCount } =
    approvalOf(event);
  const { title, date, time, veskCalendarApprovedAt: approvedAt, veskSourceSha256 } = event;
  if (
    !ConfirmedEvent(event) ||
    draftPayloadSha256 !== drafted.veskDraftPayloadSha256 ||
    veskSourceSha256 !== drafted.veskSourceSha256 ||
    confirmationPayloadSha256 !== calendarConfirmationPayloadSha256(event)
  ) {
    throw refuse(422, 'verified internal confirmation not found or changed');
  }

  const worklog = sole(
    worklogsOf(organization).filter(
      ({ model, verifiedCalendarConfirmationReceipt: named }) =>
        model === MODEL && fieldsOf(named).graphTaskId === graphTaskId,
    ),
  );
  if (!worklog) throw refuse(422, 'signed owner confirmation audit missing');
  const named = fieldsOf(worklog.verifiedCalendarConfirmationReceipt);
  const claimed = claimedReceipt(worklog);
  if (
    named.approvalId !== approvalId ||
    named.confirmationPayloadSha256 !== confirmationPayloadSha256 ||
    named.draftPayloadSha256 !== draftPayloadSha256 ||
    claimed.mode !== 'calendar-confirm' ||
    claimed.employeeId !== employeeId
  ) {
    throw refuse(422, 'owner approval mismatch to specialist and event');
  }
  await proveWorklog(request, worklog, {
    result: {
      value: signedResult(request, event),
      differs: () => refuse(422, 'signed owner confirmation does not bind event bytes'),
    },
    otherJob: () => refuse(422, 'confirmation signature invalid'),
  });
  return {
    schema: VESK_CALENDAR_CONFIRM_SCHEMA,
    organizationId,
    graphTaskId,
    eventId: graphTaskId,
    status: CONFIRMED,
    date,
    time,
    title,
    approvalId,
    approvedBy,
    approvedAt,
    draftPayloadSha256,
    confirmationPayloadSha256,
    sourceStillCurrent: isSourceCurrent(organization, event),
    conflictCount,
    internalConfirmed: true,
    externalInvitationsSent: false,
    externalCalendarChanges: false,
    professionalCompetenceCertified: false,
  } as const;
}

type CalendarConfirmationSummary = Awaited<ReturnType<typeof proveConfirmation>>;

export async function verifySyncedCalendarConfirmation(
  request: TaskRequest & Pick<CalendarServices, 'loadOrganization'>,
): Promise<CalendarConfirmationSummary> {
  if (!mayReview(request)) throw refuse(403, 'current administrator required');
  return proveConfirmation(request, await request.loadOrganization(request.organizationId));
}

interface Approval extends TaskRequest, CalendarServices {
  /** The digest of the draft as the owner has seen it. */
  readonly expectedDraftSha256: unknown;
  /** Chosen by the client once for each approval, and repeated on a retry. */
  readonly approvalId: unknown;
  readonly acknowledgeConflicts?: boolean;
  /** How many conflicts the owner has seen. Without it, any number counts as acknowledged. */
  readonly reviewedConflictCount?: unknown;
}

function acknowledgedConflicts({ acknowledgeConflicts, reviewedConflictCount }: Approval): number {
  if (!acknowledgeConflicts) return 0;
  return reviewedConflictCount === undefined ? Infinity : Number(reviewedConflictCount) || 0;
}

/** Signs inside the organization's lock, so that what is signed is what is written. */
async function signConfirmation(
  approval: Approval,
  organization: LoadedOrganization,
): Promise<RoomDecision<null>> {
  const { authority, organizationId, graphTaskId, requester } = approval;
  const { approvalId, expectedDraftSha256 } = approval;
  const draft = await proveCalendarDraft(approval, organization);
  if (draft.draftPayloadSha256 !== expectedDraftSha256 || !draft.sourceStillCurrent) {
    throw refuse(409, 'stale or changed draft; owner must re-review');
  }
  const { employeeId } = await proveOriginalDraft(approval, organization);
  const grant = await requireGrants(approval, employeeId, 'calendar.confirm', 'calendar.draft');
  if (draft.conflictCount > acknowledgedConflicts(approval)) {
    throw refuse(409, 'owner must explicitly acknowledge conflicting internal calendar entries');
  }

  const approvedAt = new Date().toISOString();
  const confirming = {
    status: CONFIRMED,
    reviewState: 'owner-accepted',
    veskCalendarConfirmationSchema: VESK_CALENDAR_CONFIRM_SCHEMA,
    veskCalendarApprovalId: approvalId,
    veskCalendarApprovedBy: requester.userId,
    veskCalendarApprovedAt: approvedAt,
    veskCalendarConflictCount: draft.conflictCount,
    veskCalendarConfirmationDraftSha256: draft.draftPayloadSha256,
    requiresHumanAcceptance: false,
    emailInvitationsSent: false,
    externalCalendarChanges: false,
  };
  const pending = eventOf(organization, graphTaskId);
  const digest = calendarConfirmationPayloadSha256({ ...pending, ...confirming });
  const patch = { ...confirming, veskCalendarConfirmationPayloadSha256: digest };
  const event = { ...pending, ...patch };

  const task = resultDigest({ graphTaskId, approvalId, expectedDraftSha256 });
  const job = { organizationId, employeeId, requester, grant, task, leaveOpen: true };
  const { receipt, signature } = await withSignedJob(
    authority,
    { ...job, mode: 'calendar-confirm' },
    ({ sign }) => sign(signedResult(approval, event)),
  );
  const worklog = {
    organizationId,
    employeeId,
    autonomousPhase: `calendar-confirm-${graphTaskId}`,
    response: 'Owner explicitly confirmed internal calendar event. No external invitations sent.',
    model: MODEL,
    verifiedCalendarConfirmationReceipt: {
      schema: VESK_CALENDAR_CONFIRM_SCHEMA,
      graphTaskId,
      ...approvalOf(event),
      externalInvitationsSent: false,
    },
    nodeTaskId: receipt.taskId,
    nodeReceipt: receipt,
    nodeReceiptSignature: signature,
    executionNodeSigned: true,
    reviewState: 'owner-accepted',
    externalActionsExecuted: false,
  };
  return {
    changes: [
      { entityType: 'event', entityId: graphTaskId, patch },
      { entityType: 'ai-worklog', entityId: randomUUID(), patch: worklog },
    ],
    answer: null,
    writer: {
      userId: requester.userId,
      role: requester.organizationRole,
      receivedAt: approvedAt,
    },
  };
}

export async function confirmVerifiedCalendarDraft(
  approval: Approval,
): Promise<CalendarConfirmationSummary & { readonly idempotentReplay: boolean }> {
  const { root, organizationId, graphTaskId, requester, approvalId } = approval;
  if (
    !mayOrder(approval) ||
    !isUuidInAnyCase(approvalId) ||
    !isSha256HexInAnyCase(approval.expectedDraftSha256)
  ) {
    throw refuse(403, 'explicit authenticated owner approval required');
  }
  const write = {
    organizationId,
    actor: requester.userId,
    conflict: 'VESK_CALENDAR_CONFIRM: concurrent organization edit; confirmation not committed',
  };
  const earlier = await approval.writeToRoom<CalendarConfirmationSummary | null>(
    write,
    async (organization) => {
      if (await hasStopMarker(root)) throw refuse(409, 'owner STOP prevents final confirmation');
      return eventOf(organization, graphTaskId).status === CONFIRMED
        ? { changes: [], answer: await proveConfirmation(approval, organization) }
        : signConfirmation(approval, organization);
    },
  );
  if (earlier && earlier.approvalId !== approvalId) {
    throw refuse(409, 'draft already confirmed with another approval');
  }
  const summary = earlier ?? (await verifySyncedCalendarConfirmation(approval));
  return { ...summary, idempotentReplay: earlier !== null };
}
