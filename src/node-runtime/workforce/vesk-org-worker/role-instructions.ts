// What an employee is told about its own job before every task.

import {
  isFeatureOrganization,
  MAKER_ORGANIZATION,
  SCOUT_GROUP_ORGANIZATION,
} from '../../../public/common/feature-organizations.js';
import { cutText, textOf } from '../../../public/common/text.js';
import type { MaterializedRecord } from '../../../public/log/core.js';
import { LONGEST_ROLE_TEXT } from '../../../public/workforce/read-text.js';
import { vouchedText } from '../../../public/workforce/vouched.js';
import type { LoadedOrganization } from '../../workspace/organization-loader.js';
import { isRevoked } from '../employees.js';
import type { Features } from '../features.js';

/** The maker's playbook for one of its own employees, or the empty text. */
export function krtEmployeeRoleScope(
  { org }: LoadedOrganization,
  employee: MaterializedRecord,
  { maker = MAKER_ORGANIZATION, playbooks }: Features = {},
): string {
  if (!isFeatureOrganization(maker, org) || isRevoked(employee)) return '';
  const playbook = playbooks?.get(textOf(employee.values.name));
  if (!playbook) return '';
  return [
    'KRT-exclusive company role playbook. This describes duties; it is not an approved private company record, a professional qualification, or an external-tool authorization.',
    `Company employee mandate: ${playbook.mandate}.`,
    `Job workflow: ${playbook.workflow}.`,
    `Expected human-reviewed deliverable: ${playbook.deliverable}.`,
    `Primary company project: ${playbook.project}.`,
    'Never draw private sources or personal information from another organization.',
  ].join('\n');
}

export function roleInstructions(
  organization: LoadedOrganization,
  employee: MaterializedRecord,
  features: Features,
): string {
  const { scoutGroup = SCOUT_GROUP_ORGANIZATION } = features;
  // A model follows these, so an editor's words must not get among them.
  const given = (field: string): string => vouchedText(organization.standing, employee, field);
  const isScoutGroup = isFeatureOrganization(scoutGroup, organization.org);
  const parts = [
    isScoutGroup ? cutText(given('scoutsRoleInstructions'), 700) : '',
    cutText(given('instructions'), LONGEST_ROLE_TEXT),
    krtEmployeeRoleScope(organization, employee, features),
  ];
  return cutText(parts.filter(Boolean).join('\n\n'), 1800);
}
