// What the member has entered on the page. Each key is also the id of its field.

export const newEntries = () => ({
  bridgeProvider: 'openai',
  bridgeModel: '',
  bridgeScope: 'personal',
  bridgeKey: '',
  bridgeShare: false,
  bridgeVesk: false,
  bridgeConnectConsent: false,
  bridgeConnection: '',
  bridgePurpose: 'general',
  bridgePrompt: '',
  bridgeTransfer: false,
  bridgeCorraDraft: false,
});

export type Entries = ReturnType<typeof newEntries>;
export type FieldId = keyof Entries;

/** The name of the checkboxes that choose the connections for a coordination. */
export const COORDINATION_BOX = 'bridgeVeskProvider';
/** The id of the list of employees who can be given a lesson. */
export const EMPLOYEE_FIELD = 'bridgeEmployee';

type Field = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

export const isField = (element: unknown): element is Field =>
  element instanceof HTMLInputElement ||
  element instanceof HTMLSelectElement ||
  element instanceof HTMLTextAreaElement;

const isBox = (field: Field): field is HTMLInputElement => field.type === 'checkbox';

export function fieldOf(id: string): Field | null {
  const element = document.getElementById(id);
  return isField(element) ? element : null;
}

/** Copies a field's value into the entries, if it is one of theirs. */
export function remember(entries: Entries, field: Field | null): void {
  if (!field || !Object.hasOwn(entries, field.id)) return;
  Object.assign(entries, { [field.id]: isBox(field) ? field.checked : field.value });
}

/**
 * The entries, updated from the fields: a list has a value even when the member chose nothing, and
 * causes no event for that.
 */
export function readFields(entries: Entries): Readonly<Entries> {
  for (const id of Object.keys(entries)) remember(entries, fieldOf(id));
  return { ...entries };
}

/**
 * Sets an entry and its field together, because a redraw keeps what the member entered in a field.
 */
export function setField<Id extends FieldId>(entries: Entries, id: Id, value: Entries[Id]): void {
  entries[id] = value;
  const field = fieldOf(id);
  if (!field) return;
  if (isBox(field)) field.checked = value === true;
  // Setting the same text again would move the caret.
  else if (field.value !== value) field.value = String(value);
}
