// What a shared event proposes for the calendar, if it is fit to propose anything.

import { isFinished } from '../../../../public/common/finished.js';
import { cutText, textOf } from '../../../../public/common/text.js';
import type { VerifiedWorkContext } from '../../work-basis/organization-work-context.js';
import { snapshotFields } from '../../work-basis/snapshot.js';
import { refuse, VESK_CALENDAR_DRAFT_SCHEMA } from './tentative-event.js';

function localDate(value: unknown): string {
  if (typeof value !== 'string' || !/^\d{4}-\d\d-\d\d$/.test(value)) {
    throw refuse(422, 'source calendar date is missing or invalid');
  }
  const [year = 0, month = 0, day = 0] = value.split('-').map(Number);
  if (year < 2020 || year > 2100 || month < 1 || month > 12 || day < 1 || day > 31) {
    throw refuse(422, 'date outside supported calendar interval');
  }
  if (new Date(Date.UTC(year, month - 1, day)).getUTCDate() !== day) {
    throw refuse(422, 'impossible calendar date');
  }
  return value;
}

function localTime(value: unknown): string {
  if (typeof value !== 'string' || !/^(?:[01]\d|2[0-3]):[0-5]\d$/.test(value)) {
    throw refuse(422, 'source calendar time is missing or invalid');
  }
  return value;
}

/** Writes nothing, so the graph runner also tries it to choose a step's skill. */
export function proposeSourceBoundCalendarDraft(input: {
  readonly sourceContext: VerifiedWorkContext;
}) {
  const { sourceType, sourceId, sourceSha256, writerUserId } = input.sourceContext;
  const unverified = () => refuse(403, 'exact authenticated organization event snapshot required');
  if (sourceType !== 'event') throw unverified();
  const fields = snapshotFields(input.sourceContext, {
    digest: unverified,
    json: () => refuse(422, 'source event context malformed'),
    identity: () => refuse(403, 'event source identity did not match trusted envelope'),
  });
  const date = localDate(fields.date);
  const time = localTime(fields.time);
  const title = textOf(fields.title).trim();
  if (title.length < 5 || title.length > 150 || /[\r\n<>]/.test(title)) {
    throw refuse(422, 'source meeting title not eligible for an internal draft');
  }
  if (isFinished(fields.status)) {
    throw refuse(409, 'closed or canceled event cannot generate a new scheduling draft');
  }
  const agenda = textOf(fields.body || fields.agenda).trim();
  if (agenda.length > 650) throw refuse(422, 'agenda exceeds verified source boundary');

  return Object.freeze({
    schema: VESK_CALENDAR_DRAFT_SCHEMA,
    date,
    time,
    title: `Proposed: ${cutText(title, 125)}`,
    body: [
      'VESK INTERNAL CALENDAR PROPOSAL — NOT A CONFIRMED MEETING',
      `Original organization event: ${sourceId}`,
      `Source snapshot SHA-256: ${sourceSha256}`,
      'Date and time copied from the original shared event, local time; time zone not independently verified.',
      `Source agenda/purpose: ${agenda || 'Not provided. Organizer should add the agenda.'}`,
      'Check meeting location, expected duration, accessibility, agenda and participants.',
      'A same-time conflict check is included in the signed work receipt.',
      'No invitations, messages, external calendar updates or confirmed bookings were made.',
      'Human owner/organizer must accept or revise this tentative internal calendar entry.',
    ].join('\n'),
    owner: cutText(textOf(fields.owner), 100),
    sourceEventId: sourceId,
    sourceSha256,
    sourceWriterUserId: writerUserId,
    approval: 'tentative-human-review-required',
    externalActionsExecuted: false,
    professionalCompetenceCertified: false,
  });
}

export type CalendarDraftProposal = ReturnType<typeof proposeSourceBoundCalendarDraft>;
