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

/** A table with more columns is printed in landscape. */
const MOST_UPRIGHT = 8;
/**
 * How much fits on a page. The widths here count characters and include the distance between columns. Headings
 * may take more, since browsers print a table that is too wide in smaller type. Beyond that they cut it off.
 */
const UPRIGHT = { characters: 84, headings: 126 };
const ACROSS = { characters: 150, headings: 270 };
const NARROWEST_TEXT = 6;
const WIDEST_HEADING = 20;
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
function hasRoom(
  room: number,
  [headings = [], ...rows]: readonly (readonly string[])[],
  wholeWord = 0,
): boolean {
  const widths = headings.map((text) => (wholeWord > 0 ? longestWord(text) + DISTANCE : 0));
  for (const row of rows) {
    for (const [column, text] of row.entries()) {
      const word = longestWord(text);
      const least = Math.max(word <= wholeWord ? word : 0, NARROWEST_TEXT);
      const width = staysWhole(text) ? text.length : least;
      widths[column] = Math.max(widths[column] ?? 0, width + DISTANCE);
    }
  }
  return widths.reduce((sum, width) => sum + width, 0) <= room;
}

/** How wide a table is at least whose headings break only between words. */
const widthOfHeadings = (headings: readonly string[]): number =>
  headings.reduce((sum, text) => sum + Math.min(longestWord(text), WIDEST_HEADING) + DISTANCE, 0);

/** Whether a column holds nothing but numbers below its heading. */
function isOfNumbers(rows: readonly (readonly string[])[], column: number): boolean {
  const filled = rows.map((row) => row[column] ?? '').filter((text) => text !== '');
  return filled.length > 0 && filled.every(looksLikeNumber);
}

function tableMarkup(table: readonly (readonly unknown[])[]): Markup {
  const texts = table.map((row) => row.map(textOf));
  const [headings = [], ...rows] = texts;
  const width = widthOfHeadings(headings);
  const isAcross = headings.length > MOST_UPRIGHT || width > UPRIGHT.headings;
  const isCramped = width > ACROSS.headings;
  const room = (isAcross ? ACROSS : UPRIGHT).characters;
  const keepsWhole = hasRoom(room, texts);
  const wholeWord = WHOLE_WORDS.find((length) => hasRoom(room, texts, length)) ?? 0;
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
  const format = isCramped ? 'across cramped' : 'across';
  return html`<table ${isAcross && html`class="${format}"`}>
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
