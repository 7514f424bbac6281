// The node runs this module too.

// Roles that any organization has, whatever its industry. They define responsibilities and limits,
// never a qualification.

import { deepFreeze } from '../common/frozen.js';
import type { RoleTemplate } from './ai-role-catalog/role-template.js';
import { ROLES } from './ai-role-catalog/roles.js';

export type { DepartmentGroupId } from './ai-directory/groups.js';
export {
  INTEGRATIONS,
  type Integration,
  type RoleTemplate,
} from './ai-role-catalog/role-template.js';

export const ROLE_TEMPLATES: readonly RoleTemplate[] = deepFreeze(ROLES);

const byId = new Map(ROLE_TEMPLATES.map((template) => [template.id, template]));

export const roleTemplate = (id: string): RoleTemplate | undefined => byId.get(id);
