// The page's main view: which page is shown, and what it shows of the active workspace.

import { type EntityType, historyOf, itemsByType, type OperationLog } from '../log/core.js';
import { isMerge } from '../log/versions/edit-ids.js';
import { byId } from '../ui/elements.js';
import { NOT_LOADED } from '../ui/late-part.js';
import { createLongLists } from '../ui/long-list.js';
import { html } from '../ui/markup.js';
import type { LocalWorkspace, Page } from '../ui/page.js';
import { phoneQuery } from '../ui/phone.js';
import { append, type Drawing, type Piece } from '../ui/render.js';
import { rememberMember } from '../ui/same-member.js';
import { showWaiting } from '../ui/waiting.js';
import { namesOf } from '../workspace/last-writer.js';
import { writerIn } from '../workspace/versions.js';
import { dayOf } from './calendar-engine.js';
import { calendarView } from './calendar-ui.js';
import { renderHistory } from './cards.js';
import { byTimeOfDay } from './day-order.js';
import { MODULE_PAGES, type ModulePage } from './module-pages.js';
import { hasLoaded, type PageModules } from './modules.js';
import { renderOverview } from './overview.js';
import { createPageHistory } from './page-history.js';
import { PAGES } from './pages.js';
import { renewPage } from './renewal.js';
import { renderSection } from './section-page.js';
import { undatedEvents } from './undated-events.js';
import { createView } from './view.js';

const phone = phoneQuery();
/** The width at which the stylesheets arrange the overview in a single column. */
const narrow = matchMedia('(width < 68rem)');

/** How many cards a section shows at first, and how many more each time its end comes near. */
const CARDS = 100;

const SETUP: readonly Piece[] = [
  {
    key: 'setup',
    markup: html`<section class="panel stack">
      <h2>Set up your organization</h2>
      <p>Register, then create or join your workspace.</p>
    </section>`,
  },
];

const FAILED: readonly Piece[] = [
  { key: 'notice', markup: html`<p class="empty">${NOT_LOADED}</p>` },
];

/** The pieces of one module. The prefix keeps their keys distinct from those of other modules. */
function piecesOf(drawing: Drawing, place: number): readonly Piece[] {
  if ('length' in drawing)
    return drawing.map(({ key, markup }) => ({ key: `${place}/${key}`, markup }));
  return [{ key: `${place}`, markup: html`<div class="stack">${drawing}</div>` }];
}

export interface Sections {
  /** The key of the page that is shown. */
  current(): string;
  render(): void;
  setPage(key: string): void;
  /** Loads what the page lacks, now that the node answers again. */
  retry(): void;
}

