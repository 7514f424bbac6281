// The section navigation beyond the buttons that stand in the page's document.

import { ADDITIONAL_SECTIONS } from '../log/workspace-profiles.js';
import { html } from '../ui/markup.js';
import { append } from '../ui/render.js';

const LINKS: readonly (readonly [icon: string, title: string, page: string])[] = [
  ['▣', 'Documents', 'documents'],
  ['▦', 'Spreadsheets', 'spreadsheets'],
  ['◉', 'Messenger & Meetings', 'messenger'],
  ['◈', 'AI Workforce', 'workforce'],
  ['⬡', 'Universal AI Bridge', 'aibridge'],
  ['🔒', 'Protected Records', 'protected'],
  ['▤', 'Templates', 'templates'],
  ...ADDITIONAL_SECTIONS.map(({ icon, title, page }) => [icon, title, page] as const),
];

export function installProfiles(): void {
  const navigation = document.querySelector('#sectionNavigation');
  if (!navigation || !document.querySelector('#workspacePicker')) return;
  append(
    navigation,
    html`${LINKS.map(
      ([icon, title, page]) => html`<button type="button" data-page="${page}">
        <span class="symbol" aria-hidden="true">${icon}</span> ${title}
      </button>`,
    )}`,
  );
}
