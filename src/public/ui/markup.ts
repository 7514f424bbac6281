// Markup for the pages. Text reaches a page only through `html`, which escapes every value, so a
// record, a name or an answer of the node can never turn into elements or attributes of its own.

import { textOf } from '../common/text.js';

declare const checked: unique symbol;

/** Markup that `html` made; a plain text never passes for it. */
export interface Markup {
  readonly [checked]: true;
  toString(): string;
}

export type MarkupValue =
  Markup | string | number | boolean | null | undefined | readonly MarkupValue[];

const ESCAPES: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
};

/** Markup that `html` made, with its text. Being in here is what makes a value markup. */
const made = new WeakMap<object, string>();

/** Escapes a text for element content and for quoted attribute values. */
const escapeText = (text: string): string =>
  text.replace(/[&<>"']/g, (character) => ESCAPES[character] ?? character);

function markupOf(value: unknown): string {
  if (typeof value === 'boolean') return '';
  if (Array.isArray(value)) return value.map(markupOf).join('');
  const own = typeof value === 'object' && value !== null ? made.get(value) : undefined;
  // Records may hold any JSON value where a text is expected.
  return own ?? escapeText(textOf(value));
}

/**
 * Builds markup: what stands in the template is kept, every value in it is escaped. Markup made by
 * `html` and lists of it go in as they are; `null`, `undefined` and booleans leave nothing.
 */
export function html(template: TemplateStringsArray, ...values: readonly MarkupValue[]): Markup {
  let text = template[0] ?? '';
  values.forEach((value, index) => {
    text += markupOf(value) + (template[index + 1] ?? '');
  });
  const markup = Object.freeze({ toString: () => text }) as Markup;
  made.set(markup, text);
  return markup;
}

/** The text of markup; anything that `html` did not make comes out escaped. */
export const markupText = (markup: Markup): string => markupOf(markup);
