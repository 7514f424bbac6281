// The templates that every organization has. The main page handles their buttons
// (`app/template-actions.ts`).

import { icon } from '../../ui/icons.js';
import { html, type Markup } from '../../ui/markup.js';
import { DOCUMENT_TEMPLATES, type StarterTemplate } from '../wovent-templates.js';

function cardBuiltIn({ id, kind, label, description }: StarterTemplate): Markup {
  // A sheet is printed with what the organization has entered, such as its expenses.
  const [use, print] = kind === 'sheet' ? ['New sheet', 'Print'] : ['Use template', 'Print blank'];
  return html`<article class="card" aria-label="${label}">
    <div class="spread">
      <span class="symbol">${icon(kind)}</span>
      <span class="badge">${kind}</span>
    </div>
    <h3>${label}</h3>
    <p class="muted">${description}</p>
    <footer>
      <button type="button" data-template="${id}" aria-label="${use}: ${label}">${use}</button>
      <button type="button" class="quiet" data-export="${id}" aria-label="Export: ${label}">Export</button>
      <button type="button" class="quiet" data-print-template="${id}" aria-label="${print}: ${label}">${print}</button>
    </footer>
  </article>`;
}

export const STARTER_SECTION = html`<section class="stack">
  <h2>Universal starter templates (${DOCUMENT_TEMPLATES.length})</h2>
  <div class="grid">${DOCUMENT_TEMPLATES.map(cardBuiltIn)}</div>
</section>`;
