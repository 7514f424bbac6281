// What the dialog of worker nodes shows.

import { textOf } from '../../common/text.js';
import { itemsByType, type MaterializedRecord } from '../../log/core.js';
import { localTime, timeMarkup } from '../../ui/device-time.js';
import { html, type Markup } from '../../ui/markup.js';
import type { LocalWorkspace } from '../../ui/page.js';
import { toldApart } from '../../ui/told-apart.js';
import { isActive } from '../../workforce/named-employees.js';
import { wordsPlace } from '../../workforce/workbench/chosen-words.js';
import { optionsOf } from '../../workforce/workbench/markup.js';
import { assignmentChoices } from '../../workforce/workbench/roster.js';
import {
  type Enrolment,
  type JobView,
  type Listing,
  type NodeView,
  WORKER_COMMAND,
} from '../mesh-listing.js';

const SHOWN_JOBS = 20;
/** The node refuses a worker's answer after this time, and hands no job out a day after it was due. */
const LEASE_MS = 180_000;
const OFFERED_MS = 24 * 60 * 60_000;

const TONES = {
  pending: 'caution',
  active: 'done',
  revoked: '',
  queued: '',
  leased: 'progress',
  'review-required': 'done',
  interrupted: 'danger',
} as const;

const badge = ({ status }: NodeView | JobView): Markup =>
  html`<span class="badge" data-tone="${TONES[status]}">${status}</span>`;

/** The node gives such a worker nothing more to do, and goes on calling it active. */
const isOver = ({ status, expiresAt }: NodeView): boolean =>
  status === 'active' && expiresAt <= Date.now();

/** What a worker needs from people before it gets work. */
function adviceOnNode(node: NodeView): string {
  if (isOver(node)) {
    return 'Its seven days are over, so it gets no more work until the owner revokes it and enrolls it again.';
  }
  // This device's clock may be wrong by more than that, so the member judges.
  return node.status === 'pending'
    ? 'It has to be activated within 15 minutes. After that, the owner has to revoke it and enroll it again.'
    : '';
}

const option = (value: string, name: string): Markup =>
  html`<option value="${value}">${name}</option>`;

/** Names the workers that aren't revoked. Many keep the label that the form suggests. */
export const workerNames = (nodes: readonly NodeView[]) =>
  toldApart(
    nodes.filter(({ status }) => status !== 'revoked'),
    ({ label }) => label,
    ({ createdAt }) => `enrolled ${localTime(createdAt)}`,
  );

export const activationBox = ({ node, challenge, gateway }: Enrolment): Markup =>
  html`<section class="panel notice stack tight" data-key="activation" data-activation tabindex="-1">
    <h3>Worker enrolled: activate on the worker machine</h3>
    <pre class="output" tabindex="0">${[
      `Node ID: ${node.id}`,
      `One-time challenge: ${challenge}`,
      `Activate: ${WORKER_COMMAND} activate <worker-identity-folder> ${node.id} ${gateway ?? location.origin} ${challenge}`,
    ].join('\n')}</pre>
    <p>Type the command in Wovent’s folder on that computer, with the folder of the worker’s keys in place of &lt;worker-identity-folder&gt;. Then type it again with “serve” in place of “activate”: the worker takes work only while that runs, and has to be enrolled again every seven days.</p>
  </section>`;

function enrolmentForm(employees: readonly MaterializedRecord[]): Markup {
  const nameFor = toldApart(
    employees,
    ({ values }) => `${textOf(values.name)} — ${textOf(values.role) || 'AI employee'}`,
  );
  return html`<details class="fold" data-key="enroll">
    <summary>Enroll a private AI worker</summary>
    <form class="stack" data-mesh-form="enroll">
      <div class="field-columns">
        <label class="field"><span>AI employee</span><select name="employeeId" required>${employees.map((employee) => option(employee.id, nameFor(employee)))}</select></label>
        <label class="field"><span>Node label</span><input name="label" required maxlength="90" placeholder="Private AI compute node" /></label>
      </div>
      <div class="stack tight">
        <small class="muted">Generate keys on the worker machine with mesh-worker init. Do not paste its private keys into Wovent.</small>
        <small>In Wovent’s folder there, type: <code>${WORKER_COMMAND} init ~/wovent-worker</code></small>
        <small class="muted">The file docs/mesh.md in that folder says how a worker on another computer reaches the node.</small>
      </div>
      <label class="field"><span>Ed25519 public signing key</span><textarea name="signingPublicKey" required rows="2" spellcheck="false"></textarea></label>
      <label class="field"><span>X25519 public encryption key</span><textarea name="encryptionPublicKey" required rows="2" spellcheck="false"></textarea></label>
      <div class="cluster"><button class="primary">Enroll worker for AI reasoning</button></div>
    </form>
  </details>`;
}

/** What an open job needs from people, since neither state ever ends by itself. */
function adviceOn({ status, createdAt, dueAt }: JobView, worker: string): string {
  if (status === 'queued' && Date.now() - Date.parse(dueAt) > OFFERED_MS) {
    return `No worker took this within 24 hours, and none will any more. Once the owner has revoked its worker “${worker}”, you can order it again.`;
  }
  if (status === 'leased' && Date.now() - Date.parse(createdAt) > LEASE_MS) {
    return `A worker has three minutes. If this takes longer, it has failed. Once the owner has revoked the worker “${worker}”, or the node was restarted, you can order it again.`;
  }
  return '';
}

