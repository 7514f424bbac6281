// What the draft and its confirmation both know of a tentative event. Its id is that of the mission
// step which made it.

import type { Fields } from '../../../../public/common/fields.js';
import { textOf } from '../../../../public/common/text.js';
import { itemsByType } from '../../../../public/log/core.js';
import { refusalsOf } from '../../../common/refusal.js';
import { resultDigest } from '../../../workforce/node-authority.js';
import type { LoadedOrganization } from '../../../workspace/organization-loader.js';
import { currentSource } from '../shared/present-rights.js';
import { worklogsOfStep } from '../shared/signed-work.js';
import type { TaskRequest } from '../shared/skill.js';

export const VESK_CALENDAR_DRAFT_SCHEMA = 'krt.telk.vesk-calendar-draft.v1';
export const DRAFT_MODEL = 'source-bound-real-calendar-draft-v1';
export const PENDING = 'draft-human-review';

export const refuse = refusalsOf('VESK_CALENDAR_DRAFT');

const CALLED_OFF = new Set(['cancelled', 'canceled', 'archived']);

/** Any member can edit the event; a change to one of these fields makes its digest stale. */
export const calendarDraftPayloadSha256 = (event: Fields): string =>
  resultDigest({
    title: event.title,
    date: event.date,
    time: event.time,
    owner: event.owner,
    body: event.body,
    status: event.status,
    sourceEventId: event.veskSourceEventId,
    sourceSha256: event.veskSourceSha256,
    sourceWriterUserId: event.veskSourceWriterUserId,
    conflictCount: event.veskCalendarConflictCount,
    requiresHumanAcceptance: event.requiresHumanAcceptance,
    emailInvitationsSent: event.emailInvitationsSent,
    externalCalendarChanges: event.externalCalendarChanges,
  });

export const signedDraftResult = ({ organizationId, graphTaskId }: TaskRequest, event: Fields) => ({
  schema: VESK_CALENDAR_DRAFT_SCHEMA,
  organizationId,
  graphTaskId,
  eventId: graphTaskId,
  sourceSha256: event.veskSourceSha256,
  draftPayloadSha256: event.veskDraftPayloadSha256,
  conflicts: event.veskCalendarConflictCount,
  ownerApprovalRequired: true,
  effectsExecuted: true,
  externalActionsExecuted: false,
  professionalCompetenceCertified: false,
});

/**
 * How many other events are at the same time now. The event from which this one was made doesn't
 * count.
 */
export const countConflicts = (
  { ops }: LoadedOrganization,
  graphTaskId: string,
  { date, time, veskSourceEventId }: Fields,
): number =>
  itemsByType(ops, 'event').filter(
    ({ id, values }) =>
      id !== graphTaskId &&
      id !== veskSourceEventId &&
      values.date === date &&
      values.time === time &&
      !CALLED_OFF.has(textOf(values.status).toLowerCase()),
  ).length;

export function isSourceCurrent(organization: LoadedOrganization, event: Fields): boolean {
  const source = {
    sourceType: 'event',
    sourceId: event.veskSourceEventId,
    expectedWriterUserId: event.veskSourceWriterUserId,
  };
  return currentSource(organization, source, event.veskSourceSha256) !== null;
}

export const draftingWorklogs = (organization: LoadedOrganization, graphTaskId: string) =>
  worklogsOfStep(organization, graphTaskId).filter(({ model }) => model === DRAFT_MODEL);
