// Who may be granted "tests.fixed", the scope that runs programs on the owner's machine.

import {
  type FeatureOrganization,
  isFeatureOrganization,
  MAKER_ORGANIZATION,
} from '../../../public/common/feature-organizations.js';
import { is } from '../../../public/common/shapes.js';
import { itemsByType, type MaterializedRecord } from '../../../public/log/core.js';
import { isActive, isKELVO, isOrvan } from '../../../public/workforce/named-employees.js';
import type { LoadedOrganization } from '../../workspace/organization-loader.js';

/**
 * The fields by which an engineer is recognized. Any editor can write them, so it is checked who
 * did.
 */
const IDENTITY = ['name', 'role', 'templateId', 'krtSeedKey'];

/** The same for the assignment that entitles them. */
const ASSIGNED = ['employeeId', 'portfolioKey', 'krtAssignmentKey'];

const DiagnosticSpecialist = is.object({
  templateId: is.oneOf('software-engineer'),
  role: is.oneOf('Wovent Systems Integrity Analyst'),
});
const DiagnosticAssignment = is.object({
  portfolioKey: is.oneOf('wovent'),
  krtAssignmentKey: is.oneOf('wovent:kelvo'),
  description: is.text({ min: 31 }),
});

export function fixedTestEnrollmentPolicy(
  asked: {
    readonly organization?: LoadedOrganization;
    readonly employee?: MaterializedRecord;
  },
  maker: FeatureOrganization = MAKER_ORGANIZATION,
): { readonly allowed: boolean; readonly reason: string } {
  const { organization, employee } = asked;
  if (
    organization?.orgId !== maker.id ||
    !isFeatureOrganization(maker, organization.org) ||
    organization.org.kind !== 'corporation' ||
    !employee?.id ||
    !isActive(employee) ||
    !organization.standing('ai-employee', employee.id).isWritten(IDENTITY)
  ) {
    const reason = 'Fixed diagnostics are limited to registered KRT engineering staff';
    return { allowed: false, reason };
  }
  const assignments = itemsByType(organization.ops, 'ai-assignment')
    .filter(({ values }) => values.employeeId === employee.id)
    .filter(({ id }) => organization.standing('ai-assignment', id).isWritten(ASSIGNED))
    .map(({ values }) => values);
  if (isOrvan(employee) && assignments.length > 0) {
    return { allowed: true, reason: 'Assigned KRT software engineer Orvan' };
  }
  if (
    isKELVO(employee) &&
    DiagnosticSpecialist(employee.values) &&
    assignments.some(DiagnosticAssignment)
  ) {
    const reason = 'KRT-only assigned WOVENT KELVO read-only diagnostic specialist';
    return { allowed: true, reason };
  }
  return {
    allowed: false,
    reason:
      "Fixed tests require Orvan's engineering assignment or KELVO's registered WOVENT diagnostic assignment",
  };
}
