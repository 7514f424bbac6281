// From an organization's log to the patches that give each pending lesson its review team.

import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import { fieldsOf } from '../../../public/common/fields.js';
import { compareTexts, textOf } from '../../../public/common/text.js';
import { type Author, NODE, type StandingOf } from '../../../public/log/authorship.js';
import {
  itemsByType,
  type MaterializedRecord,
  type OperationLog,
} from '../../../public/log/core.js';
import { isNamedVESK } from '../../../public/workforce/named-employees.js';
import { awaitsReview, isDelegationEnabled } from '../../../public/workforce/vouched.js';
import { sha256Hex } from '../../common/digests.js';
import type { LoadedOrganization } from '../../workspace/organization-loader.js';
import type { RoomChange } from '../../workspace/room-writer.js';
import { presentEmployees } from '../employees.js';
import { createTeamChoice, type ReviewTeam } from './review-teams.js';
import { REVIEWER_PREFERENCES, type ReviewerPreferences } from './reviewer-preferences.js';

export const DELEGATION_VERSION = 'vesk-training-team-delegation.v1';

const PASSED = 'source-and-hash-present-awaiting-peer-review';
const RESOLVED = 'review-sources-resolved';
const HIGH_RISK = /youth|medical|clinical|patient|payroll|private|secret/i;

/** The review of one employee's pending lessons. */
interface Review extends ReviewTeam {
  readonly assignmentId: string;
  readonly previous: MaterializedRecord | undefined;
  readonly subject: MaterializedRecord;
  readonly teamName: string;
  readonly lessons: readonly (Pick<MaterializedRecord, 'id' | 'values'> & {
    readonly precheck: string;
  })[];
}

interface Planning {
  readonly organizationId: string;
  readonly managerId: string;
  readonly now: string;
}

type Log = Pick<LoadedOrganization, 'ops' | 'standing'>;

export const findNamedManager = (organization: Log): MaterializedRecord | undefined =>
  presentEmployees(organization, isNamedVESK)[0];

const isNode = ({ userId }: Author): boolean => userId === NODE;

function precheckOf({ values }: MaterializedRecord, organizationId: string): string {
  const { content, sourceRef } = values;
  if (values.scopeOrganizationId !== organizationId) return 'wrong-tenant-hold';
  if (typeof content !== 'string' || values.sourceSha256 !== sha256Hex(content)) {
    return 'hash-mismatch-hold';
  }
  if (HIGH_RISK.test(textOf(values.dataClassification))) return 'confidential-human-only';
  return typeof sourceRef === 'string' && sourceRef.trim() ? PASSED : 'source-verification-needed';
}

const byId = (a: MaterializedRecord, b: MaterializedRecord): number => compareTexts(a.id, b.id);

function tally(keys: readonly string[]): Record<string, number> {
  const counts = new Map<string, number>();
  for (const key of keys) counts.set(key, (counts.get(key) ?? 0) + 1);
  return Object.fromEntries(counts);
}

function assignmentChanges(review: Review, planning: Planning): RoomChange[] {
  const { subject, lead, checker, teamName, lessons } = review;
  const lessonIds = lessons.map(({ id }) => id);
  const failures = lessons.filter(({ precheck }) => precheck !== PASSED).length;
  const stored = fieldsOf(review.previous?.values);
  const storedTeam = fieldsOf(stored.reviewTeam);
  if (
    // A closed assignment is opened again. Otherwise nobody would find the team when the same
    // lessons wait once more.
    stored.state !== RESOLVED &&
    isDeepStrictEqual(stored.trainingReviewRecordIds, lessonIds) &&
    stored.employeeId === lead.id &&
    storedTeam.secondEmployeeId === checker.id &&
    storedTeam.department === teamName &&
    stored.trainingPrecheckFailures === failures
  ) {
    return [];
  }
  const patch = {
    assignmentKind: DELEGATION_VERSION,
    trainingSubjectEmployeeId: subject.id,
    employeeId: lead.id,
    employeeName: lead.name,
    title: `VESK training review: ${textOf(subject.values.name)} (${lessons.length} sources)`,
    description:
      'Review only the referenced organization-scoped learning records, source identity, hash integrity, professional boundaries, and correctness. Record peer findings; do not approve lessons, certify professional competence, grant access, or execute external actions. Escalate to an authorized human reviewer.',
    trainingReviewRecordIds: lessonIds,
    trainingPrecheckFailures: failures,
    reviewTeam: {
      leadEmployeeId: lead.id,
      leadName: lead.name,
      secondEmployeeId: checker.id,
      secondName: checker.name,
      managerEmployeeId: planning.managerId,
      managerName: 'VESK',
      department: teamName,
      requiredHumanReviewerRole: 'organization-owner-or-authorized-admin',
    },
    managedBy: 'VESK',
    status: 'review-assigned-to-team',
    state: 'awaiting-independent-peer-review',
    humanSignoffRequired: true,
    professionalCompetenceCertified: false,
    externalActionsAuthorized: false,
    scopeOrganizationId: planning.organizationId,
    delegationVersion: DELEGATION_VERSION,
    delegatedAt: planning.now,
  };
  return [{ entityType: 'ai-assignment', entityId: review.assignmentId, patch }];
}

