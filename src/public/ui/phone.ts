// Secondary content, which is open on a wide screen and folded away on a phone.

import { html, type Markup } from './markup.js';

/** Made once, because a page asks for every row of a long list. */
let query: MediaQueryList | undefined;

/** The width at which the stylesheets begin to arrange a page for a phone. */
export const phoneQuery = (): MediaQueryList => (query ??= matchMedia('(width <= 40rem)'));

export const isPhone = (): boolean => phoneQuery().matches;

/**
 * The content as it is. On a phone, only the summary shows until the member opens it. In a list, where
 * every row has the same one, `thing` names the row to a screen reader.
 */
export const foldedOnPhone = (summary: string, content: Markup, thing = ''): Markup =>
  isPhone()
    ? html`<details class="folded"><summary ${thing && html`aria-label="${summary}: ${thing}"`}>${summary}</summary>${content}</details>`
    : content;

/** A permanent caution. On a phone, only its heading shows until the member opens it. */
export const standingNote = (heading: Markup, content: Markup): Markup =>
  isPhone()
    ? html`<details class="panel caution"><summary>${heading}</summary>${content}</details>`
    : html`<section class="panel caution">${heading} ${content}</section>`;
