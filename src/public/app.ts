// The page starts in three steps, so that it starts as fast however much it can do: the sign-in
// first, the workspace while the member signs in, and each of `modules` when it is first needed.
// A further module is one line among them.

import { setupAccounts } from './accounts/account-ui.js';
import { createModules, type PageModules } from './app/modules.js';
import { restartPage, startIsComplete } from './app/start-guard.js';
import { createStatusLine } from './app/status-line.js';
import type { WorkspacePage } from './app/workspace-page.js';
import { byId } from './ui/elements.js';

const handOut = async () => (await openWorkspace()).handOut();

const modules: PageModules = createModules(handOut, {
  messenger: async (given) =>
    (await import('./messenger/wovent-messenger.js')).createWoventMessenger(given),
  vault: async (given) => (await import('./vault/private-vault-ui.js')).makePrivateVaultUI(given),
  documentControl: async (given) =>
    (await import('./documents/document-control.js')).makeDocumentControl(given),
  templateLibrary: async (given) =>
    (await import('./documents/template-library.js')).makeTemplateLibrary({
      ...given,
      documentControl: await modules.load('documentControl'),
    }),
  workTools: async (given) =>
    (await import('./documents/workspace-tools.js')).makeWorkspaceTools(given),
  templateActions: async (given) =>
    (await import('./app/template-actions.js')).createTemplateActions(
      given.page,
      modules,
      given.editor,
    ),
  printing: () => import('./app/editor/printing.js'),
  reviewHeldEdits: async ({ page, store }) =>
    (await import('./app/held-edits.js')).createHeldEdits(page, store),
  coach: async (given) =>
    (await import('./workforce/vesk-context-hud.js')).mountVESKContextHUD(given),
});

const toast = createStatusLine();
let opening: Promise<WorkspacePage> | undefined;
let opened: WorkspacePage | undefined;

function openWorkspace(): Promise<WorkspacePage> {
  document.head.append(byId('workspaceFiles', HTMLTemplateElement).content);
  opening ??= import('./app/workspace-page.js').then(({ createWorkspacePage }) => {
    opened = createWorkspacePage(account, modules, toast);
    startIsComplete();
    return opened;
  });
  return opening;
}

const account = setupAccounts({
  ready: () => openWorkspace().catch(restartPage),
  onOrganizations: (organizations) => opened?.onOrganizations(organizations),
  workspace: () => opened?.workspace() ?? null,
  notify: toast,
});
// A failure is dealt with at the sign-in: a restart now would wipe what the member is typing.
addEventListener('load', () => void openWorkspace().catch(console.error));
