// The node runs this module too.

// The employees that pages and node know by name. Whether the organization must be the maker's, and
// whether a revoked employee counts, is the caller's to say.

import { textOf } from '../common/text.js';
import { type MaterializedRecord, type OperationLog, recordsOf } from '../log/core.js';

type Employee = Pick<MaterializedRecord, 'values'>;

export const MANAGER_ROLE = 'universal-ai-manager';
/** The directory profile from which a manager is made. */
export const MANAGER_TEMPLATE = 'vesk-universal';

/**
 * The id for an organization's new manager: the organization's own, counted on. Two who make one at the
 * same time so write the same record, and the organization gets one manager. The id of an earlier manager
 * is never used again, since the permissions that it had would count for the new one.
 */
export function newManagerId(log: OperationLog | undefined, organizationId: string): string {
  const record = recordsOf(log);
  const [start, end] = [
    organizationId.slice(0, -12),
    Number.parseInt(organizationId.slice(-12), 16),
  ];
  for (let next = end + 1; ; next += 1) {
    const id = start + (next % 2 ** 48).toString(16).padStart(12, '0');
    if (!record('ai-employee', id)) return id;
  }
}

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
