// The controls that stand in the page's frame at all times.

import { setupWhatsAppComposer } from '../accounts/whatsapp-compose.js';
import { messageOf } from '../common/text.js';
import { whileDisabled } from '../ui/buttons.js';
import { byId } from '../ui/elements.js';
import { openEmail } from '../ui/leaving.js';
import type { Page } from '../ui/page.js';
import type { PageModules } from './modules.js';

function composeEmail(page: Page): void {
  const subject = `${page.workspace()?.name ?? 'Wovent'} — collaboration`;
  const body = 'Sent from Wovent\n\n';
  openEmail(`mailto:?subject=${encodeURIComponent(subject)}&body=${encodeURIComponent(body)}`);
}

export function wireFixedControls(page: Page, modules: PageModules): void {
  const onClick = (id: string, action: () => unknown): void =>
    byId(id, HTMLButtonElement).addEventListener('click', action);

  onClick('createWorkspace', () => page.account().openOrg('create'));
  onClick('checkSync', () => page.syncNow());
  onClick('emailButton', () => composeEmail(page));
  // The assistant serves its button itself; a press that comes before it has loaded is repeated.
  const assistantButton = byId('veskAssistantToggle', HTMLButtonElement);
  assistantButton.addEventListener('click', (event) => {
    if (modules.assistant) return;
    // It may listen already while its styles are still on their way, and would open now and close again.
    event.stopImmediatePropagation();
    whileDisabled(assistantButton, () => modules.load('assistant')).then(
      () => assistantButton.click(),
      (error: unknown) => page.toast(messageOf(error), 'failure'),
    );
  });
  setupWhatsAppComposer({ workspace: page.workspace, notify: page.toast });
}
