// Asks for a sheet's name. The browser's own `prompt` doesn't exist in the desktop app's windows.

import { createDialog, lineWriter, onSubmit } from '../../ui/dialogs.js';
import { html } from '../../ui/markup.js';

interface NameQuestion {
  readonly title: string;
  readonly label: string;
  readonly proposal: string;
  readonly action: string;
  /** Gets the trimmed name, unless it is empty or the member cancels. The dialog shows its failure. */
  readonly onName: (name: string) => void;
}

export function createNameDialog() {
  const dialog = createDialog('sheetNameDialog', { emptiesOnClose: true });

  function ask({ title, label, proposal, action, onName }: NameQuestion): void {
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
      if (input.value.trim() !== '') onName(input.value.trim());
      dialog.close();
    });
    dialog.open();
    input.select();
  }

  return { ask, close: dialog.close };
}