/** The newest jobs, behind those that are still open: however old, such a one holds up its worker. */
function shownJobs(jobs: readonly JobView[]): readonly JobView[] {
  const isOpen = ({ status }: JobView): boolean => status === 'queued' || status === 'leased';
  const newestFirst = jobs.toReversed();
  return [...newestFirst.filter(isOpen), ...newestFirst.filter((job) => !isOpen(job))].slice(
    0,
    SHOWN_JOBS,
  );
}

const jobRow = (job: JobView, name: string, advice: string): Markup =>
  html`<li class="row" data-key="${job.id}">
    <span>
      <b>${badge(job)}</b>
      <small class="muted">Assignment ${job.assignmentId.slice(0, 13)}… · ${name && `${name} · `}${timeMarkup(job.createdAt)}</small>
      ${job.receiptId ? html`<small>Encrypted work receipt stored for human review</small>` : ''}
      ${job.error ? html`<small>${job.error}</small>` : ''}
      ${advice && html`<small>${advice}</small>`}
    </span>
  </li>`;

const rows = (items: readonly Markup[], none: string): Markup =>
  items.length > 0 ? html`<ul class="rows">${items}</ul>` : html`<p class="muted">${none}</p>`;

export function listingContent(
  { nodes, jobs }: Listing,
  { ops }: LocalWorkspace,
  isOwner: boolean,
): Markup {
  const employees = itemsByType(ops, 'ai-employee').filter(isActive);
  const nameOf = (id: unknown, otherwise: string): string =>
    textOf(employees.find((employee) => employee.id === id)?.values.name) || otherwise;
  const active = nodes.filter((node) => node.status === 'active' && !isOver(node));
  // The node refuses one whose result has been approved.
  const allAssignments = itemsByType(ops, 'ai-assignment');
  const assignments = allAssignments.filter(
    ({ values }) =>
      values.state !== 'done' && active.some(({ employeeId }) => employeeId === values.employeeId),
  );
  // Whoever has to order one again finds it in the list under the name that its job shows.
  const assignmentName = toldApart(
    allAssignments,
    ({ values }) => `${textOf(values.title)} — ${nameOf(values.employeeId, 'Employee')}`,
    ({ values }) => (values.createdAt ? `assigned ${localTime(textOf(values.createdAt))}` : ''),
  );
  const offered = assignmentChoices(assignments, assignmentName);
  const workerName = workerNames(nodes);

  const noWorker = isOwner
    ? 'Enroll and activate a worker first'
    : 'Ask the owner to enroll a worker first';

  const nodeRow = (node: NodeView): Markup =>
    html`<li class="row" data-key="${node.id}" data-id="${node.id}">
      <span>
        <b>${workerName(node) || node.label}</b>
        <small class="muted">${badge(node)} · <span class="identifier">${node.fingerprint.slice(0, 20)}…</span> · ${node.capabilities.join(', ')}</small>
        ${adviceOnNode(node) && html`<small>${adviceOnNode(node)}</small>`}
        <small class="muted">Employee: ${nameOf(node.employeeId, 'not enrolled')} · Last connection: ${node.lastSeenAt ? timeMarkup(node.lastSeenAt) : 'never'}</small>
      </span>
      ${isOwner && node.status !== 'revoked' ? html`<button type="button" class="quiet" data-mesh-action="revoke" aria-label="Revoke node: ${workerName(node)}">Revoke node</button>` : ''}
    </li>`;

  // Each worker is enrolled anew every week, so after some months most of them are revoked.
  const revoked = nodes.filter(({ status }) => status === 'revoked');
  const present = nodes.filter((node) => !revoked.includes(node));

  return html`<p class="muted">Remote workers are software-key enrolled per organization and AI employee. Only source-reviewed assignments may execute; every result requires human review. No external service permissions are granted.</p>
    <p class="panel spread"><b>Registered private workers: ${nodes.length}</b> <span class="muted">Active: ${active.length} · Queued/reviewed jobs: ${jobs.length}</span></p>
    <section class="stack tight"><h3>Registered nodes</h3>
      ${rows(present.map(nodeRow), revoked.length > 0 ? 'All private workers are revoked.' : 'No enrolled private workers yet.')}
      ${revoked.length > 0 && html`<details class="fold rest" data-key="revoked"><summary>Revoked: ${revoked.length}</summary>${rows(revoked.map(nodeRow), '')}</details>`}
    </section>
    ${isOwner ? enrolmentForm(employees) : ''}
    <details class="fold" data-key="dispatch">
      <summary>Dispatch an approved AI assignment</summary>
      <form class="stack" data-mesh-form="dispatch">
        <label class="field"><span>Worker</span><select name="nodeId" required data-passing><option value="auto">Automatically select an available authorized worker</option>${active.map((node) => option(node.id, `${workerName(node)} — ${nameOf(node.employeeId, 'Unknown')}`))}</select></label>
        <label class="field"><span>Existing assignment</span><select name="assignmentId" required data-passing>${assignments.length === 0 && html`<option value="">${active.length > 0 ? 'Assign work to a worker’s employee first' : noWorker}</option>`}${optionsOf(offered)}</select></label>
        ${wordsPlace('assignmentId')}
        <small class="muted">Dispatch requires an activated worker assigned to the same AI employee; source facts are checked again before execution. A worker takes work only while “mesh-worker serve” runs on its computer.</small>
        <div class="cluster"><button class="primary">Authorize one task</button></div>
      </form>
    </details>
    <section class="stack tight"><h3>Dispatched jobs</h3>${rows(
      shownJobs(jobs).map((job) =>
        jobRow(
          job,
          assignmentName({ id: job.assignmentId }),
          adviceOn(job, workerName({ id: job.nodeId })),
        ),
      ),
      'No remote worker jobs yet.',
    )}</section>`;
}
