// Titles in a field that shows them whole. An `input` cuts off what doesn't fit, and on a phone that is where two titles
// differ: in an amount or a year. A `textarea` grows with its text, and here it takes one line as an `input` does.
//
//   <textarea class="one-line" name="title" rows="2" maxlength="140" required></textarea>
//
// Browsers that can't make it grow show the two rows.

import { refuseTooLong } from './typing.js';

function fieldOf({ target }: Event): HTMLTextAreaElement | undefined {
  const isOne = target instanceof HTMLTextAreaElement && target.matches('.one-line');
  return isOne ? target : undefined;
}

const onPhone = matchMedia('(pointer: coarse)');

/** Goes to the next control that can take the focus. */
function leave(field: HTMLTextAreaElement): void {
  const controls = [...(field.form?.elements ?? [])] as HTMLElement[];
  for (const next of controls.slice(controls.indexOf(field) + 1)) {
    next.focus();
    if (document.activeElement === next) return;
  }
}

/**
 * From now on, Enter does in such a field what it does in an `input`: it sends the form, and on a phone it leads to the next
 * field. Pasted lines become one.
 */
export function keepOnOneLine(): void {
  addEventListener('focusin', (event) => {
    const field = fieldOf(event);
    if (field) field.enterKeyHint = 'next';
  });
  addEventListener('beforeinput', (event) => {
    if (event.inputType !== 'insertLineBreak' && event.inputType !== 'insertParagraph') return;
    const field = fieldOf(event);
    if (!field) return;
    event.preventDefault();
    if (onPhone.matches) leave(field);
    else field.form?.querySelector<HTMLButtonElement>('button:not([type="button"])')?.click();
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
