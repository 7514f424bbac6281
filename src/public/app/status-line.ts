// The line that tells for a moment what has just happened.

import { byId } from './elements.js';

const SHOWN_FOR_MS = 2400;

export function createStatusLine(): (message: string) => void {
  const line = byId('statusLine', HTMLParagraphElement);
  let clearing: ReturnType<typeof setTimeout> | undefined;

  const hide = () => {
    if (line.matches(':popover-open')) line.hidePopover();
    line.textContent = '';
  };

  return (message) => {
    clearTimeout(clearing);
    // Shown anew, it comes to lie above a dialog that was opened in the meantime.
    hide();
    line.showPopover();
    line.textContent = message;
    clearing = setTimeout(hide, SHOWN_FOR_MS);
  };
}
