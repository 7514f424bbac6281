// The controls that stand in the page's frame at all times.

import { setupWhatsAppComposer } from '../accounts/whatsapp-compose.js';
import { byId } from '../ui/elements.js';
import type { Page } from '../ui/page.js';
import { notInThisVersion, type PageModules } from './modules.js';

function composeEmail(page: Page): void {
  const subject = `${page.workspace()?.name ?? 'Wovent'} — collaboration`;
  const body = 'Sent from Wovent\n\n';
  location.assign(
    `mailto:?subject=${encodeURIComponent(subject)}&body=${encodeURIComponent(body)}`,
  );
}

export function wireFixedControls(page: Page, modules: PageModules): void {
  const onClick = (id: string, action: () => unknown): void =>
    byId(id, HTMLButtonElement).addEventListener('click', action);

  onClick('createWorkspace', () => page.account()?.openOrg('create'));
  onClick('checkSync', () => page.syncNow());
  onClick('emailButton', () => composeEmail(page));
  if (!modules.has('assistant')) {
    onClick('assistantButton', () => page.toast(notInThisVersion('VESK assistant')));
  }
  setupWhatsAppComposer({ workspace: page.workspace, notify: page.toast });
}
