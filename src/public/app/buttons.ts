/** Runs a button's action with the button disabled, so that a second press starts nothing. */
export async function whileDisabled(
  button: HTMLButtonElement,
  action: () => Promise<void>,
): Promise<void> {
  if (button.disabled) return;
  const hadFocus = document.activeElement === button;
  button.disabled = true;
  try {
    await action();
  } finally {
    button.disabled = false;
    // A disabled button loses the focus, and the keyboard would start again at the top.
    if (hadFocus && document.activeElement === document.body) button.focus();
  }
}
