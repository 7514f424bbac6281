// What a printed page holds.

import { looksLikeNumber } from '../../common/amounts.js';
import { textOf } from '../../common/text.js';
import { html, type Markup } from '../markup.js';
import {
  type NormalizedPrintDocument,
  normalizePrintDocument,
  type PrintDocument,
} from './document.js';

const DATE = /^\d{4}-\d{2}-\d{2}$/;

/** A number or a date that is broken across two lines reads as two. */
const staysWhole = (text: string): boolean => looksLikeNumber(text) || DATE.test(text);

/**
 * How much fits on a page in portrait format. The widths here count characters and include the
 * distance between columns. A table with more columns than this is printed in landscape.
 */
const MOST_UPRIGHT = { columns: 8, characters: 84 };
const MOST_ACROSS = 150;
const NARROWEST_TEXT = 6;
const DISTANCE = 2;

/** Words of up to so many characters stay whole, the longer ones only where the page has room for them. */
const WHOLE_WORDS = [12, 10, 8];
/** How much wider than a digit the signs can be that aren't small letters. */
const WIDER = 0.4;

/** How many digits are as wide as the longest word. */
const longestWord = (text: string): number =>
  text
    .split(/[\s-]/)
    .map((word) => word.length + WIDER * word.replace(/[\p{Ll}\d]/gu, '').length)
    .reduce((longest, length) => Math.max(longest, length), 0);

/**
 * Whether the page is wide enough to keep every number and date on one line, and all words of up to so many
 * characters. What doesn't fit on paper would be cut off, so otherwise they may break.
 */
function hasRoom([headings = [], ...rows]: readonly (readonly string[])[], wholeWord = 0): boolean {
  const widths = headings.map((text) => (wholeWord > 0 ? longestWord(text) + DISTANCE : 0));
  for (const row of rows) {
    for (const [column, text] of row.entries()) {
      const word = longestWord(text);
      const least = Math.max(word <= wholeWord ? word : 0, NARROWEST_TEXT);
      const width = staysWhole(text) ? text.length : least;
      widths[column] = Math.max(widths[column] ?? 0, width + DISTANCE);
    }
  }
  const { columns, characters } = MOST_UPRIGHT;
  const room = widths.length > columns ? MOST_ACROSS : characters;
  return widths.reduce((sum, width) => sum + width, 0) <= room;
}

/** Whether a column holds nothing but numbers below its heading. */
function isOfNumbers(rows: readonly (readonly string[])[], column: number): boolean {
  const filled = rows.map((row) => row[column] ?? '').filter((text) => text !== '');
  return filled.length > 0 && filled.every(looksLikeNumber);
}

function tableMarkup(table: readonly (readonly unknown[])[]): Markup {
  const texts = table.map((row) => row.map(textOf));
  const [headings = [], ...rows] = texts;
  const keepsWhole = hasRoom(texts);
  const wholeWord = WHOLE_WORDS.find((length) => hasRoom(texts, length)) ?? 0;
  const cell = (text: string): Markup => {
    const isNumber = looksLikeNumber(text) && 'number';
    const isWhole = keepsWhole && staysWhole(text) && 'whole';
    const isWords = !isWhole && longestWord(text) <= wholeWord && 'words';
    const look = [isNumber, isWhole, isWords].filter(Boolean).join(' ');
    return html`<td ${look !== '' && html`class="${look}"`}>${text}</td>`;
  };
  const heading = (text: string, column: number): Markup => {
    const isOnRight = looksLikeNumber(text) || isOfNumbers(rows, column);
    return html`<th scope="col" ${isOnRight && html`class="number"`}>${text}</th>`;
  };
  return html`<table>
    <thead><tr>${headings.map(heading)}</tr></thead>
    <tbody>${rows.map((row) => html`<tr>${row.map(cell)}</tr>`)}</tbody>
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
