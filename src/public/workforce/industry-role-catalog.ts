// The node runs this module too.

// The industry roles that an AI employee can be hired into. Only a title and a short duty phrase
// are kept for each; every text of a role is made from them, so all roles carry the same limits.
// Employee records store the role ids: a new role may add one, but none may change.

import { deepFreeze } from '../common/frozen.js';
import type { DepartmentGroupId, Integration } from './ai-role-catalog.js';
import type { IndustrySpec } from './industry-role-catalog/industry-spec.js';
import { INDUSTRY_SPECS } from './industry-role-catalog/industry-specs.js';

/** The integrations that a role asks for, by its industry's group. */
const ACCESS_BY_GROUP: Readonly<Record<DepartmentGroupId, readonly Integration[]>> = {
  leadership: ['documents', 'calendar', 'email'],
  operations: ['documents', 'calendar', 'email'],
  field: ['documents', 'filesystem', 'devices'],
  architecture: ['documents', 'filesystem'],
  production: ['documents', 'filesystem', 'devices'],
  sales: ['crm', 'documents', 'email'],
  transport: ['documents', 'calendar', 'devices'],
  technology: ['repositories', 'github', 'documents'],
  creative: ['documents', 'social'],
  finance: ['documents', 'accounting'],
  public: ['documents', 'calendar'],
  learning: ['documents', 'calendar'],
  care: ['documents', 'calendar'],
  community: ['documents', 'calendar', 'email'],
  analytics: ['documents', 'filesystem'],
  people: ['documents', 'email', 'calendar'],
};

// These match inside words too: "Paralegal" is legal work and "Surveyor" survey work.
const REGULATED_TITLE = new RegExp(
  [
    'clinical',
    'physician',
    'nurse',
    'pharmacist',
    'dentist',
    'dietitian',
    'veterinarian',
    'legal',
    'court',
    'police',
    'fire service',
    'paramedic',
    'inspection',
    'inspector',
    'electrician',
    'plumber',
    'engineer',
    'architect',
    'survey',
    'medical',
    'health',
    'safety',
    'customs',
    'airworthiness',
    'hazardous',
    'youth safety',
    'child',
    'social worker',
    'financial',
    'underwriter',
    'claims',
    'immigration',
    'real estate agent',
    'loan officer',
    'conservation officer',
  ].join('|'),
  'i',
);

/** Whether a title speaks of work whose decisions need a qualified human's sign-off. */
export const isRegulatedTitle = (title: string): boolean => REGULATED_TITLE.test(title);

const slug = (title: string): string =>
  title
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');

function industryRole(industry: IndustrySpec, title: string, duties: string) {
  const requiresHumanSignoff = isRegulatedTitle(title);
  return {
    id: `${industry.id}--${slug(title)}`,
    title,
    department: industry.title,
    industryId: industry.id,
    groupId: industry.groupId,
    access: [...ACCESS_BY_GROUP[industry.groupId]],
    instructions:
      `Act as the ${title} AI support specialist within ${industry.title}. ` +
      `Your specific work is ${duties}. ` +
      'Check source provenance, compare current organization procedures, draft deliverables, ' +
      'identify conflicting data and ask questions about missing evidence. Coordinate reviewed ' +
      'tasks with the organization manager and human colleagues. Do not claim licensed status, ' +
      'perform physical operations, make decisions reserved for qualified humans, or access any ' +
      'connector without a separately approved grant.' +
      (requiresHumanSignoff
        ? ' All regulated, clinical, safety-critical or legally significant decisions require the ' +
          "appropriate qualified human's review and sign-off."
        : ''),
    knowledgeScope:
      `Only approved ${industry.title} organizational procedures, relevant role-specific ` +
      'standards, source-attributed case materials, lawful records and assigned task documents.',
    specialty: duties,
    mission:
      `Prepare and coordinate ${duties}; ` +
      'check the current organization policy and evidence before drafting outputs',
    acceptance:
      `A source-linked and reviewer-approved ${title.toLowerCase()} work package addressing ` +
      `${duties}, with clearly recorded uncertainties and sign-off requirements`,
    requiresHumanSignoff,
  };
}

export type IndustryRoleTemplate = ReturnType<typeof industryRole>;

/** The industries, in catalog order. */
export const INDUSTRIES: readonly Omit<IndustrySpec, 'roles'>[] = deepFreeze(
  INDUSTRY_SPECS.map(({ id, title, groupId }) => ({ id, title, groupId })),
);

/** Every industry role, industry by industry. */
export const INDUSTRY_ROLE_TEMPLATES: readonly IndustryRoleTemplate[] = deepFreeze(
  INDUSTRY_SPECS.flatMap((industry) =>
    industry.roles.map(([title, duties]) => industryRole(industry, title, duties)),
  ),
);

if (
  new Set(INDUSTRY_ROLE_TEMPLATES.map((role) => role.id)).size !== INDUSTRY_ROLE_TEMPLATES.length
) {
  throw new Error('Industry role IDs must be unique');
}
