// The section in which an owner loads or pastes a blueprint, previews its content and applies it.

import type { PageDialog } from '../../ui/dialogs.js';
import { html, type Markup } from '../../ui/markup.js';
import type { AccountApi } from '../../ui/page.js';
import { type Blueprint, readBlueprint } from './blueprint.js';
import { foresee } from './blueprint-outcome.js';
import { actionButton } from './controls.js';
import { applyBlueprint } from './provisioning.js';
import type { LinkedOrganization } from './snapshot.js';

const MOST_FILE_BYTES = 250_000;

const EXAMPLE = `{"nodes": [
  {"key": "software", "name": "Software Systems (planned)",
   "kind": "organization", "parentKey": "root"},
  {"key": "product", "name": "Product A",
   "kind": "business", "parentKey": "software"}
]}`;

export const blueprintSection: Markup = html`<details class="section">
  <summary><h3>Import an owned organization tree</h3></summary>
  <div class="stack">
    <p class="muted">
      Paste an ordered JSON tree to create sub-organizations and link existing organizations you originally created. Parent and child records, permissions, memory and accounts remain distinct. This is not a legal incorporation.
    </p>
    <p>Load a vetted JSON blueprint from your device, or paste its contents.</p>
    <input
      type="file"
      accept=".json,application/json"
      data-blueprint-file
      aria-label="Load an owned organization tree JSON file"
    />
    <textarea
      class="blueprint"
      name="blueprint"
      rows="7"
      spellcheck="false"
      placeholder="${EXAMPLE}"
      data-blueprint
      aria-label="Organization tree JSON blueprint"
    ></textarea>
    <div class="cluster">
      ${actionButton('preview-blueprint', 'Preview organizational hierarchy')}
      ${actionButton('apply-blueprint', 'Create/link approved tree and independent VESK managers')}
    </div>
    <p class="message" data-blueprint-summary></p>
    <p class="message" data-blueprint-outcome></p>
    <progress data-blueprint-progress aria-label="Provisioning" hidden></progress>
  </div>
</details>`;

export function createBlueprintImport(
  { part }: PageDialog,
  request: AccountApi['request'],
  /** The organizations that the member owns. Only who has founded one owns it. */
  owned: () => readonly LinkedOrganization[],
) {
  let previewed: Blueprint | null = null;

  const text = (): HTMLTextAreaElement => part('[data-blueprint]', HTMLTextAreaElement);
  const summary = (): HTMLElement => part('[data-blueprint-summary]', HTMLElement);
  const outcome = (): HTMLElement => part('[data-blueprint-outcome]', HTMLElement);

  return {
    /** Forgets the preview. Called when the dialog has been drawn again. */
    reset(): void {
      previewed = null;
    },

    async load(chooser: HTMLInputElement): Promise<void> {
      const file = chooser.files?.[0];
      if (!file) return;
      if (file.size > MOST_FILE_BYTES) throw new Error('Organization blueprint exceeds 250 KB');
      const content = await file.text();
      if (!chooser.isConnected) return;
      text().value = content;
      previewed = null;
      summary().textContent = '';
      outcome().textContent = '';
    },

    preview(organizationId: string): void {
      previewed = readBlueprint(text().value, organizationId);
      summary().textContent = `${previewed.nodes.length} organization nodes and ${previewed.profiles} scoped AI employee profiles. Existing matching organizations and profiles will be reused. No source files, credentials or execution grants transfer.`;
      outcome().textContent = foresee(previewed, owned());
      outcome().scrollIntoView({ block: 'nearest' });
    },

    /** Carries out what was previewed, and reads the memberships again; completes with a report. */
    async apply(organizationId: string, refresh: () => Promise<void>): Promise<string> {
      const blueprint = readBlueprint(text().value, organizationId);
      if (JSON.stringify(blueprint) !== JSON.stringify(previewed)) {
        throw new Error('Preview the current blueprint before applying');
      }
      const [field, line] = [text(), summary()];
      const bar = part('[data-blueprint-progress]', HTMLProgressElement);
      const report = await applyBlueprint(blueprint, request, ({ organizations, done, steps }) => {
        bar.max = steps;
        bar.value = done;
        if (!bar.hidden) return;
        bar.hidden = false;
        line.textContent = `Account transaction saved. Provisioning ${organizations} independent VESK managers…`;
        bar.scrollIntoView({ block: 'nearest' });
      });
      // If the line has broken, its member needs the text again to make what is missing.
      await refresh();
      field.value = '';
      // So that it isn't kept as a draft any longer.
      field.dispatchEvent(new Event('input', { bubbles: true }));
      return report;
    },
  };
}
