// The work coach, with what it needs of the page.

import { byId } from '../ui/elements.js';
import type { Page } from '../ui/page.js';
import type { CoachObservation } from '../workforce/vesk-context-coach.js';
import type { ContextHUD } from '../workforce/vesk-context-hud.js';
import type { PageModules } from './modules.js';

const LOAD_AFTER_MS = 1500;

/**
 * The coach knows the whole AI directory, and nobody needs it before they edit something. So it
 * loads once the page has started, or when there is something to observe already.
 */
export function createCoach(page: Page): NonNullable<PageModules['coach']> {
  const editor = byId('itemDialog', HTMLDialogElement);
  let panel: ContextHUD | undefined;
  /** What happened last while the coach was loading. */
  let missed: { readonly observation: CoachObservation; readonly inEditor: boolean } | undefined;

  async function load(): Promise<void> {
    // Without its coach the page works as well; the next observation tries again.
    const coach = await import('../workforce/vesk-context-hud.js').catch(() => null);
    if (!coach || panel) return;
    panel = coach.mountVESKContextHUD({
      getContext() {
        const user = page.account()?.user;
        const workspace = page.workspace();
        if (!user || !workspace) return null;
        return {
          organizationId: workspace.id,
          organizationName: workspace.name,
          userId: user.id,
          memberRole: page.role(),
        };
      },
      request: async (path, method, body) => page.account()?.request(path, method, body),
      notify: page.toast,
    });
    // Advice on an editor that has been closed since would come too late.
    if (missed?.inEditor === editor.open) panel.observe(missed.observation);
    missed = undefined;
  }

  addEventListener('load', () => setTimeout(() => void load(), LOAD_AFTER_MS));

  return {
    observe(observation) {
      if (panel) panel.observe(observation);
      else {
        missed = { observation, inEditor: editor.open };
        void load();
      }
    },
    render: () => panel?.render(),
    clear() {
      missed = undefined;
      panel?.clear();
    },
  };
}
