// The page of one type of records: a card for each of them.

import { compareTexts } from '../common/text.js';
import {
  historyOf,
  itemsByType,
  type MaterializedRecord,
  type WorkspaceOperation,
} from '../log/core.js';
import type { DrawLongList } from '../ui/long-list.js';
import { html, type Markup } from '../ui/markup.js';
import type { LocalWorkspace } from '../ui/page.js';
import { foldedNote } from '../ui/phone.js';
import type { Piece } from '../ui/render.js';
import { creditsIn } from '../workforce/credit.js';
import { fieldOf, type Look, renderCard, renderRow } from './cards.js';
import { ICONS, PAGES, SINGULAR, TYPES } from './pages.js';
import { isOpen, isOverdue, NO_DATE } from './work-state.js';

/** The pages that people are tempted to keep private matters on. */
const CAUTIONED: ReadonlySet<string> = new Set(['notes', 'people', 'tasks', 'projects']);

const SHARED = html`<b>Shared workspace — not confidential</b>`;
const WHAT_TO_KEEP_OUT = html`<p>
  All authorized organization members may be able to decrypt these shared records. For youth details, medical information, payroll, private board or personal records, use the separate <span class="icon" data-icon="protected"></span> Protected Records page.
</p>`;
const CAUTION = html`<section class="panel caution standing">${SHARED} ${WHAT_TO_KEEP_OUT}</section>`;
const FOLDED_CAUTION = foldedNote(SHARED, WHAT_TO_KEEP_OUT);

/** Uploaded files are what most people look for on the page of files. */
const WAY_TO_UPLOADS = html`<p>To upload a file, open “More” and then “Documents”.</p>`;

const nothing = (type: string): Markup =>
  html`<p class="empty" data-icon="${ICONS.get(type)}">Nothing here yet. Add the first shared item.</p>`;

/** Says before the first card that some aren't drawn: a search in the browser would seem to find none. */
const moreBelow = (all: readonly MaterializedRecord[], limit: number): Markup | false =>
  all.length > limit &&
  html`<p class="muted">
    The first ${limit} are shown. Scroll down for more, since your browser’s search finds only what is shown.
  </p>`;

/** Whoever opens the page sees so many records, the last changed ones first. */
const NEAR_TOP = 100;
const NAMED_OVERDUE = 20;

/**
 * What is overdue has often not been touched for long, and stands below everything that was finished
 * since. So it is named above the first card.
 */
function overdueBelow(
  records: readonly MaterializedRecord[],
  today: string,
  drawList: DrawLongList,
): Markup | null {
  const overdue = records
    .slice(NEAR_TOP)
    .filter((record) => isOverdue(record, today))
    .sort((a, b) => compareTexts(fieldOf(a, 'date'), fieldOf(b, 'date')));
  return overdue.length === 0
    ? null
    : html`<section class="panel stack tight">
        <h3>Overdue, and further down in this list (${overdue.length})</h3>
        ${drawList({
          key: 'overdue-below',
          items: overdue,
          most: NAMED_OVERDUE,
          others: 'are overdue since a later day',
          look: 'rows',
          draw: (record) => renderRow(record, today),
        })}
      </section>`;
}

/** The types whose records somebody waits for until they are finished. */
const WAITED_FOR: ReadonlySet<string> = new Set(['task', 'project', 'shopping', 'approval']);

/**
 * Whatever is finished moves to the top, and after some months buries what is still to be done or bought.
 * Where nothing gets finished, the list only is long. What is due tomorrow may have been planned months ago.
 */
function openBelow(
  records: readonly MaterializedRecord[],
  today: string,
  drawList: DrawLongList,
): Markup | null {
  if (records.slice(0, NEAR_TOP).every(isOpen)) return null;
  const items = records
    .slice(NEAR_TOP)
    .filter((record) => WAITED_FOR.has(record.type) && isOpen(record) && !isOverdue(record, today))
    .sort((a, b) => compareTexts(fieldOf(a, 'date', NO_DATE), fieldOf(b, 'date', NO_DATE)));
  return items.length === 0
    ? null
    : html`<section class="panel still-open">${drawList({
        key: 'open-below',
        items,
        most: 0,
        others: 'still open, further down in this list',
        look: 'rows',
        draw: (record) => renderRow(record, today),
      })}</section>`;
}

/** A note that an AI employee has written, and that nobody has taken up yet. */
const isDraft = ({ type, values }: MaterializedRecord): boolean =>
  type === 'note' && values.status === 'draft-human-review';

