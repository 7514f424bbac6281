// The buttons that only the maker's organization and the soap client have.

import { isWriter } from '../../common/roles.js';
import type { LocalWorkspace } from '../../ui/page.js';
import type { Roster } from '../workbench/roster.js';
import type { WorkforcePacks, WorkforcePage } from './page.js';

interface PackContext {
  readonly page: WorkforcePage;
  readonly packs: WorkforcePacks;
  readonly workspace: LocalWorkspace;
  readonly roster: Roster;
}

interface PackButton {
  readonly marker: string;
  readonly label: string;
  readonly hook: Exclude<keyof WorkforcePacks, 'KRT_WORKFORCE_PACK' | 'isFernwickWorkspace'>;
  readonly isOffered: (context: PackContext) => boolean;
}

const isMakerManager = ({ page }: PackContext): boolean => page.canManage() && page.isMaker();

const isSoapWriter = ({ page, packs, workspace }: PackContext): boolean =>
  isWriter(page.getRole()) && packs.isFernwickWorkspace(workspace);

export const PACK_BUTTONS: readonly PackButton[] = [
  {
    marker: 'data-krt-add-document-ai',
    label: '+ Corra · Document Control AI',
    hook: 'createKRTDocumentAI',
    isOffered: (context) =>
      isMakerManager(context) &&
      !context.roster.employees.some(({ values }) => values.name === 'Corra'),
  },
  {
    marker: 'data-krt-company-training',
    label: 'Populate KRT employee training',
    hook: 'loadKRTCompanyWorkforce',
    isOffered: isMakerManager,
  },
  {
    marker: 'data-fernwick-workforce',
    label: 'Populate Fernwick AI workforce',
    hook: 'loadFernwickWorkforce',
    isOffered: (context) => context.page.canManage() && isSoapWriter(context),
  },
  {
    marker: 'data-fernwick-math',
    label: 'Soap formula R&D calculator',
    hook: 'openFernwickRecipeCalculator',
    isOffered: isSoapWriter,
  },
  {
    marker: 'data-fernwick-scent',
    label: 'Three-scent formulation · 75 g cap',
    hook: 'openFernwickScentPlanner',
    isOffered: isSoapWriter,
  },
  {
    marker: 'data-krt-training-review',
    label: 'Review KRT training',
    hook: 'reviewKRTCompanyTraining',
    isOffered: ({ page, packs: { KRT_WORKFORCE_PACK: pack }, roster }) =>
      page.getRole() === 'owner' &&
      page.isMaker() &&
      roster.training.some(({ values }) => values.packVersion === pack),
  },
];
