// The node runs this module too.

// The ids and keys by which the maker's records are recognized. They have a module of their own,
// because the packs are too large to be loaded just for that.

import { MAKER_ORGANIZATION } from '../../common/feature-organizations.js';

export const KRT_CANONICAL_ORG_ID = MAKER_ORGANIZATION.id;
export const KRT_WORKFORCE_PACK = 'krt-company-workforce-2026-11-19-v1';
export const KRT_ADVANCED_PACK = 'krt-policy-source-evidence-20261119-v2';

/** The `krtTrainingKnowledgeKey` of an employee's source map. */
export const roleSourceKey = (employeeId: string): string =>
  `${KRT_WORKFORCE_PACK}:reference:${employeeId}`;

/** The `krtAdvancedSourceKey` of an employee's policy source map. */
export const policySourceKey = (employeeId: string): string =>
  `${KRT_ADVANCED_PACK}:source:${employeeId}`;
