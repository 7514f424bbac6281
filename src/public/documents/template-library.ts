// The library of templates. The page's shell carries out what the buttons of a card ask for.

import { html, type Markup } from '../ui/markup.js';
import { DOCUMENT_TEMPLATES, type StarterTemplate } from './wovent-templates.js';

const starterCard = ({ id, kind, label, description }: StarterTemplate): Markup => html`<article
  class="card"
  aria-label="${label}"
>
  <div class="spread">
    <span class="symbol" aria-hidden="true">${kind === 'sheet' ? '▦' : '≡'}</span>
    <span class="badge">${kind}</span>
  </div>
  <h3>${label}</h3>
  <p class="muted">${description}</p>
  <footer>
    <button type="button" class="primary" data-template="${id}">
      ${kind === 'sheet' ? 'New sheet' : 'Use template'}
    </button>
    <button type="button" data-export="${id}">Export</button>
    <button type="button" data-print-template="${id}">Print blank</button>
  </footer>
</article>`;

export function makeTemplateLibrary(): { readonly render: () => Markup } {
  return {
    render: () => html`<section class="stack">
      <h2>Universal starter templates (${DOCUMENT_TEMPLATES.length})</h2>
      <div class="grid">${DOCUMENT_TEMPLATES.map(starterCard)}</div>
    </section>`,
  };
}
