// The line that tells for a moment what has just happened.

import { byId } from '../ui/elements.js';
import type { Say } from '../ui/page.js';

const LEAST_MS = 2400;
/** For slow readers, since some messages also say what to do next. */
const MS_PER_CHARACTER = 60;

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
    clearTimeout(clearing);
    delete line.dataset.lasting;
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

  const coversPlaceOf = (target: EventTarget | null): boolean =>
    target instanceof Element &&
    target.getBoundingClientRect().top < line.getBoundingClientRect().bottom;

  // Whoever goes on has read it, and may look for what it covers. What `start-guard.ts` writes there isn't marked
  // and stays, since the page can't go on then.
  for (const type of ['click', 'input']) {
    document.addEventListener(
      type,
      ({ target }) => {
        if ('lasting' in line.dataset && (type === 'click' || coversPlaceOf(target))) hide();
      },
      true,
    );
  }

  return (message, outcome) => {
    clearTimeout(clearing);
    delete line.dataset.lasting;
    place();
    if (outcome === 'failure') line.dataset.icon = 'error';
    else delete line.dataset.icon;
    line.textContent = message;
    clearing = setTimeout(() => {
      line.dataset.lasting = '';
      clearing = setTimeout(hide, message.length * MS_PER_CHARACTER - LEAST_MS);
    }, LEAST_MS);
  };
}
