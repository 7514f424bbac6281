// The fields of the item editor: which of them a type of record has, and what they hold.

import { cutText, textOf } from '../../common/text.js';
import { byId } from '../../ui/elements.js';
import { shownInField } from '../../ui/field-text.js';

export type ItemValues = Readonly<Record<string, string>>;

const LONGEST_UNIT = 40;
const LARGEST_QUANTITY = 1_000_000;
const LARGEST_COST = 100_000_000;

const isPurchase = (type: string): boolean => type === 'shopping' || type === 'expense';

const GROUPS: Readonly<Record<string, (type: string) => boolean>> = {
  itemDateGroup: (type) => !['note', 'equipment', 'member'].includes(type),
  itemTimeGroup: (type) => type === 'event',
  itemStatusGroup: (type) => !['note', 'event', 'member'].includes(type),
  itemPurchaseGroup: isPurchase,
};

const TELL_THEM = 'Nobody is notified: tell them yourself.';

/** What somebody who adds such a record would otherwise expect in vain. */
const HINTS: ReadonlyMap<string, string> = new Map([
  ['task', TELL_THEM],
  ['event', TELL_THEM],
  ['approval', TELL_THEM],
  ['expense', 'All members can read this. Keep wages in “Protected Records”.'],
]);

/** Also for old roles, since they can be deleted here. */
const ROLE_HINT = 'This changes nobody’s access.';

interface ItemForm {
  /** Shows a record's values in the fields that its type has. */
  fill(type: string, values: Readonly<Record<string, unknown>>): void;
  /** Puts typed texts into the fields. */
  write(typed: ItemValues): void;
  /** Shows the fields for reading only. */
  setReadOnly(isReadOnly: boolean): void;
  labelOf(name: string): string;
  /** A field's text as the members read it. */
  shownAs(name: string, text: string): string;
  focus(name: string): void;
  /** The fields' values in the form in which a record stores them. */
  read(): ItemValues;
  /** The fields' values exactly as they were typed. */
  readTyped(): ItemValues;
}

/** Whether the editor accepts the numbers of a purchase. */
export const isSoundPurchase = ({ quantity, estimatedCost }: ItemValues): boolean =>
  quantity === undefined ||
  estimatedCost === undefined ||
  (Number(quantity) >= 0 &&
    Number(quantity) <= LARGEST_QUANTITY &&
    Number(estimatedCost) >= 0 &&
    Number(estimatedCost) <= LARGEST_COST);

const INITIAL: ItemValues = { status: 'open', quantity: '1', unit: 'each', estimatedCost: '0' };

const NAMES = [
  'title',
  'date',
  'time',
  'owner',
  'body',
  'status',
  'quantity',
  'unit',
  'estimatedCost',
];

/** A record's fields as texts. Not every one of them can be shown by the form. */
export const itemTexts = (values: Readonly<Record<string, unknown>>): ItemValues =>
  Object.fromEntries(NAMES.map((name) => [name, textOf(values[name] ?? INITIAL[name])]));

/** Typed texts in the form in which a record stores them. */
export function storedForm(typed: ItemValues): ItemValues {
  const { title = '', owner = '', body = '', quantity, unit = '', estimatedCost } = typed;
  const values = {
    ...typed,
    title: title.trim(),
    owner: owner.trim(),
    // As a field returns them.
    body: body.replace(/\r\n?/g, '\n'),
  };
  if (quantity === undefined || estimatedCost === undefined) return values;
  return {
    ...values,
    quantity: String(Number(quantity)),
    estimatedCost: String(Number(estimatedCost)),
    unit: cutText(unit.trim(), LONGEST_UNIT) || 'each',
  };
}

export function createItemForm(): ItemForm {
  const fields = {
    title: byId('itemTitle', HTMLTextAreaElement),
    date: byId('itemDate', HTMLInputElement),
    time: byId('itemTime', HTMLInputElement),
    owner: byId('itemOwner', HTMLInputElement),
    body: byId('itemBody', HTMLTextAreaElement),
    status: byId('itemStatus', HTMLSelectElement),
  };
  const purchase = {
    quantity: byId('itemQuantity', HTMLInputElement),
    unit: byId('itemUnit', HTMLInputElement),
    estimatedCost: byId('itemCost', HTMLInputElement),
  };
  const controls: Readonly<
    Record<string, HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement>
  > = { ...fields, ...purchase };
  const texts = [fields.title, fields.owner, fields.body, purchase.unit];
  const limits = new Map(texts.map((field) => [field, field.maxLength]));
  const recordId = byId('itemId', HTMLInputElement);
  const hint = byId('itemHint', HTMLElement);
  let shownType = '';

  /**
   * A template or a program may have stored a longer text than a field takes. The browser would then let
   * nobody add a word to it, or save a shorter one. What is too long to be shared is refused anyway.
   */
  function makeRoom(): void {
    for (const [field, limit] of limits) {
      if (field.value.length > limit) field.removeAttribute('maxlength');
      else field.maxLength = limit;
    }
  }

  function readTyped(): ItemValues {
    const shown = isPurchase(shownType) ? { ...fields, ...purchase } : fields;
    return Object.fromEntries(Object.entries(shown).map(([name, { value }]) => [name, value]));
  }

  return {
    fill(type, values) {
      shownType = type;
      for (const [id, belongs] of Object.entries(GROUPS)) {
        const group = byId(id, HTMLElement);
        group.hidden = !belongs(type);
        // A field that nobody sees must not keep the form from being saved.
        for (const control of group.querySelectorAll<HTMLInputElement>('input, select')) {
          control.disabled = group.hidden;
        }
      }
      const isNew = recordId.value === '';
      hint.textContent = type === 'member' ? ROLE_HINT : (isNew && HINTS.get(type)) || '';
      hint.hidden = hint.textContent === '';
      // To Safari a half-entered date is the same as none, and would stay when none is written over it.
      for (const field of [fields.date, fields.time]) {
        const { type: kind } = field;
        field.type = 'text';
        field.type = kind;
      }
      this.write(itemTexts(values));
    },
    write(typed) {
      for (const [name, text] of Object.entries(typed)) {
        const control = controls[name];
        if (control) control.value = text;
      }
      makeRoom();
    },
    setReadOnly(isReadOnly) {
      hint.hidden ||= isReadOnly;
      for (const control of Object.values(controls)) {
        // A list can't be made read-only. Disabled texts could be neither scrolled nor copied.
        if (control instanceof HTMLSelectElement) control.disabled ||= isReadOnly;
        else control.readOnly = isReadOnly;
      }
    },
    labelOf: (name) => controls[name]?.labels?.[0]?.querySelector('span')?.textContent ?? name,
    shownAs(name, text) {
      const control = controls[name];
      if (!(control instanceof HTMLSelectElement)) return shownInField(control?.type ?? '', text);
      return [...control.options].find(({ value }) => value === text)?.text ?? text;
    },
    focus: (name) => controls[name]?.focus(),
    readTyped,
    read: () => storedForm(readTyped()),
  };
}
