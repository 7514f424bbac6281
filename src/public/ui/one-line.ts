// Titles in a field that shows them whole. An `input` cuts off what doesn't fit, and on a phone that is where two titles
// differ: in an amount or a year. A `textarea` grows with its text, and here it takes one line as an `input` does.
//
//   <textarea class="one-line" name="title" rows="2" maxlength="140" required></textarea>
//
// Browsers that can't make it grow show the two rows.

import { hasKeyboard } from './keyboard.js';
import { refuseTooLong } from './typing.js';

function fieldOf({ target }: Event): HTMLTextAreaElement | undefined {
  const isOne = target instanceof HTMLTextAreaElement && target.matches('.one-line');
  return isOne ? target : undefined;
}

/**
 * From now on, Enter sends the form of such a field, and pasted lines become one. On a touch screen that key only puts
 * the keyboard away: in an `input` it leads to the next field, so nobody there expects a half-filled form to be sent.
 */
export function keepOnOneLine(): void {
  addEventListener('beforeinput', (event) => {
    if (event.inputType !== 'insertLineBreak' && event.inputType !== 'insertParagraph') return;
    const field = fieldOf(event);
    if (!field) return;
    event.preventDefault();
    if (hasKeyboard())
      field.form?.querySelector<HTMLButtonElement>('button:not([type="button"])')?.click();
    else field.blur();
  });
  addEventListener(
    'input',
    (event) => {
      const field = fieldOf(event);
      if (!field || !/[\r\n]/.test(field.value)) return;
      const { selectionStart } = field;
      // Each break is one character, so the caret stays where it is.
      field.value = field.value.replace(/[\r\n]/g, ' ');
      field.setSelectionRange(selectionStart, selectionStart);
      // Browsers measure only what somebody has typed or pasted. The limit comes back after this event
      // (`typed-values.ts`).
      setTimeout(refuseTooLong, 0, field);
    },
    true,
  );
}
