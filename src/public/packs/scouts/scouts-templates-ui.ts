// The scout forms page: its markup, and the search over its cards. The main page handles its
// buttons (`app/template-actions.ts`).

import { SCOUT_GROUP_ORGANIZATION } from '../../common/feature-organizations.js';
import { type IconName, icon } from '../../ui/icons.js';
import { html, type Markup } from '../../ui/markup.js';
import { standingNote } from '../../ui/phone.js';
import {
  SCOUTS_FORM_CATEGORIES,
  type ScoutsFormMode,
  type ScoutsResource,
} from './scouts-form-library.js';

const ICONS: ReadonlyMap<string, IconName> = new Map<string, IconName>([
  ['Adventure & safety', 'adventure'],
  ['Emergency & incident', 'emergency'],
  ['Membership & consent', 'consent'],
  ['Volunteers & screening', 'member'],
  ['Youth programs', 'youth'],
  ['Group administration', 'form'],
  ['Finance & fundraising', 'expense'],
  ['Recognition & outreach', 'award'],
  ['Property & equipment', 'equipment'],
]);

const BADGES: Readonly<Record<ScoutsFormMode, string>> = {
  draft: 'Editable preparation',
  official: 'Official source',
  restricted: 'Protected / official',
  legacy: 'Historical reference',
};

/** What a card says in place of buttons when the form stays at its source. */
const SOURCE_ONLY: Readonly<Record<Exclude<ScoutsFormMode, 'draft'>, string>> = {
  official: 'Prescribed national form',
  restricted: 'Official/protected system only',
  legacy: 'Verify current accepted procedure',
};

const searchText = ({ title, category, description, role }: ScoutsResource): string =>
  [title, category, description, role].join(' ').toLowerCase();

const actions = ({ id, mode, title }: ScoutsResource): Markup =>
  mode === 'draft'
    ? html`<button type="button" data-template="${id}" aria-label="Create editable draft: ${title}">Create editable draft</button>
        <button type="button" class="quiet" data-export="${id}" aria-label="Copy blank draft: ${title}">Copy blank draft</button>
        <button type="button" class="quiet" data-print-template="${id}" aria-label="Print blank: ${title}">Print blank</button>`
    : html`<span class="muted">${SOURCE_ONLY[mode]}</span>`;

const card = (resource: ScoutsResource): Markup => html`<article
  class="card"
  data-category="${resource.category}"
  data-mode="${resource.mode}"
  data-search="${searchText(resource)}"
>
  <div class="spread">
    <span class="symbol">${icon(ICONS.get(resource.category) ?? 'document')}</span>
    <span class="badge">${BADGES[resource.mode]}</span>
  </div>
  <h3>${resource.title}</h3>
  <p>${resource.description}</p>
  <p class="muted"><b>Category:</b> ${resource.category} · <b>AI owner:</b> ${resource.role}</p>
  <footer>
    ${actions(resource)}
    <a href="${resource.sourceUrl}" target="_blank" rel="noopener noreferrer">Open official source ${icon('external')}</a>
  </footer>
</article>`;

const OFFICIAL_FORMS = html`<p>Editable drafts are original Wovent planning worksheets and are not prescribed Scouts Canada forms, approved waivers, official signatures or submissions. For consent, youth medical information, incidents, screening and banking, use the official protected system. Corra may manage non-sensitive draft metadata after human review.</p>`;

export function renderScoutsTemplates(
  resources: readonly ScoutsResource[],
  group = SCOUT_GROUP_ORGANIZATION,
): Markup {
  const count = resources.length;
  const drafts = resources.filter(({ mode }) => mode === 'draft').length;
  return html`<div class="stack">
    <header class="section-heading introduction">
      <h2>Scouts Canada forms &amp; templates</h2>
      <p class="muted">${group.name} · ${count} indexed resources · ${drafts} editable Wovent preparation drafts</p>
    </header>
    ${standingNote(html`<h3>Official forms remain official</h3>`, OFFICIAL_FORMS)}
    <section class="stack" aria-label="Find Scouts forms">
      <div class="toolbar">
        <label class="field">
          Find a form or template
          <input
            type="search"
            id="scoutsTemplateQuery"
            placeholder="Search 105 resources, names, roles and safety topics"
            autocomplete="off"
          >
        </label>
        <label class="field">
          Category
          <select id="scoutsTemplateCategory">
            <option value="">All Scouts categories</option>
            ${SCOUTS_FORM_CATEGORIES.map((category) => html`<option value="${category}">${category}</option>`)}
          </select>
        </label>
      </div>
      <p class="lead" id="scoutsTemplateCount" role="status">Showing ${count} of ${count}</p>
    </section>
    <div class="grid wide" id="scoutsTemplateResults">${resources.map(card)}</div>
    <p class="empty" id="scoutsTemplateNone" data-icon="template" hidden>No form matches this search.</p>
  </div>`;
}

/** Shows the cards that match the search and the category, and returns how many there are. */
export function filterScoutsCards(root: ParentNode): number {
  const query = root.querySelector<HTMLInputElement>('#scoutsTemplateQuery')?.value ?? '';
  const category = root.querySelector<HTMLSelectElement>('#scoutsTemplateCategory')?.value ?? '';
  const wanted = query.trim().toLowerCase();
  const cards = [...root.querySelectorAll<HTMLElement>('#scoutsTemplateResults > article')];
  let shown = 0;
  for (const element of cards) {
    const { search = '', category: own = '' } = element.dataset;
    element.hidden = !(search.includes(wanted) && (category === '' || own === category));
    if (!element.hidden) shown += 1;
  }
  const line = root.querySelector('#scoutsTemplateCount');
  if (line !== null) line.textContent = `Showing ${shown} of ${cards.length} resources`;
  root.querySelector('#scoutsTemplateNone')?.toggleAttribute('hidden', shown > 0);
  return shown;
}
