// The modules that draw some of the pages or help on others: what the page expects of each, and how
// it is loaded. Each is loaded and created once, when it is first needed.

import type { UniversalAIWorktools } from '../ai-bridge/universal-ai-bridge-ui.js';
import type { DocumentControl } from '../documents/document-control.js';
import type { TemplateLibrary } from '../documents/template-library.js';
import type { WorkTools } from '../documents/workspace-tools.js';
import type { WoventMessenger } from '../messenger/wovent-messenger.js';
import type { AIReporting } from '../reports/ai-reporting.js';
import { latePart } from '../ui/late-part.js';
import type { LocalWorkspace } from '../ui/page.js';
import type { Drawing } from '../ui/render.js';
import { stylesLoaded } from '../ui/styles.js';
import type { PrivateVaultUI } from '../vault/private-vault-ui.js';
import type { AILivePanel } from '../workforce/ai-live-panel.js';
import type { AIWorkforce } from '../workforce/ai-workforce.js';
import type { ContextHUD } from '../workforce/vesk-context-hud.js';
import type * as Printing from './editor/printing.js';
import { forgetPreloaded, renewPage } from './renewal.js';
import type { WaitingKind } from './waiting-edits.js';

/** What any module may offer besides its own operations. */
interface ModuleHooks {
  /** Called after every drawing of its page: the place to fill what it marked `data-keep`. */
  afterDraw?(): void;
  /** Called when the organization or the account has changed, before anything is drawn. */
  reset?(): void;
}

export interface ModuleTypes {
  readonly messenger: WoventMessenger;
  readonly documentControl: DocumentControl;
  readonly templateLibrary: TemplateLibrary;
  readonly templateActions: {
    /** The scout group's forms, which are shown above the library. Empty in any other workspace. */
    render(workspace: LocalWorkspace): Drawing;
    openTemplate(id: string): Promise<void>;
    exportTemplate(id: string): Promise<void>;
    printTemplate(id: string): void;
  };
  readonly workTools: WorkTools;
  readonly aiBridge: UniversalAIWorktools;
  readonly vault: PrivateVaultUI;
  readonly workforce: AIWorkforce;
  readonly livePanel: AILivePanel;
  readonly reports: AIReporting;
  readonly coach: ContextHUD;
  /** The voice assistant. It handles its own button, so the page calls only these hooks. */
  readonly assistant: ModuleHooks;
  readonly printing: Pick<typeof Printing, 'printItemRecord' | 'printDraft'>;
  /**
   * Opens the review of edits that wait on this device, by default of those that were held back after
   * a key change.
   */
  readonly reviewHeldEdits: (kind?: WaitingKind) => void;
  /** Asks the member about each text that two people have changed in two ways. */
  readonly reviewConflicts: () => Promise<void>;
}

export type ModuleName = keyof ModuleTypes;

type Module<Name extends ModuleName> = ModuleTypes[Name] & ModuleHooks;

export type Loaded<Names extends ModuleName = ModuleName> = {
  readonly [Name in Names]: Module<Name>;
};

/**
 * The modules that have been loaded so far, by their names, and the function that loads the others.
 */
export type PageModules = Partial<Loaded> & {
  load<Name extends ModuleName>(name: Name): Promise<Module<Name>>;
  loaded(): readonly ModuleHooks[];
};

export const hasLoaded = <Name extends ModuleName>(
  modules: PageModules,
  names: readonly Name[],
): modules is PageModules & Loaded<Name> => names.every((name) => name in modules);

/**
 * @param handOut resolves to the functions that each module is created with
 * @param loaders for each module, the function that imports and creates it
 */
export function createModules<Given extends Readonly<Record<string, unknown>>>(
  handOut: () => Promise<Given>,
  loaders: { readonly [Name in ModuleName]: (given: Given[Name]) => Promise<Module<Name>> },
): PageModules {
  const loading = new Map<ModuleName, Promise<ModuleHooks>>();
  const loaded: ModuleHooks[] = [];

  async function make(name: ModuleName): Promise<ModuleHooks> {
    const loader = loaders[name] as (given: unknown) => Promise<ModuleHooks>;
    try {
      const module = await latePart(handOut().then((given) => loader(given[name])));
      await stylesLoaded();
      Object.assign(modules, { [name]: module });
      loaded.push(module);
      return module;
    } catch (error) {
      loading.delete(name);
      // After an update, a new page can load it. Nobody has to read that this one couldn't.
      const isOutdated = await renewPage();
      // A button that needed it keeps the page until it hears of the failure.
      void renewPage();
      // The message about the failure advises a reload.
      if (isOutdated) forgetPreloaded();
      throw error;
    }
  }

  const modules: PageModules = {
    load<Name extends ModuleName>(name: Name) {
      if (!loading.has(name)) loading.set(name, make(name));
      return loading.get(name) as Promise<Module<Name>>;
    },
    loaded: () => loaded,
  };
  return modules;
}
