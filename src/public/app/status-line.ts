// The line that tells for a moment what has just happened.

import { byId } from '../ui/elements.js';
import type { Say } from '../ui/page.js';

const SHOWN_FOR_MS = 2400;

export function createStatusLine(): Say {
  const line = byId('statusLine', HTMLParagraphElement);
  let clearing: ReturnType<typeof setTimeout> | undefined;

  /**
   * Shows the line above everything else. It is moved into the open dialog, if there is one,
   * because screen readers ignore what is behind it. Moving an element hides its popover, so it can
   * be shown again each time.
   */
  const place = () => {
    const dialog = [...document.querySelectorAll('dialog:modal')].at(-1);
    (dialog ?? document.body).prepend(line);
    line.showPopover();
  };

  const hide = () => {
    line.textContent = '';
    document.body.prepend(line);
  };

  // A dialog that closes takes the line with it, but the message still counts.
  document.addEventListener(
    'close',
    () => {
      if (line.textContent !== '') place();
    },
    true,
  );

  return (message, outcome) => {
    clearTimeout(clearing);
    place();
    if (outcome === 'failure') line.dataset.icon = 'error';
    else delete line.dataset.icon;
    line.textContent = message;
    clearing = setTimeout(hide, SHOWN_FOR_MS);
  };
}
