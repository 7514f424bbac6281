// What the Documents page shows.

import { compareTexts } from '../../common/text.js';
import { itemsByType } from '../../log/core.js';
import { localFormat } from '../../ui/device-time.js';
import { icon } from '../../ui/icons.js';
import type { DrawLongList } from '../../ui/long-list.js';
import { html, type Markup } from '../../ui/markup.js';
import type { LocalWorkspace } from '../../ui/page.js';
import { foldedOnPhone } from '../../ui/phone.js';
import {
  type ControlledDocumentEntry,
  LIFECYCLES,
  type Lifecycle,
  lifecycleOf,
  logicalKeyOf,
  type Review,
  safeName,
  versionOf,
} from '../document-entry.js';
import { approvalOf, revisionsInForce } from './approvals.js';
import { activityNames, chosenActivity, type LinkedWork, linkedWork } from './linked-work.js';
import type { UploadReport } from './upload-reports.js';

/** What the member has set on the page. */
export interface PageChoices {
  search: string;
  allVersions: boolean;
  /** An event's id, or "" for the organization library. */
  activity: string;
  classification: string;
}

interface PageState extends Readonly<PageChoices> {
  readonly workspace: LocalWorkspace;
  readonly documents: readonly ControlledDocumentEntry[];
  readonly isLoading: boolean;
  /** Who made a review, or "" when that isn't known. */
  readonly reviewerOf: (review: Review) => string;
  /** Why the register could not be read the last time. */
  readonly failure: string;
  readonly isReviewer: boolean;
  readonly reports: readonly UploadReport[];
}

/** How many rows are shown at once. With thousands, each key press in the search would take half a second. */
const MOST_ROWS = 150;

const SYMBOLS: Readonly<Record<string, string>> = {
  'application/pdf': 'PDF',
  'application/json': 'JSON',
};
const TONES: Readonly<Partial<Record<Lifecycle, string>>> = {
  'in-review': 'progress',
  approved: 'done',
};

const CLASSIFICATIONS = [
  ['general', 'General — shared with all organization members'],
  ['protected', 'Protected — use individual Protected Records instead'],
] as const;

const shortDate = localFormat({});
/** For a date that people quote, and that mustn't be read as another one. */
const longDate = localFormat({ dateStyle: 'medium' });

function dateOf(instant: string, format = shortDate): string {
  const time = Date.parse(instant);
  return Number.isNaN(time) ? '' : format(time);
}

/** The same however a device composes its accents, and for "İzmir" as for "izmir". */
const comparable = (text: string): string =>
  text.normalize('NFC').toLowerCase().replaceAll('i\u0307', 'i');

function liveRows(
  { documents, search, allVersions }: PageState,
  { titleOf, activityOf }: LinkedWork,
): ControlledDocumentEntry[] {
  const wanted = comparable(search);
  // The store keeps "Smith & Sons.pdf" as "Smith _ Sons.pdf".
  const wantedName = comparable(safeName(search));
  const matching = documents.filter((entry) => {
    const { name, recordType = '', recordId = '' } = entry;
    return (
      comparable(`${name} ${recordType} ${recordId}`).includes(wantedName) ||
      comparable(titleOf(entry)).includes(wanted) ||
      comparable(activityOf(entry)).includes(wanted)
    );
  });
  if (allVersions) return matching;
  // An earlier version may be the only one with the activity that somebody looks for, but it isn't the present one.
  const found = new Set(matching.map(logicalKeyOf));
  const newest = new Map<string, ControlledDocumentEntry>();
  for (const entry of documents) {
    if (!found.has(logicalKeyOf(entry))) continue;
    const other = newest.get(logicalKeyOf(entry));
    if (!other || versionOf(entry) > versionOf(other)) newest.set(logicalKeyOf(entry), entry);
  }
  return [...newest.values()].sort((first, second) =>
    compareTexts(second.uploadedAt, first.uploadedAt),
  );
}

const option = (value: string, label: string, chosen: string): Markup =>
  html`<option value="${value}" ${value === chosen && 'selected'}>${label}</option>`;

/** When a revision was approved and by whom: " on 3 May 2026 by Mira". */
function approvalText(entry: ControlledDocumentEntry, { reviewerOf }: PageState): string {
  const approval = approvalOf(entry);
  if (!approval) return '';
  const date = dateOf(approval.at, longDate);
  const reviewer = reviewerOf(approval);
  return `${date && ` on ${date}`}${reviewer && ` by ${reviewer}`}`;
}

/** Stands above what the row says about a later revision, which would hide the one that counts. */
function inForceLine(entry: ControlledDocumentEntry, state: PageState): Markup {
  const version = `v${versionOf(entry)}`;
  return html`<span class="in-force" data-id="${entry.id}">
    <span>In force: ${version}, approved${approvalText(entry, state)}</span>
    <span>
      <button type="button" data-document-action="download" aria-label="Download ${version}: ${entry.name}">Download ${version}</button>
      <button type="button" data-document-action="print" aria-label="Print ${version}: ${entry.name}">Print ${version}</button>
    </span>
  </span>`;
}

