// The node runs this module too.

import { deepFreeze } from '../../common/frozen.js';

export const DEPARTMENT_GROUPS = deepFreeze([
  { id: 'leadership', title: 'Leadership & AI Management', symbol: '\u2726' },
  { id: 'technology', title: 'Software & Technology', symbol: '\u2318' },
  { id: 'architecture', title: 'Architecture & Design', symbol: '\u25a7' },
  { id: 'creative', title: 'Marketing & Creative', symbol: '\u270e' },
  { id: 'sales', title: 'Sales & Customer Service', symbol: '\u25c9' },
  { id: 'operations', title: 'Office & Operations', symbol: '\u25a4' },
  { id: 'analytics', title: 'Analysis & Strategy', symbol: '\u25a5' },
  { id: 'finance', title: 'Finance & Governance', symbol: '\u25c7' },
  { id: 'people', title: 'People, Procurement & Research', symbol: '\u2691' },
  { id: 'field', title: 'Agriculture, Field & Trades', symbol: '\u2692' },
  { id: 'production', title: 'Manufacturing & Production', symbol: '\u25a3' },
  { id: 'transport', title: 'Transport & Logistics', symbol: '\u27a4' },
  { id: 'public', title: 'Public Service & Safety', symbol: '\u25c6' },
  { id: 'learning', title: 'Education & Training', symbol: '\u25a4' },
  { id: 'care', title: 'Health & Social Care', symbol: '\u2665' },
  { id: 'community', title: 'Community, Youth & Recreation', symbol: '\u2727' },
] as const);

export type DepartmentGroupId = (typeof DEPARTMENT_GROUPS)[number]['id'];
