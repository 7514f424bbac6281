// The maker organization's legal sources, for its owners and admins. Their content never goes to an
// AI employee: a review task carries only what the catalog says about a file.

import { messageOf } from '../../common/text.js';
import { onActions } from '../../ui/actions.js';
import { html, type Markup } from '../../ui/markup.js';
import type { LegalSourceEntry } from '../legal-source.js';
import type { CorraAssignment } from './corra-assignment.js';
import { createLegalCatalog } from './legal-catalog.js';
import { createLegalDialog } from './legal-dialog.js';
import type { TemplateLibraryOptions } from './options.js';

const ALL = 'All';
const CARDS = 32;

/** One request for the catalog. Only the answer to the latest request is shown. */
interface Load {
  entries: readonly LegalSourceEntry[];
  isBusy: boolean;
  error: string;
}

const cardCompany = (entry: LegalSourceEntry): Markup =>
  html`<article class="card" data-id="${entry.id}" aria-label="${entry.title}">
    <span class="badge" data-tone="caution">Private source</span>
    <h3>${entry.title}</h3>
    <p class="muted">${entry.category} · ${entry.classification}</p>
    <p class="muted">${entry.originalOwner} · Review required · ${entry.relativePath}</p>
    <footer>
      <button type="button" data-legal-action="inspect" aria-label="Inspect source: ${entry.title}">Inspect source</button>
      <button type="button" class="quiet" data-legal-action="corra" aria-label="Corra task: ${entry.title}">Corra task</button>
    </footer>
  </article>`;

export function createLegalSection(options: TemplateLibraryOptions, assignCorra: CorraAssignment) {
  const { notify, onUpdated } = options;
  const catalog = createLegalCatalog(options);
  const dialog = createLegalDialog(options, catalog, review);
  let load: Load | undefined;
  let [search, category, limit] = ['', ALL, CARDS];

  async function refresh({ force = false } = {}): Promise<void> {
    if (!catalog.isMakerAdmin()) {
      load = undefined;
      return;
    }
    if (load && !force) return;
    const own: Load = { entries: load?.entries ?? [], isBusy: true, error: '' };
    load = own;
    onUpdated();
    try {
      own.entries = await catalog.entries();
    } catch (error) {
      own.entries = [];
      own.error = messageOf(error);
    }
    own.isBusy = false;
    onUpdated();
  }

  function review({ id, title, sha256, category }: LegalSourceEntry, description: string): void {
    assignCorra({ title, sourceKind: 'krt-legal', sourceId: id, sha256, category, description });
  }

  const withEntry = (action: (entry: LegalSourceEntry) => unknown) => (entryId: string) => {
    const entry = load?.entries.find(({ id }) => id === entryId);
    return entry && catalog.isMakerAdmin() && action(entry);
  };

  onActions(document, 'data-legal-action', notify, {
    refresh: () => refresh({ force: true }),
    documents: () => options.setPage('documents'),
    more() {
      limit += CARDS;
      onUpdated();
    },
    inspect: withEntry(dialog.previewLegal),
    corra: withEntry((entry) =>
      review(entry, 'Corporate source retained in its folder; content not sent to model'),
    ),
  });

  document.addEventListener('input', ({ target }) => {
    if (target instanceof HTMLInputElement && target.id === 'legalSearch') search = target.value;
    else if (target instanceof HTMLSelectElement && target.id === 'legalCategory')
      category = target.value;
    else return;
    limit = CARDS;
    onUpdated();
  });

  function catalogMarkup(entries: readonly LegalSourceEntry[]): Markup {
    const categories = [...new Set([ALL, ...entries.map((entry) => entry.category)])];
    const chosen = categories.includes(category) ? category : ALL;
    const matching = entries.filter(
      (entry) =>
        (chosen === ALL || entry.category === chosen) &&
        `${entry.title} ${entry.category} ${entry.filename}`
          .toLowerCase()
          .includes(search.toLowerCase()),
    );
    const shown = matching.slice(0, limit);
    return html`<div class="toolbar">
        <label class="field">
          <span>Search legal source titles</span>
          <input type="search" id="legalSearch" placeholder="NDA, governance, IP, employment…" value="${search}" autocomplete="off" />
        </label>
        <label class="field">
          <span>Category</span>
          <select id="legalCategory">
            ${categories.map((each) => html`<option value="${each}" ${each === chosen && 'selected'}>${each}</option>`)}
          </select>
        </label>
        <button type="button" class="quiet end" data-icon="sync" data-legal-action="refresh">Refresh catalog</button>
        <button type="button" class="quiet" data-icon="document-control" data-legal-action="documents">Document Control</button>
      </div>
      ${load?.error && html`<p class="message error" role="alert">${load.error}</p>`}
      ${load?.isBusy && html`<p class="message" role="status">Indexing owner-local corporate sources…</p>`}
      <small class="muted">${matching.length} matching sources · ${shown.length} shown</small>
      ${
        shown.length === 0 && load?.isBusy === false && !load.error
          ? html`<p class="empty" data-icon="template">${entries.length > 0 ? 'No source matches this search.' : 'No legal sources were found on this node.'}</p>`
          : html`<div class="grid">${shown.map(cardCompany)}</div>`
      }
      ${matching.length > limit && html`<button type="button" data-legal-action="more">Show more templates</button>`}`;
  }

  function render(): Markup {
    const entries = catalog.isMakerAdmin() && (load?.entries ?? []);
    return html`<section class="stack" id="legalSources">
      <h2>KRT legal source library${entries && ` (${entries.length} indexed files)`}</h2>
      <p class="panel caution">
        Private to KRT owner/admin. Originals remain in their folders and retain Quarrow or other historical provenance. Files are source leads, not automatically valid legal forms or approved AI knowledge. Inspection does not publish or duplicate the originals.
      </p>
      ${
        entries
          ? catalogMarkup(entries)
          : html`<p class="muted">Corporate source documents are accessible only to an authenticated KRT owner or administrator.</p>`
      }
    </section>`;
  }

  return {
    render,
    refresh,
    reset(): void {
      load = undefined;
      [search, category, limit] = ['', ALL, CARDS];
      dialog.reset();
    },
  };
}