/** Makes the function that draws a row. */
function rowMarkup(
  state: PageState,
  { titleOf, activityOf }: LinkedWork,
): (entry: ControlledDocumentEntry) => Markup {
  const { documents, isReviewer, allVersions } = state;
  const inForce = revisionsInForce(allVersions ? [] : documents);

  return (entry) => {
    const { id, name, mime, size, sha256, recordType = 'work', recordId, linkedEvent } = entry;
    const lifecycle = lifecycleOf(entry);
    const valid = inForce.get(logicalKeyOf(entry));
    const [title, activity] = [titleOf(entry), activityOf(entry)];
    const reviewing = html`<select aria-label="Set ${name} lifecycle" data-lifecycle-of="${id}" data-deliberate>
        ${LIFECYCLES.map((each) => option(each, each, lifecycle))}
      </select>
      <button type="button" class="quiet" data-document-action="corra" aria-label="Corra review: ${name}">Corra review</button>
      ${lifecycle === 'draft' && html`<button type="button" class="danger" data-document-action="remove" aria-label="Delete draft: ${name}">Delete draft</button>`}`;
    return html`<li class="row document" data-id="${id}">
      <span class="symbol" data-tone="${TONES[lifecycle]}">${SYMBOLS[mime] ?? 'DOC'}</span>
      <span>
        <span><b>${name}</b> ${title !== '' && html`<span class="document-title">${title}</span>`}</span>
        ${valid && valid !== entry && inForceLine(valid, state)}
        <small class="muted document-facts">
          <span>v${versionOf(entry)} · ${lifecycle} · ${dateOf(entry.uploadedAt)} · ${Math.ceil(size / 1024)} KB</span>
          ${approvalOf(entry) && html`<span>Approved${approvalText(entry, state)}</span>`}
          ${recordId && html`<span>Saved ${recordType} · ${recordId.slice(0, 8)}</span>`}
          ${linkedEvent && html`<span>Linked activity${activity !== '' && `: ${activity}`}</span>`}
          <span class="introduction" title="Encrypted-content digest">SHA-256: ${sha256.slice(0, 16)}…</span>
        </small>
      </span>
      <span class="document-actions">
        <button type="button" class="quiet" data-document-action="download" aria-label="Download: ${name}">Download</button>
        <button type="button" class="quiet" data-document-action="print" aria-label="Print: ${name}">Print</button>
        ${isReviewer && foldedOnPhone('Review', reviewing, name)}
      </span>
    </li>`;
  };
}

/** The summary of the folded options also says who can see an uploaded file. */
function uploadSection({ workspace, activity, classification, reports }: PageState): Markup {
  const chosen = CLASSIFICATIONS.find(([value]) => value === classification);
  const link = chosenActivity(workspace, activity);
  const nameOf = activityNames(workspace);
  return html`<section class="document-upload" aria-label="Upload">
    <details class="panel">
      <summary>
        <b>Upload options</b>
        <small class="muted truncate">${chosen?.[1]}</small>
        ${link && html`<small>Next file: linked to ${nameOf(link)}</small>`}
      </summary>
      <div class="stack">
        <div class="field-columns">
          <label class="field">
            <span>Link to activity (optional)</span>
            <select id="documentActivity">
              ${option('', 'Organization library', activity)}
              ${itemsByType(workspace.ops, 'event').map((event) => option(event.id, nameOf(event), activity))}
            </select>
          </label>
          <label class="field">
            <span>Data classification</span>
            <select id="documentClassification">
              ${CLASSIFICATIONS.map(([value, label]) => option(value, label, classification))}
            </select>
          </label>
        </div>
        <small class="muted">
          General organization library: documents use the shared organization key. Confidential personal, medical, payroll or youth records must stay in ${icon('protected')} Protected Records, which has per-person access controls.
        </small>
      </div>
    </details>
    <button type="button" class="primary" data-document-action="upload">+ Upload document</button>
    <div class="upload-reports" role="status" aria-atomic="false">${reports.map(
      ({ text, outcome }) =>
        html`<p class="message ${outcome === 'failed' && 'error'}">${text}</p>`,
    )}</div>
  </section>`;
}

export function documentsMarkup(state: PageState, drawList: DrawLongList): Markup {
  const { documents, isLoading, failure, search, allVersions, isReviewer } = state;
  const work = linkedWork(state.workspace, documents);
  const rows = liveRows(state, work);
  const items = new Set(documents.map(logicalKeyOf)).size;
  return html`<header class="introduction">
      <h2 class="visually-hidden">Document Control</h2>
      <p class="lead">Versioned, encrypted organization library for PDFs, Office documents and saved Wovent work.</p>
    </header>
    ${uploadSection(state)}
    <section class="panel stack tight" aria-label="Register">
      <div class="toolbar">
        <input type="search" id="documentSearch" aria-label="Search documents" placeholder="Find title or linked work" value="${search}" autocomplete="off" />
        <label class="check"><input type="checkbox" id="documentVersions" ${allVersions && 'checked'} /> Show all versions</label>
        <small class="muted end number">${items} controlled items · ${documents.length} file revisions${isLoading && ' · Refreshing'}</small>
        <button type="button" class="quiet" data-icon="sync" data-document-action="refresh">Refresh register</button>
      </div>
      <p class="message error">${failure}</p>
      ${
        rows.length > 0
          ? drawList({
              key: 'documents',
              items: rows,
              most: MOST_ROWS,
              others: 'documents',
              look: 'rows',
              draw: rowMarkup(state, work),
            })
          : failure === '' &&
            (!isLoading || documents.length > 0) &&
            html`<p class="empty" data-icon="document-control">
              No matching documents yet. Upload a PDF/Office file or select “Save to Document Control” on a Wovent work item.
            </p>`
      }
    </section>
    <small class="muted">
      ${
        isReviewer
          ? 'Archived versions can’t be changed or deleted.'
          : 'The owner and the admins approve documents and delete drafts.'
      }
      Document approval identifies an organization reviewer; it is not a legal signature, retention certification or professional attestation. A new version is a separate, hash-verified encrypted document entry.
    </small>`;
}
