// What the workforce page's sections, its dialogs and the packs' hooks are given.

import { fieldsOf } from '../../common/fields.js';
import { textOf } from '../../common/text.js';
import type { MaterializedRecord } from '../../log/core.js';
import type { Change, LocalWorkspace } from '../../ui/page.js';
import { toldApart } from '../../ui/told-apart.js';
import { createCustomCurriculum, createRoleCurriculum, directoryPreset } from '../ai-directory.js';
import { nameOf, type Records } from '../workbench/roster.js';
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

/**
 * The employees as they are shown and chosen. Two people who hire from the directory at the same time get two of one name,
 * and a lesson for the wrong one would be lost. What is stored keeps the name itself.
 */
export function shownEmployees(employees: Records): Records {
  const shownName = toldApart(employees, nameOf, ({ values }) => textOf(values.role));
  return employees.map((employee) => ({
    ...employee,
    values: { ...employee.values, name: shownName(employee) },
  }));
}