export function createSections(
  page: Pick<Page, 'workspace' | 'account'>,
  options: {
    readonly modules: PageModules;
    /** Brings what surrounds the view up to date: the list of workspaces and the standing notices. */
    readonly renderFrame: () => void;
  },
): Sections {
  const { modules, renderFrame } = options;
  const element = byId('view', HTMLElement);
  const draw = createView(element);
  const lists = createLongLists();
  const failed = new Set<string>();
  let current = 'overview';
  let limit = CARDS;
  /** Whether the member and the organization are still those for whom the page was last drawn. */
  let isSameMember = (): boolean => false;
  /** Counts how often the member or the organization has changed. */
  let visits = 0;

  function pieces(workspace: LocalWorkspace): readonly Piece[] {
    const now = new Date();
    const today = dayOf(now);
    if (current === 'overview') {
      return renderOverview(workspace, page.account(), { now, isNarrow: narrow.matches });
    }
    if (current === 'schedule') {
      const events = byTimeOfDay(itemsByType(workspace.ops, 'event'));
      const undated = undatedEvents(events, today);
      return [
        { key: current, markup: calendarView(events) },
        ...(undated ? [{ key: `${current}/undated`, markup: undated }] : []),
      ];
    }
    const drawn = MODULE_PAGES[current];
    if (!drawn) {
      const inOpenFolds = element.querySelectorAll<HTMLElement>(
        '.records[open], .records[open] [data-edit]',
      );
      const unfolded = new Set(Array.from(inOpenFolds, ({ dataset }) => dataset.id));
      const look = { today, isPhone: phone.matches, unfolded };
      return renderSection(workspace, current, limit, look, lists.draw);
    }
    if (hasLoaded(modules, drawn.needs)) return drawn.draw(modules, workspace).flatMap(piecesOf);
    return failed.has(current) ? FAILED : [];
  }

  function render(): void {
    const workspace = page.workspace();
    if (!isSameMember()) {
      isSameMember = rememberMember(page);
      visits += 1;
      lists.reset();
      for (const module of modules.loaded()) module.reset?.();
    }
    renderFrame();
    draw(workspace ? pieces(workspace) : SETUP, `${visits}/${current}`);
    if (!workspace) return;
    lists.afterDraw();
    for (const more of element.querySelectorAll('[data-more]')) nearEnd.observe(more);
    element.querySelectorAll('[data-history][open]').forEach(drawHistory);
    for (const name of MODULE_PAGES[current]?.needs ?? []) modules[name]?.afterDraw?.();
    // Needed on every page, because a meeting continues while the member looks at other pages.
    modules.messenger?.attachMedia();
    modules.coach?.render();
  }

  async function open(key: string, { needs, opened }: ModulePage): Promise<void> {
    if (!hasLoaded(modules, needs)) {
      await showWaiting(Promise.all(needs.map(modules.load))).catch(() => failed.add(key));
      if (current !== key) return;
      render();
    }
    if (hasLoaded(modules, needs)) await opened?.(modules);
  }

  function setPage(key: string): void {
    const next = PAGES.has(key) ? key : 'overview';
    // First, since the browser notes with each step how far it is scrolled.
    noteStep(next);
    if (next !== current) {
      // A sheet's field is written when it loses the focus. Of one that is removed, only Chromium says so.
      if (element.contains(document.activeElement)) element.focus({ preventScroll: true });
      limit = CARDS;
      // The coach's panel follows to the next page, but folded: its advice is about other work.
      element.querySelector('.coach > details')?.removeAttribute('open');
      scrollTo({ top: 0, behavior: 'instant' });
      // Not for a press within the page, such as one on a day, whose effect would be gone.
      void renewPage();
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
    failed.delete(next);
    render();
    const drawn = MODULE_PAGES[next];
    if (drawn) void open(next, drawn);
  }

  function retry(): void {
    const drawn = MODULE_PAGES[current];
    if (failed.delete(current) && drawn) void open(current, drawn);
  }

  const noteStep = createPageHistory(current, setPage);

  const nearEnd = new IntersectionObserver(
    (entries) => {
      if (!entries.some(({ isIntersecting }) => isIntersecting)) return;
      nearEnd.disconnect();
      limit += CARDS;
      render();
    },
    { rootMargin: '1500px' },
  );

  /** How many changes each history had when it was drawn. */
  const histories = new WeakMap<Element, number>();

  /** Names the writers beside their devices. The node may have to be asked for them, so they can come later. */
  async function nameWriters(
    history: Element,
    workspace: LocalWorkspace,
    changes: OperationLog,
  ): Promise<void> {
    const headings = history.querySelectorAll('.history b');
    const writers = changes
      .slice(-headings.length)
      .reverse()
      .map((edit) => (isMerge(edit) ? '' : writerIn(workspace, edit)));
    const names = await namesOf(page.account(), workspace.id, writers);
    for (const [index, name] of names.entries()) {
      if (name) headings[index]?.append(` · ${name}`);
    }
  }

  /** A history is drawn while it is open: most never are, and they can be long. */
  function drawHistory(fold: unknown): void {
    if (!(fold instanceof HTMLDetailsElement) || !fold.open) return;
    const { history: type, id } = fold.dataset;
    const workspace = page.workspace();
    if (!workspace || type === undefined || id === undefined) return;
    const changes = historyOf(workspace.ops)(type as EntityType, id);
    if (histories.get(fold) === changes.length) return;
    histories.set(fold, changes.length);
    fold.querySelector('.history')?.remove();
    append(fold, renderHistory(changes));
    void nameWriters(fold, workspace, changes);
  }
  element.addEventListener(
    'toggle',
    ({ target }) => {
      drawHistory(target);
      if (target instanceof Element && target.matches('.records')) render();
    },
    true,
  );
  for (const width of [phone, narrow]) width.addEventListener('change', render);

  return { current: () => current, render, setPage, retry };
}
