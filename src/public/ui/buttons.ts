import { whileActing } from './occupied.js';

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
    // A disabled button loses the focus, and the keyboard would start again at the top.
    if (hadFocus && document.activeElement === document.body) button.focus();
  }
}
