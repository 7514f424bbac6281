// What the workforce's sections and dialogs are put together from.

import { textOf } from '../../common/text.js';
import { html, type Markup, type MarkupValue } from '../../ui/markup.js';
import { readWork } from '../work-text.js';

export type Choice = readonly [value: string, label: string];

/** Choices under a heading of their own, in the same list. */
export interface ChoiceGroup {
  readonly heading: string;
  readonly choices: readonly Choice[];
}

export type Choices = readonly (Choice | ChoiceGroup)[];

const waitingBadge = (waiting: number): Markup | false =>
  waiting > 0 && html`<span class="badge number" data-tone="caution">${waiting} waiting</span>`;

export const heading = (title: string, subtitle: string, waiting = 0): Markup =>
  html`<div class="section-heading">
    <div class="spread"><h2>${title}</h2>${waitingBadge(waiting)}</div>
    <p class="muted introduction">${subtitle}</p>
  </div>`;

interface FoldedSection {
  readonly id: string;
  readonly title: string;
  readonly waiting?: number;
  readonly look?: string;
}

/** A section with nothing in it yet. */
export const emptySection = (id: string, title: string, sentence: string): Markup =>
  html`<section class="workforce-section" id="${id}" tabindex="-1">
    <div class="section-heading"><h2>${title}</h2><p class="muted">${sentence}</p></div>
  </section>`;

/**
 * A section behind its heading and the count of what waits in it, so that what follows stays near. It
 * has no `tabindex`: with one of -1, a browser passes over the heading too.
 */
export const foldedSection = (
  { id, title, waiting = 0, look = '' }: FoldedSection,
  content: MarkupValue,
): Markup =>
  html`<details class="fold workforce-fold ${look}" id="${id}">
    <summary>
      <h2>${title}</h2>
      ${waitingBadge(waiting)}
    </summary>
    <div class="stack tight">${content}</div>
  </details>`;

export const figure = (label: string, value: number | string, note: string): Markup =>
  html`<div class="figure"><span>${label}</span><b>${value}</b><small class="muted">${note}</small></div>`;

/** A caution that bears on a decision. It stands directly above the button. */
export const caution = (text: string): Markup => html`<p class="panel caution">${text}</p>`;

/** A caution about this very record. */
export const warning = (text: string): Markup => html`<p class="panel caution urgent">${text}</p>`;

export const footnote = (text: string): Markup =>
  html`<small class="muted footnote">${text}</small>`;

export const fold = (title: string, content: MarkupValue): Markup =>
  html`<details class="fold"><summary>${title}</summary><div class="stack">${content}</div></details>`;

/** What an answer was given to. Earlier worklogs don't hold it. */
export const askedLine = (question: unknown): Markup | false =>
  textOf(question) !== '' &&
  html`<p class="asked"><span class="muted">Asked:</span> ${textOf(question)}</p>`;

/** All that an employee delivered, behind its findings where ids and digests come first. */
export function deliveredText(response: unknown, otherwise: string): Markup {
  const { findings, isComposed } = readWork(response);
  const whole = html`<div class="output" tabindex="0">${textOf(response) || otherwise}</div>`;
  return isComposed
    ? html`<p class="findings">${findings}</p> ${fold('Whole text', whole)}`
    : whole;
}

/** A digest or an id behind its label. */
export const identifier = (label: string, value: unknown): Markup =>
  html`<p class="muted">${label}<span class="identifier">${textOf(value)}</span></p>`;

const TONES: ReadonlyMap<string, string> = new Map([
  ['pending', 'caution'],
  ['review-required', 'caution'],
  ['queued', 'progress'],
  ['running', 'progress'],
  ['approved', 'done'],
  ['accepted', 'done'],
  ['rejected', 'danger'],
  ['failed', 'danger'],
  ['interrupted', 'danger'],
]);

export const badge = (state: string): Markup =>
  html`<span class="badge" data-tone="${TONES.get(state)}">${state}</span>`;

export const outsideLink = (url: string, text: string): Markup =>
  html`<a href="${url}" target="_blank" rel="noopener noreferrer">${text}</a>`;

interface TextRules {
  readonly value?: unknown;
  readonly required?: boolean;
  readonly min?: number;
  readonly max: number;
  readonly placeholder?: string;
  readonly hint?: string;
  /** Makes it a field of several lines. */
  readonly rows?: number;
  readonly autofocus?: boolean;
}

export function textField(label: string, name: string, rules: TextRules): Markup {
  const { required, min = 0, max, placeholder, hint, rows, autofocus } = rules;
  const value = textOf(rules.value);
  const attributes = html`name="${name}" minlength="${min}" maxlength="${max}"
    placeholder="${placeholder}" ${required && html`required`} ${autofocus && html`autofocus`}`;
  return html`<label class="field">
    <span>${label}</span>
    ${
      rows
        ? html`<textarea ${attributes} rows="${rows}">${value}</textarea>`
        : html`<input ${attributes} value="${value}" autocomplete="off" />`
    }
    ${hint && html`<small>${hint}</small>`}
  </label>`;
}

export const optionsOf = (choices: Choices, chosen?: unknown): readonly Markup[] =>
  choices.map((choice) => {
    if ('heading' in choice) {
      return html`<optgroup label="${choice.heading}">${optionsOf(choice.choices, chosen)}</optgroup>`;
    }
    const [value, text] = choice;
    return html`<option value="${value}" ${value === chosen && html`selected`}>${text}</option>`;
  });

export const choiceField = (
  label: string,
  name: string,
  choices: Choices,
  {
    chosen,
    required,
    isGiven,
  }: {
    readonly chosen?: unknown;
    readonly required?: boolean;
    /** Whether the first one is chosen from the start, and another one may be the first next time. */
    readonly isGiven?: boolean;
  } = {},
): Markup =>
  html`<label class="field">
    <span>${label}</span>
    <select name="${name}" ${required && html`required`} ${isGiven && html`data-given`}>
      ${optionsOf(choices, chosen)}
    </select>
  </label>`;

export const checkField = (label: string, name: string, value = 'on', checked = false): Markup =>
  html`<label class="check">
    <input type="checkbox" name="${name}" value="${value}" ${checked && html`checked`} /> ${label}
  </label>`;

/** The attributes of the row that gets the focus when its dialog is drawn. */
export const MARKED: Markup = html`tabindex="-1" autofocus`;

export const MESSAGE_LINE: Markup = html`<p class="message error" role="alert" data-message></p>`;

export const closeButton = (label: string): Markup =>
  html`<button type="button" class="quiet" data-dialog-action="close">${label}</button>`;

export const submitButton = (label: string): Markup =>
  html`<button class="primary">${label}</button>`;

/** For `onPress`. One of several with the same label also says what it is for. */
export const pressButton = (name: string, label: string, look = '', thing = ''): Markup =>
  html`<button type="button" class="${look}" data-press="${name}" ${thing && html`aria-label="${label}: ${thing}"`}>${label}</button>`;

/** A dialog's last line, with its message line. */
export const actions = (...buttons: readonly MarkupValue[]): Markup =>
  html`<div class="actions">${buttons}${MESSAGE_LINE}</div>`;

export const form = (...parts: readonly MarkupValue[]): Markup =>
  html`<form class="stack">${parts}</form>`;

/** What a form's field holds, trimmed. */
export const entered = (data: FormData, name: string): string => textOf(data.get(name)).trim();
