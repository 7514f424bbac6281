// Adds the buttons of the section navigation that aren't in index.html.

import { ADDITIONAL_SECTIONS } from '../log/workspace-profiles.js';
import { byId } from '../ui/elements.js';
import type { IconName } from '../ui/icons.js';
import { html } from '../ui/markup.js';
import { append } from '../ui/render.js';

const LINKS: readonly (readonly [icon: IconName, title: string, page: string])[] = [
  ['document-control', 'Documents', 'documents'],
  ['sheet', 'Spreadsheets', 'spreadsheets'],
  ['messenger', 'Messenger & Meetings', 'messenger'],
  ['workforce', 'AI Workforce', 'workforce'],
  ['bridge', 'Universal AI Bridge', 'aibridge'],
  ['protected', 'Protected Records', 'protected'],
  ['template', 'Templates', 'templates'],
  ...ADDITIONAL_SECTIONS.map(({ icon, title, page }) => [icon, title, page] as const),
];

/**
 * The ids of the groups in index.html to which these pages' buttons are added. All other buttons go
 * to the group of documents.
 */
const GROUPS: Readonly<Record<string, string>> = {
  approvals: 'planningSections',
  decisions: 'planningSections',
  messenger: 'peopleSections',
  protected: 'peopleSections',
  workforce: 'aiSections',
  aibridge: 'aiSections',
  shopping: 'supplySections',
  budgets: 'supplySections',
};

export function installProfiles(): void {
  const frame = ['#sectionNavigation', '#workspacePicker'];
  if (frame.some((part) => !document.querySelector(part))) return;
  for (const [icon, title, page] of LINKS) {
    append(
      byId(GROUPS[page] ?? 'documentSections', HTMLElement),
      html`<button type="button" data-page="${page}" data-icon="${icon}">${title}</button>`,
    );
  }
}
