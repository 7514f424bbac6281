// Whether an employee has anything to answer from, and what to do when it has not.

import { isUuidInAnyCase } from '../../../public/common/identifiers.js';
import { textOf } from '../../../public/common/text.js';
import type { MaterializedRecord } from '../../../public/log/core.js';
import type { LoadedOrganization } from '../../workspace/organization-loader.js';
import { isRevoked } from '../employees.js';
import { professionalStandards } from '../occupational-standards.js';
import { approvedEvidence, countPendingLessons } from './evidence.js';

const STANDARDS_QUESTION = "Describe the employee's approved work standards and responsibilities.";

export function requireScope(organization: LoadedOrganization, employee: MaterializedRecord): void {
  if (!isUuidInAnyCase(organization.orgId) || !isUuidInAnyCase(employee.id)) {
    throw new Error('Invalid tenant agent scope');
  }
}

function verdict(revoked: boolean, sources: number, pending: number) {
  if (revoked) return ['AI_EMPLOYEE_REVOKED', 'Employee execution has been revoked.'] as const;
  if (sources > 0) {
    return [
      'READY',
      'Approved role references available. Node authorization is still verified at execution.',
    ] as const;
  }
  if (pending > 0) {
    const lessons = pending === 1 ? 'submitted lesson is' : 'submitted lessons are';
    return [
      'AI_TRAINING_REVIEW_REQUIRED',
      `Training review required: ${pending} ${lessons} awaiting owner/administrator review. Open AI Workforce > Learning & review center; verify the source before approving.`,
    ] as const;
  }
  return [
    'AI_SOURCE_EVIDENCE_REQUIRED',
    'No approved role references. Submit and review verified training or knowledge in AI Workforce before running this employee.',
  ] as const;
}

export function employeeSourceReadiness(
  organization: LoadedOrganization,
  employee: MaterializedRecord,
) {
  requireScope(organization, employee);
  const { id, values } = employee;
  const evidence = approvedEvidence(organization, id, 64).length;
  const standards = professionalStandards(values.templateId, STANDARDS_QUESTION).length;
  const pending = countPendingLessons(organization, id);
  const isGone = isRevoked(employee) || !organization.standing('ai-employee', id).isEnrolled();
  const [code, message] = verdict(isGone, evidence + standards, pending);
  return {
    employeeId: id,
    name: textOf(values.name),
    ready: code === 'READY',
    code,
    approvedEvidenceCount: evidence,
    roleStandardsCount: standards,
    pendingTrainingCount: pending,
    message,
  };
}
