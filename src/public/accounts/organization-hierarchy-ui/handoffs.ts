// What the managers of linked organizations hand to each other, and the form for a new handoff.

import { textOf } from '../../common/text.js';
import { itemsByType } from '../../log/core.js';
import { html, type Markup } from '../../ui/markup.js';
import type { LocalWorkspace } from '../../ui/page.js';
import { append } from '../../ui/render.js';
import { actionButton, askedBy, choiceOrId, nameOf, submitButton } from './controls.js';
import type { Handoff, HierarchySnapshot } from './snapshot.js';

const ROLE_TRANSFER = 'role-transfer';

const KINDS: readonly (readonly [kind: string, label: string])[] = [
  ['management-report', 'Source-referenced management report'],
  ['delegation-request', 'Proposed work delegation'],
  ['shared-service', 'Proposed shared service'],
  [ROLE_TRANSFER, 'Independent employee role mobility'],
];

function decisions(
  { id, kind, state, title: thing, toOrganizationId }: Handoff,
  openId: string,
): Markup {
  const isReceived = toOrganizationId === openId;
  return html`<div class="cluster">
    ${
      isReceived &&
      state === 'pending' &&
      html`${actionButton('accept-handoff', 'Accept handoff (no automatic execution)', { id, tone: 'primary', thing })}
        ${actionButton('reject-handoff', 'Reject handoff', { id, thing })}`
    }
    ${
      isReceived &&
      state === 'accepted' &&
      kind === ROLE_TRANSFER &&
      actionButton('import-role', 'Instantiate approved role in this organization', {
        id,
        tone: 'primary',
        thing,
      })
    }
    ${
      (state === 'pending' || state === 'accepted') &&
      actionButton('revoke-handoff', 'Revoke handoff', { id, tone: 'danger', thing })
    }
  </div>`;
}

const handoffEntry = (handoff: Handoff, openId: string, isOwner: boolean): Markup => {
  const { kind, title, state, summary, exchange } = handoff;
  return html`<li class="stack">
    <p>${kind} · <b>${title}</b> · ${state} · ${summary}</p>
    <p>From ${nameOf(exchange.from)} to ${nameOf(exchange.to)} ${askedBy(exchange)}</p>
    ${isOwner && decisions(handoff, openId)}
  </li>`;
};

const form = ({ parent, children }: HierarchySnapshot): Markup => html`<form
  class="stack"
  data-handoff
>
  <div class="stack choice-or-id">
    ${choiceOrId({
      name: 'toOrganizationId',
      choice: 'Select a linked organization',
      options: [...(parent ? [parent] : []), ...children],
      label: 'Destination organization ID',
      placeholder: 'Linked parent, child or sibling organization ID',
    })}
  </div>
  <label class="field">
    <span>Kind of handoff</span>
    <select name="kind">
      ${KINDS.map(([kind, label]) => html`<option value="${kind}">${label}</option>`)}
    </select>
  </label>
  <fieldset class="stack choice-or-id" data-role-controls hidden disabled>
    ${choiceOrId({
      name: 'sourceEmployeeId',
      choice: 'Select a standard employee role',
      options: [],
      label: 'Source employee ID (required for role mobility)',
      placeholder: 'Existing worker in this organization',
    })}
  </fieldset>
  <label class="field">
    <span>Handoff title</span>
    <input
      name="title"
      minlength="5"
      maxlength="120"
      placeholder="Engineering report or task request"
      autocomplete="off"
      required
    />
  </label>
  <label class="field">
    <span>Scope and verified results</span>
    <textarea
      name="summary"
      rows="4"
      minlength="15"
      maxlength="1200"
      placeholder="Do not include private credentials, protected files or raw documents"
      required
    ></textarea>
  </label>
  <label class="field">
    <span>Optional source receipt SHA-256</span>
    <input
      name="sourceReceiptSha256"
      placeholder="64 hexadecimal characters"
      autocomplete="off"
      spellcheck="false"
    />
  </label>
  <div class="cluster">
    ${submitButton('send-handoff', 'Send to recipient VESK for owner acceptance')}
  </div>
</form>`;

/** The latest first, and before all others those that wait for an answer. */
const inOrder = (handoffs: readonly Handoff[]): readonly Handoff[] => {
  const waits = ({ state }: Handoff): number => Number(state === 'pending');
  return handoffs.toReversed().sort((one, other) => waits(other) - waits(one));
};

export function handoffsSection(
  snapshot: HierarchySnapshot,
  openId: string,
  isOwner: boolean,
): Markup {
  const { parent, children, handoffs } = snapshot;
  return html`<section class="stack section">
    <h3>VESK manager-to-manager handoffs</h3>
    <p class="muted">
      Requests and source-linked summaries require recipient owner acceptance. Shared services, proposed role transfers and work assignments are not executed merely by approving this handoff.
    </p>
    ${isOwner && (parent !== null || children.length > 0) && form(snapshot)}
    ${
      handoffs.length > 0 &&
      html`<ul class="rows handoffs">
        ${inOrder(handoffs).map((handoff) => handoffEntry(handoff, openId, isOwner))}
      </ul>`
    }
  </section>`;
}

/** The employees whose role another organization can take over: those hired from the directory. */
async function transferable({ ops }: LocalWorkspace): Promise<Markup> {
  // The directory is large and serves only this choice. Without it, an id can still be typed.
  const directory = await import('../../workforce/ai-directory.js').catch(() => null);
  const employees = itemsByType(ops, 'ai-employee').filter(
    ({ values }) =>
      values.executionState !== 'revoked' &&
      values.name !== 'VESK' &&
      directory?.directoryPreset(textOf(values.templateId)) !== undefined,
  );
  return html`${employees.map(
    ({ id, values }) =>
      html`<option value="${id}">${textOf(values.name)} · ${textOf(values.role)}</option>`,
  )}`;
}

/** Shows the controls that belong to the chosen kind, and lists the employees when they are needed. */
export async function followKind(
  kind: HTMLSelectElement,
  workspace: LocalWorkspace | null,
): Promise<void> {
  const controls = kind.form?.querySelector<HTMLFieldSetElement>('[data-role-controls]');
  const employees = controls?.querySelector('select');
  if (!controls || !employees) return;
  const isTransfer = kind.value === ROLE_TRANSFER;
  controls.hidden = !isTransfer;
  // What is hidden is neither required nor sent.
  controls.disabled = !isTransfer;
  if (!isTransfer || !workspace) return;
  const options = await transferable(workspace);
  // When the kind was chosen twice in the meantime, the list is already filled.
  if (employees.length === 1) append(employees, options);
}

/** A summary is one paragraph: line breaks, also pasted ones, become blanks. */
export function keepToOneLine(summary: HTMLTextAreaElement): void {
  if (!summary.value.includes('\n')) return;
  const { selectionStart, selectionEnd } = summary;
  summary.value = summary.value.replaceAll('\n', ' ');
  summary.setSelectionRange(selectionStart, selectionEnd);
}

export function readHandoffForm(form: HTMLFormElement): Readonly<Record<string, string>> {
  const fields = new FormData(form);
  const field = (name: string): string => textOf(fields.get(name));
  const receipt = field('sourceReceiptSha256').trim();
  const kind = field('kind');
  return {
    toOrganizationId: field('toOrganizationId').trim(),
    kind,
    title: field('title'),
    summary: field('summary'),
    ...(receipt !== '' && { sourceReceiptSha256: receipt }),
    ...(kind === ROLE_TRANSFER && { sourceEmployeeId: field('sourceEmployeeId').trim() }),
  };
}
