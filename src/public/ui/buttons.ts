import { whileActing } from './occupied.js';

/** Whatever does something when it is pressed. */
export const CONTROLS =
  'button, a[href], summary, label, input[type="checkbox"], input[type="radio"]';

/**
 * Gives the focus back to a button that was disabled, since a disabled one loses it and the keyboard would
 * start again at the top. A dialog that the button has opened gives it back when it closes. When the button
 * has gone with its page, the focus is at the beginning of the new one.
 */
function returnFocus(button: HTMLButtonElement): void {
  const dialog = [...document.querySelectorAll('dialog:modal')].at(-1);
  if (dialog && !dialog.contains(button)) {
    dialog.addEventListener('close', () => returnFocus(button), { once: true });
    return;
  }
  const focused = document.activeElement;
  // The focus stays for a moment in a dialog that has closed.
  if (focused !== document.body && focused?.checkVisibility()) return;
  // The member may have scrolled on and be reading elsewhere.
  button.focus({ preventScroll: true });
  if (document.activeElement !== button) {
    document.getElementById('view')?.focus({ preventScroll: true });
  }
}

/** Runs a button's action with the button disabled, so that a second press starts nothing. */
export async function whileDisabled<Result>(
  button: HTMLButtonElement,
  action: () => Promise<Result>,
): Promise<Result | undefined> {
  if (button.disabled) return undefined;
  const hadFocus = document.activeElement === button;
  button.disabled = true;
  button.ariaBusy = 'true';
  try {
    return await whileActing(action);
  } finally {
    button.disabled = false;
    button.ariaBusy = null;
    if (hadFocus) returnFocus(button);
  }
}

/** Nobody has read what a button says sooner than that. */
export const READING_MS = 600;

/**
 * Makes buttons that stand where others did a moment ago wait until they can have been read. A press that was
 * meant for those before, such as the second of a double click, must not decide anything.
 */
export function awaitReading(buttons: Iterable<HTMLButtonElement>): void {
  for (const button of buttons) {
    button.disabled = true;
    setTimeout(() => {
      button.disabled = false;
    }, READING_MS);
  }
}
