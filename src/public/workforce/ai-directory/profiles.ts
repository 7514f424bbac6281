// The node runs this module too.

import { deepFreeze } from '../../common/frozen.js';
import { ROLE_TEMPLATES, type RoleTemplate } from '../ai-role-catalog.js';
import {
  INDUSTRIES,
  INDUSTRY_ROLE_TEMPLATES,
  type IndustryRoleTemplate,
} from '../industry-role-catalog.js';
import { MANAGER_ROLE } from '../named-employees.js';
import { ASSISTANT_PROFILE } from './assistant.js';
import { FAMILY_NAMES, FIRST_NAMES } from './names.js';
import { PRESETS } from './presets.js';
import type { DirectoryProfile } from './profile.js';

function specialistProfile(template: RoleTemplate): DirectoryProfile {
  const preset = PRESETS[template.id];
  if (!preset) throw new Error(`Missing directory role: ${template.id}`);
  return {
    id: template.id,
    templateId: template.id,
    name: preset.name,
    groupId: preset.groupId,
    industryId: 'cross-industry',
    industryTitle: 'Cross-industry',
    title: template.title,
    department: template.department,
    specialty: preset.specialty,
    mission: preset.mission,
    acceptance: preset.acceptance,
    template,
  };
}

const industryTitles = new Map(INDUSTRIES.map((industry) => [industry.id, industry.title]));

function industryProfile(template: IndustryRoleTemplate, position: number): DirectoryProfile {
  const firstName = FIRST_NAMES[position % FIRST_NAMES.length];
  const familyName = FAMILY_NAMES[Math.floor(position / FIRST_NAMES.length) % FAMILY_NAMES.length];
  return {
    id: template.id,
    templateId: template.id,
    name: `${firstName} ${familyName}`,
    groupId: template.groupId,
    industryId: template.industryId,
    industryTitle: industryTitles.get(template.industryId) ?? template.department,
    title: template.title,
    department: template.department,
    specialty: template.specialty,
    mission: template.mission,
    acceptance: template.acceptance,
    template,
  };
}

/** Every profile: the assistant, the cross-industry specialists, then the industry roles. */
export const AI_DIRECTORY: readonly DirectoryProfile[] = deepFreeze([
  ASSISTANT_PROFILE,
  // The assistant above replaces the catalog's own manager role.
  ...ROLE_TEMPLATES.filter(({ id }) => id !== MANAGER_ROLE).map(specialistProfile),
  ...INDUSTRY_ROLE_TEMPLATES.map(industryProfile),
]);

const distinct = (values: readonly string[]): boolean => new Set(values).size === values.length;

// Ids and names must be unique: employee records store the ids, and people tell employees apart by
// their names.
if (
  !distinct(AI_DIRECTORY.map((profile) => profile.id)) ||
  !distinct(AI_DIRECTORY.map((profile) => profile.name))
) {
  throw new Error('Employee directory IDs or names duplicated');
}
