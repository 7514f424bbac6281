import { html, type Markup } from '../../ui/markup.js';

const FORMAT = new Intl.DateTimeFormat(undefined, { dateStyle: 'medium', timeStyle: 'short' });

/** An instant in the device's own format; nothing for a text that is none. */
export function localTime(instant: string): Markup {
  const time = Date.parse(instant);
  return html`<time datetime="${instant}">${Number.isNaN(time) ? '' : FORMAT.format(time)}</time>`;
}
