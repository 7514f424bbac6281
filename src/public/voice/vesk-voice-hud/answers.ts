// How the dialog writes out what the manager and the providers reply.

import { fieldsOf, listOf } from '../../common/fields.js';
import { textOf } from '../../common/text.js';
import { html, type Markup } from '../../ui/markup.js';
import {
  type DeliveredWork,
  type EarlierOrder,
  toldEarlier,
} from '../../workforce/earlier-order.js';
import { type Reply, teamOf } from '../spoken-answers.js';
import type { ManagerIntent } from '../vesk-manager-intent.js';

/** The lines of an answer; those that are false are left out. */
export const lines = (...texts: readonly (string | false)[]): Markup =>
  html`<p class="output" tabindex="0">${texts.filter(Boolean).join('\n')}</p>`;

/** What the answer leaves to the member. */
export const advice = (text: string): Markup =>
  html`${text !== '' && html`<p class="muted">${text}</p>`}`;

const fold = (title: string, text: string, below = ''): Markup =>
  html`<details class="fold"><summary>${title}</summary>${lines(text)}${advice(below)}</details>`;

function providerSection(result: Reply): Markup {
  const field = (name: string): string => textOf(result[name]);
  // Some providers hand over a draft beside their answer, or in place of one.
  const drafts = listOf(result.proposals)
    .map(fieldsOf)
    .map(({ title, content }) => `${textOf(title)}\n${textOf(content)}`);
  return fold(
    `${field('label')} — ${field('purpose')} · model ${field('model')} · receipt ${field('receiptId').slice(0, 8)}`,
    [field('text'), ...drafts].join('\n\n').trim(),
    // That its end is missing often can't be seen from its words.
    result.textIsCutOff === true ? 'The AI service stopped before the end of this answer.' : '',
  );
}

/** "Ready for your review" sounds as if it waited somewhere. */
const NOT_STORED =
  'This is stored nowhere. To keep it, copy it before you ask again or close this.';

export function coordinationAnswer(result: Reply): Markup {
  const failures = listOf(result.failures).map(fieldsOf);
  const draft = textOf(result.documentDraft);
  const summary = lines(
    textOf(result.voiceText),
    failures.length > 0
      ? 'Some providers did not complete; see the errors below.'
      : 'All requested provider calls returned.',
    result.corraDraftRequested === true &&
      'Corra draft is only proposed, pending separate human review.',
  );
  return html`${summary}${advice(NOT_STORED)}${listOf(result.providers).map(fieldsOf).map(providerSection)}${failures.map(
    ({ label, error }) =>
      html`<p class="message error">${textOf(label)} did not complete: ${textOf(error)}</p>`,
  )}${draft !== '' && fold('Corra-preparation draft · NOT reviewed or saved', draft)}`;
}

/** The answer to an order that the manager has had before, in the same words. */
export function earlierAnswer(
  earlier: EarlierOrder,
  delivered: readonly DeliveredWork[],
  manager: Reply,
): { readonly answer: Markup; readonly status: string } {
  return {
    answer: html`${lines(
      toldEarlier(earlier, delivered) ?? textOf(manager.message),
      `Assigned team: ${teamOf(manager) || 'None'}`,
    )}${delivered.map(({ employee, findings, doneAt }) => fold(`${employee} · ${doneAt}`, findings))}`,
    status:
      delivered.length > 0
        ? 'These are the results of the earlier order'
        : 'VESK has begun nothing new',
  };
}

export function managerAnswer(
  intent: ManagerIntent,
  manager: Reply,
  organizationName: string,
): { readonly answer: Markup; readonly status: string } {
  const field = (name: string): string => textOf(manager[name]);
  if (intent === 'work') {
    return {
      answer: lines(
        field('message'),
        `Assigned team: ${teamOf(manager) || 'None'}`,
        `Execution status: ${field('executionStatus')}`,
        Number(manager.employeesCreated) > 0 &&
          `${field('employeesCreated')} employee profile(s) created; internal execution requires scoped node permission. Professional qualification remains outstanding.`,
      ),
      status: manager.mission
        ? 'VESK queued the authorized team; receipts will be verified'
        : 'VESK prepared work; remaining permissions or professional checks are reported above',
    };
  }
  if (intent === 'status') {
    return {
      answer: lines(
        field('message'),
        `VESK-managed assignments: ${field('managerAssignments')}`,
        `Employees awaiting internal permission: ${field('awaitingEnrollment')}`,
        field('endedWeeks'),
        `Work products pending independent review: ${field('reviewRequiredWorklogs')}`,
        `Continuous monitoring: ${manager.monitoringEnabled === true ? 'enabled' : 'disabled'}`,
      ),
      status: "VESK retrieved current signed-in organization's mission state",
    };
  }
  return {
    answer: lines(
      manager.enabled === true
        ? 'VESK continuous monitoring is enabled. VESK may provision revocable internal reasoning permissions for standard employees; no external tools or professional approvals are created.'
        : 'VESK continuous monitoring is disabled. No further new tasks will be assigned by the automatic scanner.',
    ),
    status: `VESK management preference synchronized with ${organizationName}`,
  };
}
