// What people enter must arrive as they entered it. Some browsers change it without a word.

import { guardTypedNumbers } from './typed-numbers.js';

/** What comes into a field all at once, so that nobody sees letter by letter what becomes of it. */
const AT_ONCE: ReadonlySet<string> = new Set(['insertFromPaste', 'insertFromDrop']);
/** A phone's keyboard pastes and takes dictation as if somebody typed. Nobody types more than a word. */
const LONGEST_WORD = 40;

const comesAtOnce = ({ inputType, data }: InputEvent): boolean =>
  AT_ONCE.has(inputType) || (data ?? '').length > LONGEST_WORD;

/**
 * Browsers cut what is pasted into a field to the length that it takes. Whoever pastes the minutes of a
 * meeting would lose their end. Here all of it goes in; a form that is submitted with it is refused by the
 * browser, which says by how much the text is too long.
 */
function letWholeTextIn(event: InputEvent): void {
  const field = event.target;
  if (!(field instanceof HTMLTextAreaElement || field instanceof HTMLInputElement)) return;
  const limit = field.getAttribute('maxlength');
  if (limit === null || !comesAtOnce(event)) return;
  field.removeAttribute('maxlength');
  // The text goes in after this event.
  setTimeout(() => field.setAttribute('maxlength', limit));
}

export function guardTypedValues(): void {
  addEventListener('beforeinput', letWholeTextIn, true);
  guardTypedNumbers();
}
