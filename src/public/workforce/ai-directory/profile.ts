import type { DepartmentGroupId, RoleTemplate } from '../ai-role-catalog.js';

/** A job that an organization can hire an AI employee into: never a qualification or a permission. */
export interface DirectoryProfile {
  readonly id: string;
  /** Always the id; employee records store it under this name. */
  readonly templateId: string;
  readonly name: string;
  readonly groupId: DepartmentGroupId;
  readonly industryId: string;
  readonly industryTitle: string;
  readonly title: string;
  readonly department: string;
  /** The field of practice. */
  readonly specialty: string;
  /** The work the employee prepares and coordinates. */
  readonly mission: string;
  /** The deliverable that proves a task done. */
  readonly acceptance: string;
  readonly template: RoleTemplate;
}
