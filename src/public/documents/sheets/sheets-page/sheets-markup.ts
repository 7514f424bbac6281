// The Spreadsheets page around its grid.

import type { IconName } from '../../../ui/icons.js';
import { html, type Markup } from '../../../ui/markup.js';
import { foldedOnPhone, isPhone } from '../../../ui/phone.js';

const HEADING = html`<header class="spread">
  <h2 class="visually-hidden">Spreadsheets</h2>
  <p class="lead introduction">
    Editable shared cells, calculations, imports and exports. Saved locally and synchronized as workspace changes.
  </p>
  <button type="button" class="primary" data-sheet-action="create">+ New spreadsheet</button>
</header>`;

const TOOLS: readonly (readonly [action: string, label: string, icon: IconName])[] = [
  ['rename', 'Rename', 'edit'],
  ['print', 'Print sheet', 'print'],
  ['exportXlsx', 'Export XLSX', 'download'],
  ['importXlsx', 'Import XLSX', 'upload'],
  ['exportCsv', 'Export CSV', 'download'],
  ['importCsv', 'Import CSV', 'upload'],
];

const BUTTONS = html`<div class="sheet-buttons">
  ${TOOLS.map(
    ([action, label, icon]) =>
      html`<button type="button" class="quiet small" data-icon="${icon}" data-sheet-action="${action}">${label}</button>`,
  )}
  <button type="button" class="danger small" data-icon="delete" data-sheet-action="remove">Delete</button>
</div>`;

const HINT = html`<div class="muted sheet-hint">
  <p>Supports + − × ÷, cell references, SUM, AVERAGE, MIN, MAX and COUNT. Paste rows and columns from your clipboard. CSV files can be imported and exported.</p>
  <p id="sheetKeys" class="visually-hidden">Escape leaves the cells for the line above them.</p>
</div>`;

/** Without a sheet on show, `deleted` is the title of the one that was. */
export function sheetsMarkup(
  sheets: readonly { readonly id: string; readonly name: string }[],
  shown: { readonly id: string; readonly note: Markup } | { readonly deleted: string },
): Markup {
  if (sheets.length === 0) {
    return html`${HEADING}
      <p class="empty" data-icon="sheet">
        Create a spreadsheet to begin. Each sheet has editable rows, columns and formulas.
        All members can read them. Keep wages in “Protected Records”.
      </p>`;
  }
  const isShown = 'id' in shown;
  const choices = sheets.map(
    ({ id, name }) =>
      html`<option value="${id}" ${isShown && id === shown.id && 'selected'}>${name}</option>`,
  );
  const choice = html`<label><span class="muted">Sheet</span><select id="sheetChoice">
    ${!isShown && html`<option value="" selected disabled>Select...</option>`}${choices}
  </select></label>`;
  if (!isShown) {
    return html`${HEADING}
      <section class="sheet">
        <div class="sheet-tools">${choice}</div>
        <p class="sheet-note">“${shown.deleted}” has been deleted.</p>
      </section>`;
  }
  return html`${HEADING}
    <section class="sheet">
      <div class="sheet-tools">
        ${choice}
        ${foldedOnPhone('Tools', isPhone() ? html`${BUTTONS}${HINT}` : BUTTONS)}
      </div>
      ${shown.note}
      <div id="sheetEditor" data-keep data-key="${shown.id}"></div>
      ${!isPhone() && HINT}
    </section>`;
}
