// Amounts arrive as people write them: "12,50", "1.250", "1.250,50 €". A number field takes every point for a
// decimal one, and in some languages drops the commas.

import { readAmount } from '../common/amounts.js';
import { hasPointsInThousands } from '../common/number-signs.js';

const isNumberField = (target: unknown): target is HTMLInputElement =>
  target instanceof HTMLInputElement && target.type === 'number';

/** Typing a digit, and the Enter key that submits the form. */
const GOES_ON: ReadonlySet<string> = new Set(['insertText', 'insertLineBreak']);

/** What stood in a number field when somebody typed its last comma, and what stands there since. */
const commas = new WeakMap<HTMLInputElement, { readonly before: string; readonly now: string }>();

/**
 * Chromium in English drops the commas of a number field, and "12,50" becomes 1250. While somebody types, the
 * comma may still turn out to belong to 12,500.
 */
function noteComma({ target: field, inputType, data }: InputEvent): void {
  if (!isNumberField(field)) return;
  if (data === ',') commas.set(field, { before: field.value, now: field.value });
  // Whoever deletes something has seen what became of the comma, and what is pasted has its own.
  else if (!GOES_ON.has(inputType) || (data ?? '').length > 1) commas.delete(field);
}

/** A number that doesn't go on from the comma is another one: somebody has selected all and begun anew. */
function followComma({ target: field }: Event): void {
  if (!isNumberField(field)) return;
  const comma = commas.get(field);
  if (!comma) return;
  const { value } = field;
  const goesOn = value.startsWith(comma.now) && value.length > comma.now.length;
  if (goesOn) commas.set(field, { ...comma, now: value });
  else commas.delete(field);
}

function enter(field: HTMLInputElement, number: string): void {
  field.value = number;
  field.dispatchEvent(new Event('input', { bubbles: true }));
}

/** A whole number, or the beginning of "1.250.000,50", of whose points the browser keeps the first. */
const WHOLE = /^-?\d*(?:\.(?:\d{3})+)?$/;

/** Puts a decimal point where a comma was dropped, unless whole thousands follow it. */
function readComma({ target: field }: Event): void {
  if (!isNumberField(field)) return;
  const before = commas.get(field)?.before;
  commas.delete(field);
  if (before === undefined || !WHOLE.test(before) || !field.value.startsWith(before)) return;
  const decimals = field.value.slice(before.length);
  const areThousands = decimals.length === 3 && !before.includes('.') && Number(before) !== 0;
  if (!/^\d+$/.test(decimals) || areThousands) return;
  enter(field, `${before.replace('.', '') || '0'}.${decimals}`);
}

/** "12,50" over 1250 changes nothing for the browser, which then tells of no change when the form is sent. */
function readCommaOnEnter(event: InputEvent): void {
  if (event.inputType === 'insertLineBreak') readComma(event);
}

/** What a number field makes of "1.250" and "1.250.000". */
const THOUSANDS = /^-?[1-9]\d{0,2}\.(?:\d{3})+$/;

/** The fields in which the last sign between digits was typed as a point. */
const withPoint = new WeakSet<HTMLInputElement>();

function notePoint({ target: field, data }: InputEvent): void {
  if (!isNumberField(field)) return;
  if (data === '.') withPoint.add(field);
  else if (data === ',' || (data ?? '').length > 1) withPoint.delete(field);
}

/** To a number field every point is a decimal one, and the 1.250 € of a German family would become 1.25. */
function readPoint({ target: field }: Event): void {
  if (!isNumberField(field) || !withPoint.delete(field)) return;
  if (!hasPointsInThousands(navigator.language)) return;
  if (THOUSANDS.test(field.value)) enter(field, field.value.replace('.', ''));
}

/** The signs of a field that its member leaves unchanged belong to nothing that is typed there later. */
function forgetSigns({ target: field }: Event): void {
  if (!isNumberField(field)) return;
  commas.delete(field);
  withPoint.delete(field);
}

/** What is no part of a pasted number: a unit, "%", or a currency with its point, as in "kr.12,50". */
const NO_PART_OF_A_NUMBER = /[^-−\d.,'’()\s]+\.?/g;

const digitsOf = (text: string): string => text.replace(/\D/g, '');

/** What is pasted is complete, so it can be put right at once. */
function readPasted({ target: field, data, isComposing }: InputEvent): void {
  if (!isNumberField(field) || !data || data.length === 1 || isComposing) return;
  if (!data.includes(',') && !(data.includes('.') && hasPointsInThousands(navigator.language)))
    return;
  // ",5" is half of one.
  const text = data
    .replace(NO_PART_OF_A_NUMBER, '')
    .trim()
    .replace(/^-?(?=,)/, '$&0');
  const number = (readAmount(text) ?? readAmount(`${text} €`))?.digits;
  // The text goes in after this event.
  setTimeout(() => {
    const isAllOfIt = digitsOf(field.value) === digitsOf(data);
    // A German browser knows that "1,250" is little more than one.
    const isUnderstood = text.includes(',') && field.value === text.replace(',', '.');
    if (number && isAllOfIt && !isUnderstood) enter(field, number);
  });
}

/**
 * Over a number that has the focus, the wheel would change the number instead of scrolling: a price of
 * 1299.00 becomes 1298.99 on the way to the "Save" button.
 */
function leaveNumberAlone({ target }: Event): void {
  if (isNumberField(target) && target === document.activeElement) target.blur();
}

/** Watches over the number fields of all pages. */
export function guardTypedNumbers(): void {
  addEventListener('beforeinput', noteComma, true);
  addEventListener('beforeinput', readCommaOnEnter, true);
  addEventListener('beforeinput', notePoint, true);
  addEventListener('beforeinput', readPasted, true);
  addEventListener('input', followComma, true);
  addEventListener('change', readComma, true);
  addEventListener('change', readPoint, true);
  addEventListener('focusout', readComma, true);
  addEventListener('focusout', forgetSigns, true);
  addEventListener('wheel', leaveNumberAlone, { capture: true, passive: true });
}
