// The page of one type of records: a card for each of them.

import { historyOf, itemsByType, type WorkspaceOperation } from '../log/core.js';
import { html, type Markup } from '../ui/markup.js';
import type { LocalWorkspace } from '../ui/page.js';
import type { Piece } from '../ui/render.js';
import { renderCard } from './cards.js';
import { ICONS, PAGES, SINGULAR, TYPES } from './pages.js';

/** The pages that people are tempted to keep private matters on. */
const CAUTIONED: ReadonlySet<string> = new Set(['notes', 'people', 'tasks', 'projects']);

const CAUTION = html`<section class="panel caution standing">
  <b>Shared workspace — not confidential</b>
  <p>
    All authorized organization members may be able to decrypt these shared records. For youth details, medical information, payroll, private board or personal records, use the separate <span class="icon" data-icon="protected"></span> Protected Records page.
  </p>
</section>`;

const nothing = (type: string): Markup =>
  html`<p class="empty" data-icon="${ICONS.get(type)}">Nothing here yet. Add the first shared item.</p>`;

const MEMBERS = html`<section class="panel spread">
  <div class="section-heading">
    <h2>Signed-in organization members</h2>
    <p class="muted">
      View human names, access levels, and each person’s designation in this organization.
    </p>
  </div>
  <button type="button" data-home="members">View registered people</button>
</section>`;

interface Drawn {
  readonly changes: number;
  readonly markup: Markup;
}

/** Each record's card by its last operation. A record that no operation has changed looks the same. */
const cards = new WeakMap<WorkspaceOperation, Drawn>();

/**
 * The pieces of a section's page, with the first so many cards. Thousands of them would slow down
 * every click; the rest follows as the member reaches the end.
 */
export function renderSection(workspace: LocalWorkspace, page: string, limit: number): Piece[] {
  const type = TYPES.get(page);
  if (!type) return [];
  const records = itemsByType(workspace.ops, type);
  const changesOf = historyOf(workspace.ops);

  const heading = html`<header class="spread">
    <h2 class="visually-hidden">${PAGES.get(page)?.title}</h2>
    <p class="lead">${records.length} shared ${type} item(s)</p>
    <button type="button" class="primary" data-add="${type}">+ Add ${SINGULAR.get(type)}</button>
  </header>`;

  const pieces: Piece[] = [{ key: `${page}/heading`, markup: heading }];
  if (CAUTIONED.has(page)) pieces.push({ key: `${page}/caution`, markup: CAUTION });
  for (const record of records.slice(0, limit)) {
    const changes = changesOf(type, record.id);
    const last = changes.at(-1);
    let drawn = last && cards.get(last);
    if (drawn?.changes !== changes.length) {
      drawn = { changes: changes.length, markup: renderCard(record, changes.length) };
      if (last) cards.set(last, drawn);
    }
    // Ids are anybody's choice, so no other piece's key may begin like these.
    pieces.push({ key: `record/${type}/${record.id}`, markup: drawn.markup });
  }
  if (records.length > limit) {
    const more = html`<p class="muted" data-more>${limit} of ${records.length} shown</p>`;
    pieces.push({ key: `${page}/more`, markup: more });
  }
  if (records.length === 0) pieces.push({ key: `${page}/nothing`, markup: nothing(type) });
  if (page === 'people') pieces.push({ key: `${page}/members`, markup: MEMBERS });
  return pieces;
}
