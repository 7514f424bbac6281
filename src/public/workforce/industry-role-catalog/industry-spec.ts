// The shape of the role tables beside this module.

import type { DepartmentGroupId } from '../ai-role-catalog.js';

/**
 * A job title and its duties. The duties are a noun phrase that reads both after "Your specific
 * work is" and after "Prepare and coordinate". Staffing matches objectives against their words, so
 * they name the records and work products of the trade as people ask for them.
 */
type RoleSpec = readonly [title: string, duties: string];

export interface IndustrySpec {
  readonly id: string;
  readonly title: string;
  readonly groupId: DepartmentGroupId;
  readonly roles: readonly RoleSpec[];
}
