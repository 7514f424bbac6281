// A tentative event that an employee drafted, and the owner's confirmation of it as an internal meeting.

import { fieldsOf } from '../../common/fields.js';
import { isSha256Hex } from '../../common/identifiers.js';
import { textOf } from '../../common/text.js';
import type { MaterializedRecord } from '../../log/core.js';
import { CLOSE_ACTION } from '../../ui/dialogs.js';
import { html, type Markup } from '../../ui/markup.js';
import { statusOf } from '../../ui/node-calls.js';
import type { Answer } from '../workbench/dialog-frame.js';
import {
  actions,
  badge,
  caution,
  checkField,
  closeButton,
  fold,
  footnote,
  form,
  identifier,
  submitButton,
  warning,
} from '../workbench/markup.js';
import type { Worklog } from '../workbench/roster.js';
import type { WorkforcePage } from './page.js';
import { confirms, graphTaskOf, holds, isSigned, requireWork } from './signed-work.js';

const CONFIRMED = { status: 'confirmed-internal', externalInvitationsSent: false };

const draftReceiptOf = ({ values }: MaterializedRecord): Answer =>
  fieldsOf(values.verifiedCalendarDraftReceipt);

const isCalendarDraft = (log: Worklog): boolean =>
  holds(log, 'event') &&
  isSigned(log) &&
  /^[0-9a-f-]{36}$/i.test(textOf(draftReceiptOf(log).eventId));

const meeting = (lead: string, { title, date, time }: Answer, remark = ''): Markup =>
  html`<div>
    <p class="muted">${lead}</p>
    <h3>${textOf(title)}</h3>
    <p><time>${textOf(date)} ${textOf(time)}</time><span class="muted">${remark}</span></p>
  </div>`;

const sourceLine = ({ sourceStillCurrent }: Answer, current: string, changed: string): Markup =>
  sourceStillCurrent ? html`<p class="message success">${current}</p>` : warning(changed);

const confirmedEarlier = (confirmation: Answer): Markup => html`
  ${meeting('Owner-confirmed INTERNAL organization meeting', confirmation)}
  ${fold('Approval', [
    html`<p class="muted">Approved by: <span class="identifier">${textOf(confirmation.approvedBy)}</span> · Approval receipt: <span class="identifier">${textOf(confirmation.approvalId)}</span></p>`,
    identifier('Signed confirmation payload: ', confirmation.confirmationPayloadSha256),
  ])}
  ${sourceLine(confirmation, 'Original source remains current.', 'The original source changed after confirmation. Revalidation is required.')}
  ${footnote('No external invitations or third-party bookings were made. Professional qualification is not implied.')}
  ${CLOSE_ACTION}
`;

const confirmedNow = (confirmation: Answer): Markup => html`
  ${meeting('Internal meeting confirmed.', confirmation)}
  ${fold('Approval', identifier('Confirmation SHA-256: ', confirmation.confirmationPayloadSha256))}
  ${footnote('No external invitations were sent. This confirmation does not book attendees, rooms, or third-party calendars.')}
  ${CLOSE_ACTION}
`;

const draftMarkup = (draft: Answer, conflicts: number, mayConfirm: boolean): Markup =>
  form(
    meeting(
      'Actual synced calendar entry:',
      draft,
      ' (source local time; time zone not independently verified)',
    ),
    html`<p class="muted">Status: ${badge(textOf(draft.status))} · ${conflicts} other same-time events</p>`,
    fold('Source', [
      identifier('Original event ID: ', draft.sourceEventId),
      identifier('Source SHA-256: ', draft.sourceSha256),
    ]),
    sourceLine(
      draft,
      'Original event source is still current.',
      'Original event changed. Review again before accepting this draft. It can’t be confirmed any more: to hold the meeting all the same, plan it in the calendar yourself.',
    ),
    html`<fieldset class="stack tight">
      ${mayConfirm && html`<legend>Owner approval</legend>`}
      ${mayConfirm && conflicts > 0 && checkField(`I reviewed the ${conflicts} other same-time events and accept the conflict risk.`, 'acknowledged')}
      ${caution('No invitations were sent and no external calendar was changed. Explicit owner approval is required to confirm this as an INTERNAL event, not as a booked external meeting.')}
    </fieldset>`,
    actions(closeButton('Close'), mayConfirm && submitButton('Confirm internal meeting')),
  );

export function viewVerifiedCalendarDraft(page: WorkforcePage, worklogId: string): Promise<void> {
  page.requireManager('Organization administrator required to inspect VESK scheduling');
  const log = requireWork(
    page,
    worklogId,
    isCalendarDraft,
    'A signed, real VESK calendar draft is required',
  );
  const graphTaskId = graphTaskOf(log);
  const confirmRoute = `telk/calendar/confirm/${graphTaskId}`;
  const dialog = page.shell('VESK · real synchronized calendar draft');

  function showDraft(draft: Answer): void {
    const { eventId, sourceSha256 } = draftReceiptOf(log);
    if (
      !confirms(dialog, draft, { eventId, sourceSha256, professionalCompetenceCertified: false })
    ) {
      throw new Error('VESK calendar work no longer matches the authenticated organization');
    }
    const conflicts = Number(draft.conflictCount) || 0;
    const mayConfirm = page.getRole() === 'owner' && Boolean(draft.sourceStillCurrent);
    dialog.show(draftMarkup(draft, conflicts, mayConfirm));
    if (!mayConfirm) return;
    // The id stays the same when the owner presses again after an answer was lost, so that the node
    // counts one approval.
    const approvalId = page.id();
    dialog.onSubmit(
      async (data) => {
        if (conflicts > 0 && !data.has('acknowledged')) {
          return dialog.refuse('Review and acknowledge the calendar conflict before confirming.');
        }
        dialog.requireAtHome();
        const approval = {
          action: 'confirm-internal',
          expectedDraftSha256: draft.draftPayloadSha256,
          approvalId,
          acknowledgeConflicts: data.has('acknowledged'),
          reviewedConflictCount: conflicts,
        };
        const answer = await dialog.call(confirmRoute, approval).catch(async (error: unknown) => {
          // The draft has changed since the owner looked at it, so it is loaded again.
          if (statusOf(error) === 409) await load();
          throw error;
        });
        if (!confirms(dialog, answer, CONFIRMED))
          throw new Error('Internal calendar confirmation did not verify');
        dialog.show(confirmedNow(answer));
        page.onUpdated();
      },
      { prefix: 'Owner confirmation not accepted: ', cut: 170 },
    );
  }

  /**
   * Shows the confirmation instead, since the node no longer gives out a draft that has been
   * confirmed.
   */
  async function showConfirmation(draftFailure: unknown): Promise<void> {
    const confirmation = await dialog.call(confirmRoute);
    const isSound =
      confirms(dialog, confirmation, { graphTaskId, ...CONFIRMED }) &&
      isSha256Hex(confirmation.confirmationPayloadSha256);
    if (!isSound) throw draftFailure;
    dialog.show(confirmedEarlier(confirmation));
  }

  const load = (): Promise<void> =>
    dialog.load(
      'Verifying the real encrypted event, organization membership and signed specialist work…',
      { prefix: 'VESK calendar draft verification refused: ', cut: 220 },
      () => dialog.call(`telk/calendar/drafts/${graphTaskId}`).then(showDraft, showConfirmation),
    );
  return load();
}
