// What people enter must arrive as they entered it. Some browsers change it without a word.

import { readAmount } from '../common/amounts.js';

/** What comes into a field all at once, so that nobody sees letter by letter what becomes of it. */
const AT_ONCE: ReadonlySet<string> = new Set(['insertFromPaste', 'insertFromDrop']);
/** A phone's keyboard pastes and takes dictation as if somebody typed. Nobody types more than a word. */
const LONGEST_WORD = 40;

const comesAtOnce = ({ inputType, data }: InputEvent): boolean =>
  AT_ONCE.has(inputType) || (data ?? '').length > LONGEST_WORD;

/**
 * Chromium and Safari cut what is pasted into a field to the length that it takes. Whoever pastes the
 * minutes of a meeting would lose their end. Here all of it goes in; a form that is submitted with it is
 * refused by the browser, which says by how much the text is too long.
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

const isNumberField = (target: unknown): target is HTMLInputElement =>
  target instanceof HTMLInputElement && target.type === 'number';

/** What stood in a number field when somebody typed its last comma. */
const beforeComma = new WeakMap<HTMLInputElement, string>();

/**
 * A browser in English drops the commas of a number field, and "12,50" becomes 1250. While somebody types,
 * the comma may still turn out to belong to 12,500.
 */
function noteComma({ target: field, inputType, data }: InputEvent): void {
  if (!isNumberField(field)) return;
  if (data === ',') beforeComma.set(field, field.value);
  // Whoever deletes something has seen what became of the comma.
  else if (inputType !== 'insertText') beforeComma.delete(field);
}

/** Puts a decimal point where a comma was dropped, unless whole thousands follow it. */
function readComma({ target: field }: Event): void {
  if (!isNumberField(field)) return;
  const before = beforeComma.get(field) ?? '.';
  beforeComma.delete(field);
  const decimals = field.value.slice(before.length);
  if (!/^-?\d*$/.test(before) || !field.value.startsWith(before)) return;
  const areThousands = decimals.length === 3 && Number(before) !== 0;
  if (/^\d+$/.test(decimals) && !areThousands) field.value = `${before || '0'}.${decimals}`;
}

/** What is pasted is complete, so it can be put right at once. */
function readPasted({ target: field, inputType, data }: InputEvent): void {
  if (!isNumberField(field) || !AT_ONCE.has(inputType) || !data?.includes(',')) return;
  // Elsewhere "1,5" may be something else than a number, and "0,125" too.
  const [, lessThanOne] = /^\s*0?,(\d+)\s*$/.exec(data) ?? [];
  const number = lessThanOne
    ? `0.${lessThanOne}`
    : (readAmount(data) ?? readAmount(`${data} €`))?.digits;
  // The text goes in after this event.
  setTimeout(() => {
    const isAllOfIt = field.value === data.replace(/[^\d.]/g, '');
    if (!number || !isAllOfIt) return;
    field.value = number;
    field.dispatchEvent(new Event('input', { bubbles: true }));
  });
}

/**
 * Over a number that has the focus, the wheel would change the number instead of scrolling: a price of
 * 1299.00 becomes 1298.99 on the way to the "Save" button.
 */
function leaveNumberAlone({ target }: Event): void {
  if (isNumberField(target) && target === document.activeElement) target.blur();
}

export function guardTypedValues(): void {
  addEventListener('beforeinput', letWholeTextIn, true);
  addEventListener('beforeinput', noteComma, true);
  addEventListener('beforeinput', readPasted, true);
  addEventListener('change', readComma, true);
  addEventListener('wheel', leaveNumberAlone, { capture: true, passive: true });
}
