// The compact layout of the workspace page: a floating rail, a tools panel and a dock over the
// work. It moves the page's controls instead of copying them, so that each keeps its identity and
// whatever other modules attached to it.

import { html } from '../ui/markup.js';
import { append } from '../ui/render.js';

const RAIL = html`<header class="hud-rail" id="hudRail" aria-label="Wovent main controls">
  <button type="button" class="hud-brand" title="Wovent home" aria-label="Wovent home"></button>
  <span class="hud-status"><span class="sync-dot"></span>Local-first workspace</span>
  <span class="hud-actions"></span>
  <button
    type="button"
    class="round"
    title="Workspace tools"
    aria-label="Expand workspace tools"
    aria-expanded="false"
    aria-controls="hudTools"
    data-icon="tools"
    data-hud="tools"
  ></button>
  <button
    type="button"
    class="round"
    title="Hide HUD"
    aria-label="Hide HUD"
    data-icon="hide"
    data-hud="hide"
  ></button>
</header>`;

const TOOLS = html`<section class="hud-tools" id="hudTools" aria-label="Workspace tools" hidden>
  <header class="dialog-header">
    <h2>Workspace tools</h2>
    <button
      type="button"
      class="round"
      title="Close tools"
      aria-label="Close workspace tools"
      data-icon="close"
      data-hud="close-tools"
    ></button>
  </header>
</section>`;

const QUICK_PAGES = [
  { page: 'overview', icon: 'overview', label: 'Home' },
  { page: 'schedule', icon: 'event', label: 'Calendar' },
  { page: 'tasks', icon: 'task', label: 'Tasks' },
  { page: 'spreadsheets', icon: 'sheet', label: 'Sheets' },
] as const;

const DOCK = html`<nav class="hud-dock" id="hudDock" aria-label="Wovent collaboration HUD">
  <div class="hud-quick">
    ${QUICK_PAGES.map(
      ({ page, icon, label }) =>
        html`<button type="button" data-page="${page}" data-icon="${icon}">${label}</button>`,
    )}
    <button
      type="button"
      title="Expand collaboration tools"
      aria-expanded="false"
      aria-controls="hudDrawer"
      data-icon="more"
      data-hud="drawer"
    >
      More
    </button>
  </div>
  <div class="hud-drawer" id="hudDrawer" hidden></div>
</nav>`;

const RESTORE = html`<button type="button" class="hud-restore" id="hudRestore" data-hud="restore" hidden>
  Show Wovent HUD
</button>`;

const part = (selector: string): HTMLElement | null => document.querySelector(selector);

/** Rebuilds the page's frame once. A page that has no such frame is left as it is. */
function arrange(): void {
  const shell = part('#shell');
  const sidebar = part('#sidebar');
  const mainColumn = part('#mainColumn');
  const topbar = part('#topbar');
  if (!shell || !sidebar || !mainColumn || !topbar) return;

  for (const piece of [RAIL, TOOLS, DOCK, RESTORE]) append(shell, piece);
  const move = (selector: string, target: string) => {
    const moved = part(selector);
    if (moved) part(target)?.append(moved);
  };
  move('#brand', '.hud-brand');
  move('#topActions', '.hud-actions');
  move('#workspacePicker', '#hudTools');
  move('#syncBlock', '#hudTools');
  move('#sectionNavigation', '#hudDrawer');
  const heading = part('#pageHeading');
  if (heading) mainColumn.prepend(heading);
  // The keyboard and screen readers reach the navigation without going through all the work first.
  shell.append(mainColumn);
  for (const emptied of [sidebar, topbar, part('#quickNavigation')]) emptied?.remove();

  control();
  delete shell.dataset.arranging;
  shell.dataset.layout = 'hud';
}

function control(): void {
  const tools = part('#hudTools');
  const drawer = part('#hudDrawer');
  const toolsButton = part('[data-hud="tools"]');
  const drawerButton = part('[data-hud="drawer"]');
  const dock = part('#hudDock');
  const rail = part('#hudRail');
  const restore = part('#hudRestore');

  /** The button of a panel that closed behind a dialog. */
  let behindDialog: HTMLElement | null = null;

  const openPanel = (panel: HTMLElement | null, button: HTMLElement | null, open: boolean) => {
    // The focus must not vanish with the panel.
    if (!open && panel?.contains(document.activeElement)) button?.focus();
    if (!open && panel?.hidden === false && document.querySelector('dialog:modal')) {
      behindDialog = button;
    }
    if (panel) panel.hidden = !open;
    button?.setAttribute('aria-expanded', String(open));
  };
  const openTools = (open: boolean) => openPanel(tools, toolsButton, open);
  const openDrawer = (open: boolean) => {
    openPanel(drawer, drawerButton, open);
    dock?.toggleAttribute('data-expanded', open);
  };
  const closeBoth = () => {
    openTools(false);
    openDrawer(false);
  };
  const hideAll = (hidden: boolean) => {
    closeBoth();
    if (rail) rail.hidden = hidden;
    if (dock) dock.hidden = hidden;
    if (restore) restore.hidden = !hidden;
    (hidden ? restore : part('[data-hud="hide"]'))?.focus();
  };

  const actions: Readonly<Record<string, () => void>> = {
    tools: () => {
      openDrawer(false);
      openTools(tools?.hidden === true);
    },
    'close-tools': () => openTools(false),
    drawer: () => {
      openTools(false);
      openDrawer(drawer?.hidden === true);
    },
    hide: () => hideAll(true),
    restore: () => hideAll(false),
  };

  document.addEventListener('click', (event) => {
    const target = event.target instanceof Element ? event.target : null;
    const action = target?.closest<HTMLElement>('[data-hud]')?.dataset.hud;
    if (action) actions[action]?.();
    else if (target?.closest('.hud-brand')) {
      part('#hudDock [data-page="overview"]')?.click();
      closeBoth();
    } else if (target?.closest('#hudDrawer [data-page]')) openDrawer(false);
    else if (!target?.closest('#hudRail, #hudTools, #hudDock, #hudRestore')) closeBoth();
  });
  // A dialog gives the focus back to the control that opened it, which has gone with its panel.
  document.addEventListener(
    'close',
    ({ target }) => {
      const focused = document.activeElement;
      if (focused === document.body || (target instanceof Node && target.contains(focused))) {
        behindDialog?.focus();
      }
      behindDialog = null;
    },
    true,
  );
  // An open panel would cover what the keyboard has gone on to in the page.
  part('#mainColumn')?.addEventListener('focusin', closeBoth);
  document.addEventListener('keydown', (event) => {
    if (event.key === 'Escape') closeBoth();
  });
}

arrange();
