// The node runs this module too.

// The marks by which the maker's records are known, apart from the packs that are too large to load
// for that.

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
