// Asks for a sheet's name. The browser's own `prompt` doesn't exist in the desktop app's windows.

import { createDialog, lineWriter, onSubmit } from '../../../ui/dialogs.js';
import { html } from '../../../ui/markup.js';

interface NameQuestion {
  readonly title: string;
  readonly label: string;
  readonly proposal: string;
  readonly action: string;
  /** Gets the trimmed name, unless it is empty or the member cancels. The dialog shows its failure. */
  readonly onName: (name: string) => void;
  /** Runs once the dialog has closed and given the focus back. */
  readonly afterwards?: () => void;
}

export function createNameDialog() {
  const dialog = createDialog('sheetNameDialog', { emptiesOnClose: true });

  function ask({ title, label, proposal, action, onName, afterwards }: NameQuestion): void {
    dialog.fill(
      title,
      html`<form class="stack">
        <label class="field"><span>${label}</span><input value="${proposal}" autocomplete="off" autofocus /></label>
        <div class="actions">
          <p class="message error" role="alert"></p>
          <button type="button" class="quiet" data-dialog-action="close">Cancel</button>
          <button class="primary">${action}</button>
        </div>
      </form>`,
    );
    const input = dialog.part('input', HTMLInputElement);
    const say = lineWriter(dialog.part('[role="alert"]', HTMLElement));
    onSubmit(dialog.part('form', HTMLFormElement), say, async () => {
      const name = input.value.trim();
      if (name !== '') onName(name);
      dialog.close();
      if (name !== '') afterwards?.();
    });
    dialog.open();
    input.select();
  }

  return { ask, close: dialog.close };
}