const members = (isBelowRecords: boolean): Markup => html`<section
  class="panel spread ${isBelowRecords && 'after-records'}"
>
  <div class="section-heading">
    <h2>Signed-in organization members</h2>
    <p class="muted">
      View human names, access levels, and each person’s designation in this organization.
    </p>
    <p class="muted">
      The owner or an admin lets people in with <span class="icon" data-icon="invite"></span> “Invite people” at
      the top. The owner removes them under “View registered people”.
    </p>
  </div>
  <button type="button" data-home="members">View registered people</button>
</section>`;

interface Drawn {
  readonly changes: number;
  readonly look: Look;
  readonly credit: string;
  readonly markup: Markup;
}

/**
 * The cards that have been drawn, by the last operation on their record. While that is the same,
 * the card is too.
 */
const cards = new WeakMap<WorkspaceOperation, Drawn>();

function cardOf(
  record: MaterializedRecord,
  changes: readonly WorkspaceOperation[],
  look: Look,
  credit: string,
): Markup {
  const last = changes.at(-1);
  const before = last && cards.get(last);
  const isCurrent =
    before?.changes === changes.length &&
    before.credit === credit &&
    before.look.today === look.today &&
    before.look.isPhone === look.isPhone;
  if (isCurrent) return before.markup;
  const markup = renderCard(record, changes.length, look, credit);
  if (last) cards.set(last, { changes: changes.length, look, credit, markup });
  return markup;
}

/**
 * The pieces of a section's page, with the first so many cards. Thousands of them would slow down
 * every click; the rest follows as the member reaches the end.
 *
 * @param look.hasOpenDrafts whether the fold of AI drafts is open; a closed one stays empty
 */
export function renderSection(
  workspace: LocalWorkspace,
  page: string,
  limit: number,
  look: Look & { readonly hasOpenDrafts: boolean },
  drawList: DrawLongList,
): Piece[] {
  const type = TYPES.get(page);
  if (!type) return [];
  const records = itemsByType(workspace.ops, type);
  const drafts = records.filter(isDraft);
  const own = drafts.length > 0 ? records.filter((record) => !isDraft(record)) : records;
  const changesOf = historyOf(workspace.ops);
  const card = (record: MaterializedRecord, credit = '') =>
    cardOf(record, changesOf(type, record.id), look, credit);
  const atEnd = (all: readonly MaterializedRecord[]): Markup | false =>
    all.length > limit && html`<p class="muted" data-more>${limit} of ${all.length} shown</p>`;

  const heading = html`<header class="spread">
    <h2 class="visually-hidden">${PAGES.get(page)?.title}</h2>
    <div class="lead">
      <p>${records.length} shared ${type} item(s)</p>
      ${page === 'files' && WAY_TO_UPLOADS}
      ${moreBelow(own, limit)}
    </div>
    <button type="button" class="primary" data-add="${type}">+ Add ${SINGULAR.get(type)}</button>
  </header>`;

  const pieces: Piece[] = [{ key: `${page}/heading`, markup: heading }];
  if (CAUTIONED.has(page)) {
    pieces.push({ key: `${page}/caution`, markup: look.isPhone ? FOLDED_CAUTION : CAUTION });
  }
  const overdue = overdueBelow(own, look.today, drawList);
  if (overdue) pieces.push({ key: `${page}/overdue`, markup: overdue });
  const open = openBelow(own, look.today, drawList);
  if (open) pieces.push({ key: `${page}/open`, markup: open });
  for (const record of own.slice(0, limit)) {
    // Any program can choose the id of a record. This prefix is used for records only, so that no
    // id can equal the key of another piece.
    pieces.push({ key: `record/${type}/${record.id}`, markup: card(record) });
  }
  const moreOwn = atEnd(own);
  if (moreOwn) pieces.push({ key: `${page}/more`, markup: moreOwn });
  if (drafts.length > 0) {
    const { draftCredit } = creditsIn(workspace);
    const markup = html`<details class="drafts">
      <summary><h3>AI drafts</h3><span class="badge number">${drafts.length}</span></summary>
      ${look.hasOpenDrafts && html`${moreBelow(drafts, limit)} ${drafts.slice(0, limit).map((draft) => card(draft, draftCredit(draft)))} ${atEnd(drafts)}`}
    </details>`;
    pieces.push({ key: `${page}/drafts`, markup });
  }
  // The page of people is never empty, because the members are listed below.
  if (records.length === 0 && page !== 'people') {
    pieces.push({ key: `${page}/nothing`, markup: nothing(type) });
  }
  if (page === 'people')
    pieces.push({ key: `${page}/members`, markup: members(records.length > 0) });
  return pieces;
}
