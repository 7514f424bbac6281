// The page's main view. Its content comes in pieces, and a piece that looks as it did before stays
// as it is: nothing flickers, the member's place is kept, and an edit costs only what it changed.

import { type Markup, markupText } from '../ui/markup.js';
import { elementOf } from '../ui/render.js';

/** One element of the view, with the key by which its next version is found. */
export interface Piece {
  readonly key: string;
  readonly markup: Markup;
}

interface Shown {
  readonly text: string;
  readonly element: HTMLElement;
}

/** Selects an element by what it is marked to do, such as `data-edit="task"` of one id. */
const marksOf = (element: HTMLElement): string =>
  element
    .getAttributeNames()
    .filter((name) => name.startsWith('data-'))
    .map((name) => `[${name}="${CSS.escape(element.getAttribute(name) ?? '')}"]`)
    .join('');

/** Gives the focus back to a control, or to the one that took its place. */
function focusAgain(view: HTMLElement, control: HTMLElement, selection: readonly unknown[]): void {
  const selector = control.id === '' ? marksOf(control) : `#${CSS.escape(control.id)}`;
  const next = view.contains(control) || selector === '' ? control : view.querySelector(selector);
  if (!(next instanceof HTMLElement)) {
    view.focus({ preventScroll: true });
    return;
  }
  next.focus({ preventScroll: true });
  const [start, end] = selection;
  if (next === control || typeof start !== 'number' || typeof end !== 'number') return;
  if (next instanceof HTMLInputElement || next instanceof HTMLTextAreaElement) {
    try {
      next.setSelectionRange(start, end);
    } catch {
      // Fields of some kinds have no selection; they keep the focus without one.
    }
  }
}

const selectionOf = (control: Element | null): readonly unknown[] =>
  control instanceof HTMLInputElement || control instanceof HTMLTextAreaElement
    ? [control.selectionStart, control.selectionEnd]
    : [];

function replace({ element }: Shown, next: HTMLElement): void {
  const opened = [...element.querySelectorAll('details')].map(({ open }) => open);
  next.querySelectorAll('details').forEach((details, index) => {
    details.open = opened[index] === true;
  });
  element.replaceWith(next);
}

/** Makes the function that shows a list of pieces in the view, in place of those before. */
export function createView(view: HTMLElement): (pieces: readonly Piece[]) => void {
  let shown: ReadonlyMap<string, Shown> = new Map();

  return (pieces) => {
    const focused = document.activeElement;
    const selection = selectionOf(focused);
    const next = new Map<string, Shown>();
    for (const { key, markup } of pieces) {
      const text = markupText(markup);
      const before = shown.get(key);
      if (before?.text === text) next.set(key, before);
      else {
        const element = elementOf(markup);
        if (before) replace(before, element);
        next.set(key, { text, element });
      }
    }
    for (const [key, { element }] of shown) if (!next.has(key)) element.remove();
    const ours = new Set<Element>([...next.values()].map(({ element }) => element));
    // What another part of the page has put on top stays there.
    let place = view.firstElementChild;
    while (place && !ours.has(place)) place = place.nextElementSibling;
    for (const { element } of next.values()) {
      if (element === place) place = place.nextElementSibling;
      else view.insertBefore(element, place);
    }
    shown = next;
    const lost = focused instanceof HTMLElement && focused !== document.activeElement;
    if (lost) focusAgain(view, focused, selection);
  };
}
