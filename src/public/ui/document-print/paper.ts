// What a printed page holds.

import { textOf } from '../../common/text.js';
import { html, type Markup } from '../markup.js';
import {
  type NormalizedPrintDocument,
  normalizePrintDocument,
  type PrintDocument,
} from './document.js';

const NUMBER = /^-?[\d.]+(?:e[+-]?\d+)?$/;
/**
 * How much fits on a page in portrait format. The widths here count characters and include the
 * distance between columns. A table with more columns than this is printed in landscape.
 */
const MOST_UPRIGHT = { columns: 8, characters: 84 };
const MOST_ACROSS = 150;
const NARROWEST_TEXT = 6;
const DISTANCE = 2;

/**
 * Whether the page is wide enough to keep every number on one line. What doesn't fit on paper would
 * be cut off, so otherwise numbers may break.
 */
function hasRoomForNumbers(rows: readonly (readonly string[])[]): boolean {
  const widths: number[] = [];
  for (const row of rows) {
    for (const [column, text] of row.entries()) {
      const width = NUMBER.test(text) ? text.length : NARROWEST_TEXT;
      widths[column] = Math.max(widths[column] ?? 0, width + DISTANCE);
    }
  }
  const { columns, characters } = MOST_UPRIGHT;
  const room = widths.length > columns ? MOST_ACROSS : characters;
  return widths.reduce((sum, width) => sum + width, 0) <= room;
}

function tableMarkup(table: readonly (readonly unknown[])[]): Markup {
  const [headings = [], ...rows] = table.map((row) => row.map(textOf));
  const keepsNumbers = hasRoomForNumbers(rows);
  const cellMarkup = (text: string): Markup =>
    html`<td ${keepsNumbers && NUMBER.test(text) && html`class="number"`}>${text}</td>`;
  return html`<table>
    <thead><tr>${headings.map((text) => html`<th scope="col">${text}</th>`)}</tr></thead>
    <tbody>${rows.map((row) => html`<tr>${row.map(cellMarkup)}</tr>`)}</tbody>
  </table>`;
}

export function paperMarkup(document: NormalizedPrintDocument): Markup {
  const { title, mode, content, table, organization, revision, classification, note } = document;
  if (mode !== 'text' && mode !== 'table') {
    throw new Error('Print markup only supports text and tables');
  }
  const origin = [organization, revision, classification].filter((label) => label !== '');
  return html`<header>
      <h1>${title}</h1>
      ${origin.length > 0 && html`<p>${origin.join(' · ')}</p>`}
    </header>
    ${table ? tableMarkup(table) : html`<pre>${content}</pre>`}
    ${note !== '' && html`<footer>${note}</footer>`}`;
}

/** The printed page of a text or a table, as markup. */
export const printableTextMarkup = (document: PrintDocument): Markup =>
  paperMarkup(normalizePrintDocument(document));
