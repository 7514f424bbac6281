// The directory from which employees are hired. Its markup depends only on the group and on whether
// the member may hire, so the view passes its 516 cards by at every other change. The search, the
// industry and who is already hired are applied to the cards that stand.

import { itemsByType } from '../../log/core.js';
import { html, type Markup } from '../../ui/markup.js';
import { glideTo } from '../../ui/reveal.js';
import {
  AI_DIRECTORY,
  DEPARTMENT_GROUPS,
  type DirectoryProfile,
  directoryByGroup,
  INDUSTRIES,
  isNamedBy,
} from '../ai-directory.js';
import { isVESK } from '../named-employees.js';
import { nameOf } from '../workbench/roster.js';
import type { WorkforcePage } from './page.js';

const STEP = 60;
const GROUP_TITLES = new Map(DEPARTMENT_GROUPS.map(({ id, title }) => [id, title]));

const profileCard = (profile: DirectoryProfile, canHire: boolean): Markup =>
  html`<article class="card profile" data-id="${profile.id}">
    <header>
      <span class="avatar" aria-hidden="true">${profile.name.charAt(0)}</span>
      <div><h3>${profile.name}</h3><small>${profile.title}</small></div>
    </header>
    <p class="muted">${profile.specialty}</p>
    <small class="muted">${GROUP_TITLES.get(profile.groupId) ?? 'Professional'} · 5 role curriculum modules</small>
    <footer>
      <button type="button" class="quiet" data-ai-dossier="${profile.id}" aria-label="View professional training: ${profile.name}">View professional training</button>
      ${canHire && html`<button type="button" data-ai-preset="${profile.id}"></button>`}
    </footer>
  </article>`;

function directoryMarkup(group: string, canHire: boolean): Markup {
  const groupButton = (id: string, title: string, symbol?: string): Markup =>
    html`<button type="button" class="chip" data-ai-group="${id}" aria-pressed="${String(id === group)}">
      ${symbol && html`<span aria-hidden="true">${symbol}</span>`} ${title}
      <span class="number">${directoryByGroup(id).length}</span>
    </button>`;
  return html`<details class="fold workforce-fold directory" id="aiDirectory">
    <summary><h2>AI Employee Directory</h2><small class="muted number">${AI_DIRECTORY.length} roles</small></summary>
    <div class="stack tight">
      <div class="directory-groups">
        ${groupButton('all', 'All specialties')}
        ${DEPARTMENT_GROUPS.map(({ id, title, symbol }) => groupButton(id, title, symbol))}
      </div>
      <div class="toolbar">
        <label class="cluster muted">Industry
          <select aria-label="Choose industry" data-ai-industry>
            <option value="all">All industries</option>
            <option value="cross-industry">Cross-industry roles</option>
            ${INDUSTRIES.map(({ id, title }) => html`<option value="${id}">${title}</option>`)}
          </select>
        </label>
        <input type="search" aria-label="Search AI employee directory" placeholder="Search names, jobs, skills or industries…" data-ai-search />
        <small class="muted number end" role="status" data-ai-count></small>
      </div>
      <div class="directory-box">
        <div class="grid" data-key="${group}">${directoryByGroup(group).map((profile) => profileCard(profile, canHire))}</div>
        <div class="empty" data-icon="search" data-ai-no-match hidden>
          <p>No role in the directory matches this search. Try the beginning of one word.</p>
          ${canHire && html`<button type="button" data-ai-action="employee">+ Custom AI role</button>`}
        </div>
        <button type="button" data-ai-more>Show ${STEP} more roles</button>
      </div>
    </div>
  </details>`;
}

const setText = (element: Element | null | undefined, text: string): void => {
  if (element && element.textContent !== text) element.textContent = text;
};

const EVERYTHING = { group: 'all', industry: 'all', query: '', visibleLimit: STEP };

