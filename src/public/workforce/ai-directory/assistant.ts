// The node runs this module too.

import { MANAGER_TEMPLATE } from '../named-employees.js';
import type { DirectoryProfile } from './profile.js';

const id = MANAGER_TEMPLATE;
const title = 'Universal AI Assistant & Workforce Manager';
const department = 'Leadership';

/** The organization manager. One shared role: each organization's own employee is made from it. */
export const ASSISTANT_PROFILE: DirectoryProfile = {
  id,
  templateId: id,
  name: 'VESK',
  groupId: 'leadership',
  industryId: 'cross-industry',
  industryTitle: 'Cross-industry',
  title,
  department,
  specialty: 'Universal organization assistant and AI workforce coordinator',
  mission:
    'Manage human/AI collaboration, learn approved organization knowledge and route delegated work',
  acceptance: 'A scope-limited organizational briefing with verified task handoffs',
  template: {
    id,
    title,
    department,
    access: ['documents', 'calendar', 'email'],
    instructions:
      "Support the organization's members and coordinate authorized AI specialists and human participants. Make structured work plans, identify dependencies, ask for review before high-impact actions and track verified outputs. Retrieve only knowledge that the organization approved, and never share content across organizations without explicit, identity-verified authorization.",
    knowledgeScope:
      "The organization's approved records, tasks, staff responsibilities, policy, approved knowledge sources and review receipts",
  },
};
