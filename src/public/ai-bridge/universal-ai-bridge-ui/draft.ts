// What the member has entered on the page. Each key is also the id of its field.

export const newDraft = () => ({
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

export type Draft = ReturnType<typeof newDraft>;
export type FieldId = keyof Draft;

/** The name of the boxes that choose connections for a coordination. */
export const COORDINATION_BOX = 'bridgeVeskProvider';
/** The list of employees to whom a lesson can go. */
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

/** Takes a field's value into the draft, if it is one of the draft's. */
export function remember(draft: Draft, field: Field | null): void {
  if (!field || !Object.hasOwn(draft, field.id)) return;
  Object.assign(draft, { [field.id]: isBox(field) ? field.checked : field.value });
}

/** The draft as the page shows it now: a list shows a choice even where nobody made one. */
export function readFields(draft: Draft): Readonly<Draft> {
  for (const id of Object.keys(draft)) remember(draft, fieldOf(id));
  return { ...draft };
}

/** Sets draft and field together, because a redraw leaves a field as the member left it. */
export function setField<Id extends FieldId>(draft: Draft, id: Id, value: Draft[Id]): void {
  draft[id] = value;
  const field = fieldOf(id);
  if (!field) return;
  if (isBox(field)) field.checked = value === true;
  // Setting the same text again would move the caret.
  else if (field.value !== value) field.value = String(value);
}
