// The account in the page's top bar.

import { byId } from '../../ui/elements.js';
import type { Session } from './session.js';

/** Makes the function that shows the signed-in account, and wires its button. */
export function createAccountControls(session: Session, press: () => void): () => void {
  const button = byId('accountButton', HTMLButtonElement);
  const label = byId('accountLabel', HTMLElement);
  button.addEventListener('click', press);

  return () => {
    const { user, organizations } = session;
    const active = session.active();
    label.hidden = !user;
    if (!user) {
      label.textContent = '';
      label.title = '';
      button.textContent = 'Sign in / Register';
      button.setAttribute('aria-label', 'Register or sign in');
      return;
    }
    const { displayName } = user;
    const position = active?.positionTitle || active?.role;
    label.textContent = position ? `${displayName} · ${position}` : displayName;
    label.title = `${displayName} · ${active?.name ?? 'No organization selected'}`;
    button.textContent = `Organizations (${organizations.length}) · ${displayName}`;
    button.setAttribute('aria-label', `Account, ${displayName}; switch organization`);
  };
}
