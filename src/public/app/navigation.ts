// The section navigation beyond the buttons that stand in the page's document.

import { ADDITIONAL_SECTIONS } from '../log/workspace-profiles.js';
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

export function installProfiles(): void {
  const navigation = document.querySelector('#sectionNavigation');
  if (!navigation || !document.querySelector('#workspacePicker')) return;
  append(
    navigation,
    html`${LINKS.map(
      ([icon, title, page]) =>
        html`<button type="button" data-page="${page}" data-icon="${icon}">${title}</button>`,
    )}`,
  );
}
