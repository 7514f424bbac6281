// The pages that modules draw: what each needs, what it shows, and what happens when it opens.

import type { LocalWorkspace } from '../ui/page.js';
import type { Drawing } from '../ui/render.js';
import type { Loaded, ModuleName } from './modules.js';

export interface ModulePage<Name extends ModuleName = ModuleName> {
  /** The modules that have to be loaded before the page can be drawn. */
  readonly needs: readonly Name[];
  readonly draw: (modules: Loaded<NoInfer<Name>>, workspace: LocalWorkspace) => readonly Drawing[];
  /** Called when the member opens the page. The modules report their own failures. */
  readonly opened?: (modules: Loaded<NoInfer<Name>>) => unknown;
}

/** Only gives a page its type, by which it can use the modules that it `needs` and no others. */
const modulePage = <Name extends ModuleName>(page: ModulePage<Name>): ModulePage => page;

export const MODULE_PAGES: Readonly<Record<string, ModulePage>> = {
  documents: modulePage({
    needs: ['documentControl'],
    draw: ({ documentControl }) => [documentControl.summary()],
    opened: ({ documentControl }) => documentControl.refresh(),
  }),
  templates: modulePage({
    needs: ['templateActions', 'templateLibrary'],
    draw: ({ templateActions, templateLibrary }, workspace) => [
      templateActions.render(workspace),
      templateLibrary.render(),
    ],
    opened: ({ templateLibrary }) => templateLibrary.refresh(),
  }),
  forms: modulePage({
    needs: ['workTools'],
    draw: ({ workTools }, workspace) => [workTools.forms(workspace)],
  }),
  spreadsheets: modulePage({
    needs: ['workTools'],
    draw: ({ workTools }, workspace) => [workTools.spreadsheet(workspace)],
  }),
  messenger: modulePage({
    needs: ['messenger'],
    draw: ({ messenger }) => [messenger.render()],
    opened: ({ messenger }) => messenger.onShow(),
  }),
  protected: modulePage({
    needs: ['vault'],
    draw: ({ vault }) => [vault.render()],
    opened: ({ vault }) => vault.refresh(),
  }),
  workforce: modulePage({
    needs: ['workforce', 'livePanel'],
    draw: ({ workforce, livePanel }, workspace) => [
      workforce.render(workspace),
      livePanel.render(workspace),
    ],
    opened: ({ workforce }) => workforce.refreshRuntime(),
  }),
  aibridge: modulePage({
    needs: ['aiBridge'],
    draw: ({ aiBridge }, workspace) => [aiBridge.render(workspace)],
    opened: ({ aiBridge }) => aiBridge.refresh(),
  }),
  reporting: modulePage({
    // The live panel handles this page's button "Ask existing VESK".
    needs: ['reports', 'livePanel'],
    draw: ({ reports }) => [reports.render()],
  }),
};
