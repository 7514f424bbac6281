// Secondary content, which is open on a wide screen and folded away on a phone.

import { html, type Markup } from './markup.js';

/** The width at which the stylesheets begin to arrange a page for a phone. */
const PHONE = '(width <= 40rem)';

export const isPhone = (): boolean => matchMedia(PHONE).matches;

/** The content as it is. On a phone, only the summary shows until the member opens it. */
export const foldedOnPhone = (summary: string, content: Markup): Markup =>
  isPhone()
    ? html`<details class="folded"><summary>${summary}</summary>${content}</details>`
    : content;

/** A permanent note. On a phone, only its heading shows until the member opens it. */
export const standingNote = (heading: Markup, content: Markup): Markup =>
  isPhone()
    ? html`<details class="panel caution"><summary>${heading}</summary>${content}</details>`
    : html`<section class="panel caution stack">${heading} ${content}</section>`;
