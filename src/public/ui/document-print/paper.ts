// What a printed page holds.

import { textOf } from '../../common/text.js';
import { html, type Markup } from '../markup.js';
import {
  type NormalizedPrintDocument,
  normalizePrintDocument,
  type PrintDocument,
} from './document.js';

function tableMarkup([headings = [], ...rows]: readonly (readonly unknown[])[]): Markup {
  return html`<table>
    <thead><tr>${headings.map((cell) => html`<th scope="col">${textOf(cell)}</th>`)}</tr></thead>
    <tbody>${rows.map((row) => html`<tr>${row.map((cell) => html`<td>${textOf(cell)}</td>`)}</tr>`)}</tbody>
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

/** The paper of a text or a table. */
export const printableTextMarkup = (document: PrintDocument): Markup =>
  paperMarkup(normalizePrintDocument(document));