function lessonChanges(review: Review, { managerId, now }: Planning): RoomChange[] {
  const { assignmentId, lead, checker, teamName } = review;
  return review.lessons
    .filter(
      ({ values, precheck }) =>
        values.delegationAssignmentId !== assignmentId ||
        values.delegationReviewerId !== lead.id ||
        values.delegationBackupReviewerId !== checker.id ||
        values.delegationTeam !== teamName ||
        values.delegationPrecheck !== precheck,
    )
    .map(({ id, precheck }) => ({
      entityType: 'ai-training',
      entityId: id,
      patch: {
        delegationAssignmentId: assignmentId,
        delegationReviewerId: lead.id,
        delegationReviewerName: lead.name,
        delegationBackupReviewerId: checker.id,
        delegationBackupReviewerName: checker.name,
        delegationManagerId: managerId,
        delegationManager: 'VESK',
        delegationTeam: teamName,
        delegationPrecheck: precheck,
        delegationState: 'assigned-pending-independent-review',
        delegationAt: now,
        automaticPeerApproval: false,
        independentlyQualified: false,
      },
    }));
}

const closingChange = ({ id }: MaterializedRecord, closedAt: string): RoomChange => ({
  entityType: 'ai-assignment',
  entityId: id,
  patch: {
    state: RESOLVED,
    status: 'source-status-closed-human-approval-not-implied',
    closedAt,
    professionalCompetenceCertified: false,
  },
});

export function planTrainingDelegations(options: {
  readonly organizationId: string;
  readonly organizationName: string;
  readonly ops: OperationLog;
  readonly standing: StandingOf;
  readonly now?: string;
  /** Plans also where delegation is not enabled. */
  readonly force?: boolean;
  /** Picks every team afresh. */
  readonly rebalance?: boolean;
  readonly preferences?: ReviewerPreferences;
}) {
  const { organizationId, organizationName, ops, standing } = options;
  const { now = new Date().toISOString() } = options;
  const { force = false, rebalance = false, preferences = REVIEWER_PREFERENCES } = options;
  const manager = findNamedManager(options);
  if (!manager) throw new Error('Registered VESK manager required');
  if (!force && !isDelegationEnabled(standing, manager)) {
    const stats = { pending: 0, assigned: 0, teams: 0, blocked: 0, alreadyAssigned: 0 };
    return { enabled: false, changes: [], stats } as const;
  }

  const pending = itemsByType(ops, 'ai-training')
    .filter((lesson) => awaitsReview(standing, lesson))
    .sort(byId);
  const lessonsByEmployee = new Map<unknown, MaterializedRecord[]>();
  for (const lesson of pending) {
    const group = lessonsByEmployee.get(lesson.values.employeeId) ?? [];
    group.push(lesson);
    lessonsByEmployee.set(lesson.values.employeeId, group);
  }
  const delegations = new Map(
    itemsByType(ops, 'ai-assignment')
      .filter(
        ({ id, values }) =>
          values.assignmentKind === DELEGATION_VERSION &&
          standing('ai-assignment', id).isWritten(['assignmentKind', 'description'], isNode),
      )
      .map((delegation) => [delegation.values.trainingSubjectEmployeeId, delegation]),
  );

  const staff = itemsByType(ops, 'ai-employee').sort(byId);
  const chooseTeam = createTeamChoice(staff, organizationName, preferences);
  const reviews = staff.flatMap((subject): Review | [] => {
    const lessons = lessonsByEmployee.get(subject.id);
    if (!lessons) return [];
    const previous = delegations.get(subject.id);
    const { lead, checker } = chooseTeam(subject, rebalance ? null : previous?.values.reviewTeam);
    return {
      lead,
      checker,
      assignmentId: previous?.id ?? randomUUID(),
      previous,
      subject,
      teamName: textOf(subject.values.department) || 'Cross-functional review',
      lessons: lessons.map((each) => ({
        id: each.id,
        values: each.values,
        precheck: precheckOf(each, organizationId),
      })),
    };
  });

  const planning = { organizationId, managerId: manager.id, now };
  const delegating = reviews.flatMap((review) => [
    ...assignmentChanges(review, planning),
    ...lessonChanges(review, planning),
  ]);
  const open = new Set(reviews.map(({ previous }) => previous));
  const closing = [...delegations.values()]
    .filter((delegation) => !open.has(delegation) && delegation.values.state !== RESOLVED)
    .map((delegation) => closingChange(delegation, now));

  const prechecks = reviews.flatMap(({ lessons }) => lessons.map(({ precheck }) => precheck));
  const assigned = delegating.filter(({ entityType }) => entityType === 'ai-training').length;
  return {
    enabled: true,
    changes: [...delegating, ...closing],
    stats: {
      pending: pending.length,
      assigned,
      teams: delegating.length - assigned,
      blocked: prechecks.filter((precheck) => precheck !== PASSED).length,
      alreadyAssigned: prechecks.length - assigned,
      orphaned: pending.length - prechecks.length,
      prechecks: tally(prechecks),
      teamLeads: tally(reviews.map(({ lead }) => lead.name)),
    },
  } as const;
}
