// What the workforce page's sections, its dialogs and the packs' hooks are given.

import { fieldsOf } from '../../common/fields.js';
import { textOf } from '../../common/text.js';
import type { MaterializedRecord } from '../../log/core.js';
import type { Change, LocalWorkspace } from '../../ui/page.js';
import { createCustomCurriculum, createRoleCurriculum, directoryPreset } from '../ai-directory.js';
import type { Workbench, WorkbenchCallbacks } from '../workbench.js';

export interface WorkforceCallbacks extends WorkbenchCallbacks {
  readonly commitBatch: (changes: readonly Change[]) => Promise<boolean>;
  /** Asks the node, since a page isn't told when its member's role is lowered. Never fails. */
  readonly refreshRole: () => Promise<void>;
  readonly onUpdated: () => void;
}

export type WorkforcePage = Workbench<WorkforceCallbacks>;

/** When it throws an error, the page shows its message as a notice. */
type PackHook = (page: WorkforcePage) => unknown;

/** What the packs plug into the page. */
export interface WorkforcePacks {
  readonly KRT_WORKFORCE_PACK: string;
  readonly isFernwickWorkspace: (workspace: LocalWorkspace) => boolean;
  readonly createKRTDocumentAI: PackHook;
  readonly loadKRTCompanyWorkforce: PackHook;
  readonly reviewKRTCompanyTraining: PackHook;
  readonly loadFernwickWorkforce: PackHook;
  readonly openFernwickRecipeCalculator: PackHook;
  readonly openFernwickScentPlanner: PackHook;
}

/** An employee's curriculum. One that the node made, such as the manager, has none stored. */
export function rolePlan({
  values,
}: Pick<MaterializedRecord, 'values'>): readonly Readonly<Record<string, unknown>>[] {
  if (Array.isArray(values.trainingPlan)) return values.trainingPlan.map(fieldsOf);
  const profile = directoryPreset(textOf(values.templateId));
  const plan = profile
    ? createRoleCurriculum(profile.id)
    : createCustomCurriculum(values.role, values.instructions, values.knowledgeScope);
  return plan.map(fieldsOf);
}
