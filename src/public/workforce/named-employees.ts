// The node runs this module too.

// The employees that pages and node know by name. Whether the organization must be the maker's, and
// whether a revoked employee counts, is the caller's to say.

import { textOf } from '../common/text.js';
import type { MaterializedRecord } from '../log/core.js';

type Employee = Pick<MaterializedRecord, 'values'>;

export const MANAGER_ROLE = 'universal-ai-manager';
/** The directory profile from which a manager is made. */
export const MANAGER_TEMPLATE = 'vesk-universal';

export const isVESK = ({ values }: Employee): boolean =>
  values.managementRole === MANAGER_ROLE || values.name === 'VESK';

/** The delegation of training reviews knows its manager by name alone. */
export const isNamedVESK = ({ values }: Employee): boolean =>
  textOf(values.name).trim().toLowerCase() === 'vesk';

export const isOrvan = ({ values }: Employee): boolean =>
  values.name === 'Orvan' && values.templateId === 'software-engineer';

export const isKELVO = ({ values }: Employee): boolean =>
  values.name === 'KELVO' && values.krtSeedKey === 'krt-role-kelvo';

/** These can audit a spreadsheet, and check a colleague's audit. */
export const ANALYST_ROLES: readonly string[] = ['data-analyst', 'financial-analyst'];

export const isAnalyst = ({ values }: Employee): boolean =>
  ANALYST_ROLES.some((role) => role === values.templateId);

export const isActive = ({ values }: Employee): boolean => values.executionState !== 'revoked';
