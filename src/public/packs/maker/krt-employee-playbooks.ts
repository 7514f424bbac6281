// The node runs this module too.

// One role playbook for each of the maker's AI employees, by exact name.

import { deepFreeze } from '../../common/frozen.js';
import { PORTFOLIO_TEAMS } from './krt-employee-playbooks/portfolio-teams.js';
import { PRODUCT_TEAM } from './krt-employee-playbooks/product-team.js';

export const ROSTER_SIZE = 53;

export interface EmployeePlaybook {
  readonly name: string;
  /** The `portfolioKey` of the employee's primary project. */
  readonly project: string;
  readonly mandate: string;
  readonly workflow: string;
  readonly deliverable: string;
  readonly scenarios: readonly [string, string, string];
}

const ROWS = [...PRODUCT_TEAM, ...PORTFOLIO_TEAMS];

export const KRT_EMPLOYEE_PLAYBOOKS: ReadonlyMap<string, EmployeePlaybook> = new Map(
  ROWS.map(([name, project, mandate, workflow, deliverable, ...scenarios]) => [
    name,
    deepFreeze({ name, project, mandate, workflow, deliverable, scenarios }),
  ]),
);

if (ROWS.length !== ROSTER_SIZE || KRT_EMPLOYEE_PLAYBOOKS.size !== ROSTER_SIZE) {
  throw new Error('KRT roster playbook coverage incorrect');
}
