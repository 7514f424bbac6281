// What the packs plug into the workforce page. Each loads when its button is pressed.

import { isFernwickWorkspace } from '../common/feature-organizations.js';
import { latePart } from '../ui/late-part.js';
import type { WorkforcePacks } from '../workforce/ai-workforce/page.js';
import { KRT_WORKFORCE_PACK } from './maker/pack-ids.js';

const makerHooks = () => latePart(import('./maker/krt-workforce-hooks.js'));

export const WORKFORCE_PACKS: WorkforcePacks = {
  KRT_WORKFORCE_PACK,
  isFernwickWorkspace,
  createKRTDocumentAI: async (page) => (await makerHooks()).createKRTDocumentAI(page),
  loadKRTCompanyWorkforce: async (page) => (await makerHooks()).loadKRTCompanyWorkforce(page),
  reviewKRTCompanyTraining: async (page) => (await makerHooks()).reviewKRTCompanyTraining(page),
  loadFernwickWorkforce: async (page) =>
    (await latePart(import('./soap/fernwick-workforce-import.js'))).loadFernwickWorkforce(page),
  openFernwickRecipeCalculator: async (page) =>
    (await latePart(import('./soap/fernwick-recipe-calculator.js'))).openFernwickRecipeCalculator(
      page,
    ),
  openFernwickScentPlanner: async (page) =>
    (await latePart(import('./soap/fernwick-scent-planner.js'))).openFernwickScentPlanner(page),
};
