// Lets the member choose a file. The input stands outside the view: a redraw that replaced it while
// the device's dialog is open would lose the choice.

/** Ends the choice that is still open, for browsers that don't report a cancelled dialog. */
let abandon: (() => void) | undefined;

/**
 * Opens the device's file dialog, which browsers allow only during a click or key press. Completes
 * with null when the member cancels. `accept` lists extensions and media types as an input does.
 */
export function pickFile(accept = ''): Promise<File | null> {
  abandon?.();
  const input = Object.assign(document.createElement('input'), {
    type: 'file',
    accept,
    hidden: true,
  });
  document.body.append(input);
  return new Promise((resolve) => {
    const finish = (): void => {
      input.remove();
      resolve(input.files?.[0] ?? null);
    };
    abandon = finish;
    input.addEventListener('change', finish);
    input.addEventListener('cancel', finish);
    input.click();
  });
}
