// What stands beside a page's work where there is room, and folds away on a phone.

import { html, type Markup } from './markup.js';

/** The width at which the stylesheets begin to arrange a page for a phone. */
const PHONE = '(width <= 40rem)';

export const isPhone = (): boolean => matchMedia(PHONE).matches;

/** On a phone it opens by its summary. */
export const foldedOnPhone = (summary: string, content: Markup): Markup =>
  isPhone()
    ? html`<details class="folded"><summary>${summary}</summary>${content}</details>`
    : content;

/** A standing note, of which a phone shows the heading. */
export const standingNote = (heading: Markup, content: Markup): Markup =>
  isPhone()
    ? html`<details class="panel caution"><summary>${heading}</summary>${content}</details>`
    : html`<section class="panel caution stack">${heading} ${content}</section>`;
