// The workspace page's composition root. The page starts in three steps, so that further features
// don't slow its start: first the sign-in, then the workspace (`app/workspace-page.ts`) while the
// member signs in, and each of `modules` when it is first needed. `app/callbacks.ts` makes the
// functions that the modules receive.

import { setupAccounts } from './accounts/account-ui.js';
import { createModules, type PageModules } from './app/modules.js';
import { restartPage, startIsComplete } from './app/start-guard.js';
import { createStatusLine } from './app/status-line.js';
import type { WorkspacePage } from './app/workspace-page.js';
import { guardDeliberateChoices } from './ui/deliberate-choice.js';
import { tellLateFailures } from './ui/dialogs.js';
import { guardDoublePresses } from './ui/double-press.js';
import { byId } from './ui/elements.js';
import { latePart } from './ui/late-part.js';
import { rememberAccount } from './ui/same-member.js';
import { guardTypedValues } from './ui/typed-values.js';

const handOut = async () => (await openWorkspace()).handOut();

const modules: PageModules = createModules(handOut, {
  async messenger(given) {
    const { createWoventMessenger } = await import('./messenger/wovent-messenger.js');
    return createWoventMessenger(given);
  },
  async documentControl(given) {
    const { makeDocumentControl } = await import('./documents/document-control.js');
    return makeDocumentControl(given);
  },
  async templateLibrary(given) {
    const [{ makeTemplateLibrary }, documentControl] = await Promise.all([
      import('./documents/template-library.js'),
      modules.load('documentControl'),
    ]);
    return makeTemplateLibrary({ ...given, documentControl });
  },
  async workTools(given) {
    const { makeWorkspaceTools } = await import('./documents/workspace-tools.js');
    return makeWorkspaceTools(given);
  },
  async aiBridge(given) {
    const [{ makeUniversalAIWorktools }, documentControl] = await Promise.all([
      import('./ai-bridge/universal-ai-bridge-ui.js'),
      modules.load('documentControl'),
      // The page shows at once what its member was writing there.
      import('./ui/drafts.js').then(({ findDrafts }) => findDrafts()),
    ]);
    return makeUniversalAIWorktools({ ...given, documentControl });
  },
  async vault(given) {
    const { makePrivateVaultUI } = await import('./vault/private-vault-ui.js');
    return makePrivateVaultUI(given);
  },
  async workforce(given) {
    const [{ makeAIWorkforce }, { WORKFORCE_PACKS }] = await Promise.all([
      import('./workforce/ai-workforce.js'),
      import('./packs/workforce-packs.js'),
    ]);
    return makeAIWorkforce({ ...given, packs: WORKFORCE_PACKS });
  },
  async livePanel(given) {
    const { makeAILivePanel } = await import('./workforce/ai-live-panel.js');
    return makeAILivePanel({
      ...given,
      makeMeshUI: async (callbacks) =>
        (await latePart(import('./mesh/mesh-ui.js'))).makeMeshUI(callbacks),
    });
  },
  async reports(given) {
    const { makeAIReporting } = await import('./reports/ai-reporting.js');
    return makeAIReporting(given);
  },
  async coach(given) {
    const { mountVESKContextHUD } = await import('./workforce/vesk-context-hud.js');
    return mountVESKContextHUD(given);
  },
  async assistant(given) {
    const { setupVESKVoiceHUD } = await import('./voice/vesk-voice-hud.js');
    return setupVESKVoiceHUD(given) ?? {};
  },

  // Parts of the page itself that most visits don't need, so they are loaded like the modules.
  async templateActions({ page, editor }) {
    const { createTemplateActions } = await import('./app/template-actions.js');
    return createTemplateActions(page, modules, editor);
  },
  async reviewHeldEdits({ page, ...edits }) {
    const { createHeldEdits } = await import('./app/held-edits-review.js');
    return createHeldEdits(page, edits);
  },
  async reviewConflicts({ page }) {
    const { createConflictReview } = await import('./app/conflict-review.js');
    return createConflictReview(page);
  },
  printing: () => import('./app/editor/printing.js'),
});

guardDoublePresses();
guardDeliberateChoices();
guardTypedValues();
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
  removeCopies: async () => (await openWorkspace()).removeCopies(),
});

let isSameMember = (): boolean => false;
document.addEventListener('close', () => (isSameMember = rememberAccount(() => account)), true);
// The next member to sign in has nothing to do with what fails in a dialog that the last one has closed. VESK's
// dialog says itself what its member still wants to hear, which isn't that closing it has stopped the voice.
tellLateFailures((failure, line) => {
  if (isSameMember() && !line.matches('[data-voice]')) toast(failure, 'failure');
});

// Loads the workspace while the member signs in. A failure restarts the page only after the sign-in
// (`ready` above), since a restart now would delete what the member is typing.
addEventListener('load', () => void openWorkspace().catch(console.error));