export function createDirectoryBrowser(page: WorkforcePage) {
  const filter = { ...EVERYTHING };
  let made: { readonly key: string; readonly markup: Markup } | undefined;
  let applied: { element: Element; markup: unknown; names: string; hasHired: boolean } | undefined;

  const employees = () => itemsByType(page.workspace()?.ops, 'ai-employee');
  const directory = () => document.querySelector<HTMLDetailsElement>('#aiDirectory');

  const findMatches = () => directoryByGroup(filter.group, filter.query, filter.industry);

  function applySearch(): void {
    const element = directory();
    if (!element) return;
    const matches = findMatches();
    const visible = new Map(matches.slice(0, filter.visibleLimit).map((each) => [each.id, each]));
    const hired = new Set(employees().map((employee) => nameOf(employee).toLowerCase()));
    for (const card of element.querySelectorAll<HTMLElement>('.profile')) {
      const profile = visible.get(card.dataset.id ?? '');
      card.toggleAttribute('hidden', !profile);
      if (!profile) continue;
      const label = hired.has(profile.name.toLowerCase())
        ? 'Open employee'
        : `Select ${profile.name}`;
      setText(card.querySelector('[data-ai-preset]'), label);
    }
    setText(
      element.querySelector('[data-ai-count]'),
      `${matches.length} roles · showing ${visible.size}`,
    );
    element.querySelector('[data-ai-no-match]')?.toggleAttribute('hidden', matches.length > 0);
    element
      .querySelector('[data-ai-more]')
      ?.toggleAttribute('hidden', matches.length === visible.size);
  }

  function narrow(change: Partial<typeof filter>): void {
    Object.assign(filter, change);
    // “event” is also in “Prevention”, and the list keeps its order.
    const place = Math.max(
      0,
      findMatches().findIndex((each) => isNamedBy(each, filter.query)),
    );
    filter.visibleLimit = STEP * (Math.floor(place / STEP) + 1);
    if (change.group) page.setPage('workforce');
    applySearch();
    const shown = directory()?.querySelectorAll<HTMLElement>('.profile:not([hidden])');
    const [first, named] = [shown?.[0], shown?.[place]];
    if (!first || !named) return;
    first.closest('.directory-box')?.scrollTo(0, named.offsetTop - first.offsetTop);
    // A newcomer finds the search field at the window's lower edge, with the matches beyond it.
    glideTo(named, 'nearest');
  }

  document.addEventListener('input', ({ target }) => {
    if (!(target instanceof HTMLInputElement) || !target.matches('[data-ai-search]')) return;
    narrow({ query: target.value });
  });
  document.addEventListener('change', ({ target }) => {
    if (!(target instanceof HTMLSelectElement) || !target.matches('[data-ai-industry]')) return;
    narrow({ industry: target.value });
  });

  return {
    markup(): Markup {
      const key = `${filter.group} ${page.canManage()}`;
      if (made?.key !== key)
        made = { key, markup: directoryMarkup(filter.group, page.canManage()) };
      return made.markup;
    },

    afterDraw(): void {
      const element = directory();
      if (!element) return;
      const staff = employees();
      const before = applied?.element === element ? applied : undefined;
      applied = {
        element,
        markup: made,
        names: staff.map(nameOf).sort().join('\n'),
        // The manager doesn't count as hired, because every organization has one from the start.
        hasHired: !staff.every(isVESK),
      };
      if (!before) {
        const search = element.querySelector('input');
        const industry = element.querySelector('select');
        if (search && industry) [search.value, industry.value] = [filter.query, filter.industry];
      }
      if (before?.hasHired !== applied.hasHired) element.open = !applied.hasHired;
      if (before?.markup !== made || before?.names !== applied.names) applySearch();
    },

    /** Forgets what was searched for, before somebody else signs in. */
    reset(): void {
      Object.assign(filter, EVERYTHING);
      applied = undefined;
    },

    chooseGroup: (group: string): void => narrow({ group }),

    showMore(): void {
      filter.visibleLimit += STEP;
      applySearch();
    },
  };
}
