// The controls that the dialog's sections have in common.

import { timeMarkup } from '../../ui/device-time.js';
import { html, type Markup } from '../../ui/markup.js';
import type { Exchange, LinkedOrganization } from './snapshot.js';

/**
 * A button that does one of the dialog's actions, on a record when it names one. `thing` tells it from
 * those of other records to a screen reader.
 */
export const actionButton = (
  action: string,
  label: string,
  {
    id = '',
    tone = '',
    thing = '',
  }: {
    readonly id?: string;
    readonly tone?: 'primary' | 'danger' | '';
    readonly thing?: string;
  } = {},
): Markup =>
  html`<button type="button" class="${tone}" data-hierarchy="${action}" data-id="${id}" ${thing && html`aria-label="${label}: ${thing}"`}>${label}</button>`;

export const askedBy = ({ by, createdAt }: Exchange): Markup =>
  html`<span class="muted">${by && `· ${by} `}· ${timeMarkup(createdAt)}</span>`;

/** An organization's name, which is empty when it has been deleted. */
export const nameOf = (name: string): Markup => html`<b>${name || 'a deleted organization'}</b>`;

/** The submit button of a form. The action that it names reads the form's fields. */
export const submitButton = (action: string, label: string): Markup =>
  html`<button data-hierarchy="${action}">${label}</button>`;

/**
 * A list of known organizations above a field for an id. Choosing an organization fills in its id;
 * any other id can be typed.
 */
export const choiceOrId = ({
  name,
  choice,
  options,
  label,
  placeholder,
}: {
  readonly name: string;
  readonly choice: string;
  readonly options: readonly LinkedOrganization[];
  readonly label: string;
  readonly placeholder: string;
}): Markup =>
  html`<select data-fills="${name}" aria-label="${choice}">
      <option value="">${choice}</option>
      ${options.map((option) => html`<option value="${option.id}">${option.name}</option>`)}
    </select>
    <label class="field">
      <span>${label}</span>
      <input
        name="${name}"
        placeholder="${placeholder}"
        autocomplete="off"
        spellcheck="false"
        required
      />
    </label>`;

/** Updates the field after a change of the list, and the list after a change of the field. */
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
