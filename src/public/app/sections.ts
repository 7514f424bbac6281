// The page's main view: which page is shown, and what it shows of the active workspace.

import { type EntityType, historyOf, itemsByType } from '../log/core.js';
import { byId } from '../ui/elements.js';
import { html, type Markup } from '../ui/markup.js';
import type { LocalWorkspace, Page } from '../ui/page.js';
import { append } from '../ui/render.js';
import { calendarView } from './calendar-ui.js';
import { renderHistory } from './cards.js';
import { notInThisVersion, type PageModules } from './modules.js';
import { renderOverview } from './overview.js';
import { PAGES } from './pages.js';
import { renderSection } from './section-page.js';
import { createView, type Piece } from './view.js';

const FIELDS = 'input, select, textarea, [contenteditable]';
/** How many cards a section shows at first, and how many more each time its end comes near. */
const CARDS = 100;
/** How soon a redraw that found the member busy tries again. */
const RETRY_MS = 250;

const SETUP: readonly Piece[] = [
  {
    key: 'setup',
    markup: html`<section class="panel stack">
      <h2>Set up your organization</h2>
      <p>Register, then create or join your workspace.</p>
    </section>`,
  },
];

export interface Sections {
  /** The key of the page that is shown. */
  current(): string;
  render(): void;
  refresh(): void;
  setPage(key: string): void;
}

export function createSections(
  page: Pick<Page, 'workspace' | 'account'>,
  options: {
    readonly modules: PageModules;
    /** The templates page, which the page root puts together. */
    readonly renderTemplates: (workspace: LocalWorkspace) => readonly Piece[];
    /** Brings the list of workspaces up to date. */
    readonly renderSelector: () => void;
  },
): Sections {
  const { modules, renderTemplates, renderSelector } = options;
  const element = byId('view', HTMLElement);
  const draw = createView(element);
  let current = 'overview';
  let limit = CARDS;
  let waiting: ReturnType<typeof setTimeout> | undefined;

  /** A page that a module draws, or the sentence that says why there is none. */
  const drawn = (markup: Markup | undefined): readonly Piece[] => {
    const absent = () =>
      html`<p class="empty">${notInThisVersion(PAGES.get(current)?.title ?? '')}</p>`;
    return [{ key: current, markup: html`<div class="stack">${markup ?? absent()}</div>` }];
  };

  const views: Readonly<Record<string, (workspace: LocalWorkspace) => readonly Piece[]>> = {
    overview: (workspace) => renderOverview(workspace, page.account()),
    schedule: ({ ops }) => [{ key: current, markup: calendarView(itemsByType(ops, 'event')) }],
    templates: renderTemplates,
    forms: (workspace) => drawn(modules.workTools?.forms(workspace)),
    spreadsheets: (workspace) => drawn(modules.workTools?.spreadsheet(workspace)),
    documents: () => drawn(modules.documentControl?.summary()),
    messenger: () => drawn(modules.messenger?.render()),
    protected: () => drawn(modules.vault?.render()),
    aibridge: (workspace) => drawn(modules.aiBridge?.render(workspace)),
    reporting: (workspace) => drawn(modules.reports?.render(workspace)),
    workforce: (workspace) => {
      const panel = modules.livePanel?.render(workspace);
      const roster = modules.workforce?.render(workspace);
      return drawn(roster && html`${roster}${panel}`);
    },
  };

  /** What a module does when its page opens. Their failures are theirs to report. */
  const opened: Readonly<Record<string, () => unknown>> = {
    documents: async () => {
      await modules.documentControl?.refresh();
      if (current === 'documents') render();
    },
    messenger: () => modules.messenger?.onShow(),
    templates: () => modules.templateLibrary?.refresh?.(),
    protected: () => modules.vault?.refresh(),
    workforce: () => modules.workforce?.refreshRuntime(),
    aibridge: () => modules.aiBridge?.refresh(),
  };

  function render(): void {
    clearTimeout(waiting);
    renderSelector();
    const workspace = page.workspace();
    if (!workspace) {
      draw(SETUP);
      return;
    }
    draw((views[current] ?? ((active) => renderSection(active, current, limit)))(workspace));
    const more = element.querySelector('[data-more]');
    if (more) nearEnd.observe(more);
    modules.coach?.render();
  }

  /** Whether a new view would come between the member and what they are doing in this one. */
  const isBusy = (): boolean =>
    element.matches(':active') ||
    (element.contains(document.activeElement) && document.activeElement?.matches(FIELDS) === true);

  function refresh(): void {
    clearTimeout(waiting);
    if (isBusy()) waiting = setTimeout(refresh, RETRY_MS);
    else render();
  }

  function setPage(key: string): void {
    const next = PAGES.has(key) ? key : 'overview';
    if (next !== current) {
      limit = CARDS;
      scrollTo({ top: 0, behavior: 'instant' });
    }
    current = next;
    // The layout moves some of these buttons and adds others, so they are looked up each time.
    for (const button of document.querySelectorAll<HTMLElement>('[data-page]')) {
      const active = button.dataset.page === current;
      button.classList.toggle('active', active);
      if (active) button.setAttribute('aria-current', 'page');
      else button.removeAttribute('aria-current');
    }
    const { title = '', subtitle = '' } = PAGES.get(current) ?? {};
    byId('pageTitle', HTMLElement).textContent = title;
    byId('pageSubtitle', HTMLElement).textContent = subtitle;
    render();
    opened[current]?.();
  }

  const nearEnd = new IntersectionObserver(
    (entries) => {
      if (!entries.some(({ isIntersecting }) => isIntersecting)) return;
      nearEnd.disconnect();
      limit += CARDS;
      render();
    },
    { rootMargin: '1500px' },
  );

  // A history is drawn when somebody opens it: most never are, and they can be long.
  element.addEventListener(
    'toggle',
    ({ target }) => {
      if (!(target instanceof HTMLDetailsElement) || !target.open) return;
      const { history: type, id } = target.dataset;
      const workspace = page.workspace();
      if (!workspace || type === undefined || id === undefined) return;
      target.querySelector('.history')?.remove();
      append(target, renderHistory(historyOf(workspace.ops)(type as EntityType, id)));
    },
    true,
  );

  return { current: () => current, render, refresh, setPage };
}
