// Where markup becomes elements. No other module writes `innerHTML`.
//
// `update` and `createPieces` change what is shown in place, so focus, caret, typed and composed
// text, ticks, open folds, scroll positions and playing media survive. Markup steers that:
//
// - `data-key="…"` (or `data-id`, or `id`) says whose an element is. Under another key it is made
//   anew, so what was typed for one record never shows in the form of another.
// - `data-keep` marks an element that its module keeps for itself, such as a video or a grid. It is
//   drawn once, and neither it nor its content is touched again.
// - A field follows its markup until it holds something else. To overrule what the member typed,
//   assign its `value` or reset its form.
// - Drawing causes no `input` or `change` event, so a listener hears only what the member does.

import { type Markup, markupText } from './markup.js';
import { arrange, create, morph, morphChildren } from './render/morph.js';
import { identityOf } from './render/pairing.js';

/** One element of a view, with the key by which its next version is matched to it. */
export interface Piece {
  readonly key: string;
  readonly markup: Markup;
}

/** What a module draws. Given several pieces, only those whose markup changed are drawn again. */
export type Drawing = Markup | readonly Piece[];

function parse(markup: Markup): DocumentFragment {
  const template = document.createElement('template');
  template.innerHTML = markupText(markup);
  return template.content;
}

/**
 * Chromium reports a focused field's typed text as a change while it removes the field. After a switch
 * of organization a module has reset its state by then, and would take that text for the next one's.
 */
function withoutFieldEvents(redraw: () => void): void {
  const kinds = ['input', 'change'];
  const stop = (event: Event): void => event.stopImmediatePropagation();
  for (const kind of kinds) addEventListener(kind, stop, true);
  try {
    redraw();
  } finally {
    for (const kind of kinds) removeEventListener(kind, stop, true);
  }
}

/** Replaces an element's content: nothing typed and no listener is left of what was there. */
export function show(element: Element, markup: Markup): void {
  const nodes = Array.from(parse(markup).childNodes, create);
  withoutFieldEvents(() => element.replaceChildren(...nodes));
}

/** Brings an element's content up to date in place. */
export function update(element: Element, markup: Markup): void {
  withoutFieldEvents(() => morphChildren(element, parse(markup)));
}

export function append(element: Element, markup: Markup): void {
  element.insertAdjacentHTML('beforeend', markupText(markup));
}

/** Makes the one element that some markup describes. */
export function elementOf(markup: Markup): HTMLElement {
  const element = parse(markup).firstElementChild;
  if (!(element instanceof HTMLElement)) throw new Error('This markup describes no element');
  return element;
}

interface Shown {
  readonly text: string;
  readonly identity: string;
  readonly element: HTMLElement;
}

function draw(markup: Markup, before: Shown | undefined): Shown {
  const text = markupText(markup);
  if (before?.text === text) return before;
  const source = elementOf(markup);
  const identity = identityOf(source);
  if (before?.identity !== identity) return { text, identity, element: create(source) };
  morph(before.element, source);
  return { ...before, text };
}

/**
 * Makes the function that shows a list of pieces in an element, in place of those before. When the
 * scope changes, every element is made anew, so that nothing typed under one scope shows in
 * another.
 */
export function createPieces(host: Element): (pieces: readonly Piece[], scope?: string) => void {
  let shown: ReadonlyMap<string, Shown> = new Map();
  let shownScope = '';

  function redraw(pieces: readonly Piece[], scope: string): void {
    const usable = scope === shownScope ? shown : null;
    const next = new Map(pieces.map(({ key, markup }) => [key, draw(markup, usable?.get(key))]));
    for (const [key, { element }] of shown) {
      if (next.get(key)?.element !== element) element.remove();
    }
    arrange(
      host,
      Array.from(next.values(), ({ element }) => element),
    );
    shown = next;
    shownScope = scope;
  }

  return (pieces, scope = '') => withoutFieldEvents(() => redraw(pieces, scope));
}
