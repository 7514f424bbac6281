// The Templates page: the organization's own templates, the starter templates that everybody has,
// and in the maker organization its legal sources.

import { isFeatureOrganization, MAKER_ORGANIZATION } from '../common/feature-organizations.js';
import { html, type Markup } from '../ui/markup.js';
import { createCorraAssignment } from './template-library/corra-assignment.js';
import { createLegalSection } from './template-library/legal-section.js';
import type { TemplateLibraryOptions } from './template-library/options.js';
import { createOwnTemplates } from './template-library/own-templates.js';
import { STARTER_SECTION } from './template-library/starter-section.js';

export const KRT_TEMPLATES_ORG = MAKER_ORGANIZATION.id;

export type TemplateLibrary = ReturnType<typeof makeTemplateLibrary>;

export function makeTemplateLibrary(options: TemplateLibraryOptions) {
  const corraAssignment = createCorraAssignment(options);
  const own = createOwnTemplates(options, corraAssignment);
  const legal = createLegalSection(options, corraAssignment);

  return {
    render(): Markup {
      const workspace = options.workspace();
      if (!workspace) return html``;
      const isMaker = isFeatureOrganization(MAKER_ORGANIZATION, workspace);
      return html`${own.render(workspace)}${STARTER_SECTION}${isMaker && legal.render()}`;
    },
    refresh: legal.refresh,
    corraAssignment,
    openNewTemplate: own.createCustom,
    reset(): void {
      own.reset();
      legal.reset();
    },
  };
}
