// Where markup becomes elements. No other module writes `innerHTML`.

import { type Markup, markupText } from './markup.js';

/** Replaces an element's content. */
export function show(element: Element, markup: Markup): void {
  element.innerHTML = markupText(markup);
}

/** Adds markup at the end of an element's content. */
export function append(element: Element, markup: Markup): void {
  element.insertAdjacentHTML('beforeend', markupText(markup));
}

/** Makes the one element that some markup describes. */
export function elementOf(markup: Markup): HTMLElement {
  const template = document.createElement('template');
  show(template, markup);
  const element = template.content.firstElementChild;
  if (!(element instanceof HTMLElement)) throw new Error('This markup describes no element');
  return element;
}
