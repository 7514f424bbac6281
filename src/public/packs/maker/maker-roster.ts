// The node runs this module too.

// The maker's own employees with their playbooks and projects, as both of its packs read them.

import {
  type FeatureOrganization,
  isFeatureOrganization,
} from '../../common/feature-organizations.js';
import { listOf } from '../../common/fields.js';
import { is } from '../../common/shapes.js';
import { textOf } from '../../common/text.js';
import { itemsByType, type MaterializedRecord } from '../../log/core.js';
import type { PackWorkspace } from '../pack-planner.js';
import {
  type EmployeePlaybook,
  KRT_EMPLOYEE_PLAYBOOKS,
  ROSTER_SIZE,
} from './krt-employee-playbooks.js';

/** The error messages, which each pack words for itself. */
interface RosterRefusals {
  readonly notMaker: string;
  readonly wrongSize: string;
  readonly repeatedName?: string;
  readonly noPlaybook: (name: string) => string;
  readonly noProject?: (key: string) => string;
}

export const isLessonLength: (text: string) => boolean = is.text({ min: 250, max: 12_000 });

export const firstSourcePath = ({ values }: MaterializedRecord): string =>
  textOf(listOf(values.sourcePaths)[0]);

export function projectOf(
  projects: readonly MaterializedRecord[],
  key: string,
  refusal = `KRT project '${key}' not registered`,
): MaterializedRecord {
  const project = projects.find(({ values }) => values.portfolioKey === key);
  if (!project) throw new Error(refusal);
  return project;
}

export function readMakerRoster(
  workspace: PackWorkspace,
  maker: FeatureOrganization,
  refusals: RosterRefusals,
) {
  if (!isFeatureOrganization(maker, workspace) || workspace.kind !== 'corporation') {
    throw new Error(refusals.notMaker);
  }
  const employees = itemsByType(workspace.ops, 'ai-employee');
  const projects = itemsByType(workspace.ops, 'project');
  if (employees.length !== ROSTER_SIZE) throw new Error(refusals.wrongSize);
  if (new Set(employees.map(({ values }) => values.name)).size !== ROSTER_SIZE) {
    throw new Error(refusals.repeatedName ?? refusals.wrongSize);
  }
  return {
    employees,

    playbookOf({ values }: MaterializedRecord): EmployeePlaybook {
      const name = textOf(values.name);
      const playbook = KRT_EMPLOYEE_PLAYBOOKS.get(name);
      if (!playbook) throw new Error(refusals.noPlaybook(name));
      return playbook;
    },

    projectOf: ({ project }: EmployeePlaybook): MaterializedRecord =>
      projectOf(projects, project, refusals.noProject?.(project)),
  };
}
