// The controls that the dialog's sections have in common.

import { html, type Markup } from '../markup.js';
import type { LinkedOrganization } from './snapshot.js';

/** A button that does one of the dialog's actions, on a record when it names one. */
export const actionButton = (
  action: string,
  label: string,
  { id = '', tone = '' }: { readonly id?: string; readonly tone?: 'primary' | 'danger' | '' } = {},
): Markup =>
  html`<button type="button" class="${tone}" data-hierarchy="${action}" data-id="${id}">${label}</button>`;

/** The button that sends a form, which is then the action's to read. */
export const submitButton = (action: string, label: string): Markup =>
  html`<button data-hierarchy="${action}">${label}</button>`;

/** A choice that writes the chosen entry's id into a field, where any other id can be typed as well. */
export const fillingChoice = (
  field: string,
  label: string,
  options: readonly LinkedOrganization[],
): Markup =>
  html`<select data-fills="${field}" aria-label="${label}">
    <option value="">${label}</option>
    ${options.map(({ id, name }) => html`<option value="${id}">${name}</option>`)}
  </select>`;

/** Keeps such a choice and its field in step, whichever of the two was changed. */
export function followChoice(target: EventTarget | null): void {
  if (target instanceof HTMLSelectElement && target.dataset.fills) {
    const field = target.form?.elements.namedItem(target.dataset.fills);
    if (field instanceof HTMLInputElement) field.value = target.value;
  } else if (target instanceof HTMLInputElement) {
    const choice = target.form?.querySelector<HTMLSelectElement>(`[data-fills="${target.name}"]`);
    if (!choice) return;
    choice.value = target.value.trim();
    if (choice.selectedIndex < 0) choice.selectedIndex = 0;
  }
}
