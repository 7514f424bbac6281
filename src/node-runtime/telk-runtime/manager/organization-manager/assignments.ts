// Writes a piece of work into the workspace, once: the missing employees, and an assignment for each role.

import { randomUUID } from 'node:crypto';
import { isFeatureOrganization } from '../../../../public/common/feature-organizations.js';
import type { Fields } from '../../../../public/common/fields.js';
import { isUuidInAnyCase } from '../../../../public/common/identifiers.js';
import { cutText, textOf } from '../../../../public/common/text.js';
import { itemsByType } from '../../../../public/log/core.js';
import { vouchedText } from '../../../../public/workforce/vouched.js';
import { sha256Hex } from '../../../common/digests.js';
import { hiredEmployees } from '../../../workforce/employees.js';
import { managedTask } from '../../../workforce/task-text.js';
import type { Asker } from '../../../workforce/unattended-work.js';
import { type LoadedOrganization, liveRecord } from '../../../workspace/organization-loader.js';
import type { RoomChange, RoomDecision } from '../../../workspace/room-writer.js';
import { selectVESKCorraDraftSource } from '../../work-basis/document-effect-selector.js';
import {
  isManagersOwn,
  type SourceType,
  type VerifiedWorkContext,
  workContextOf,
} from '../../work-basis/organization-work-context.js';
import { recordKeyOf } from '../organization-work-observer.js';
import { barredEmployees, type LastGrants } from './barred-employees.js';
import { MOST_EMPLOYEES, newEmployee } from './employee-records.js';
import { type ManagerServices, managerRefusal, requireManager, timestamp } from './services.js';
import { hiringFields, planVESKStaffing, type TeamSlot } from './staffing.js';

export interface Work extends Asker {
  /** Trimmed. */
  readonly objective: string;
  /** A direct request is "assistant" and has no source record. */
  readonly sourceType: SourceType | 'assistant';
  readonly sourceId: string | null;
  readonly sourceAuthorId: string | null;
  readonly sourceAuthorIdentityVerified: boolean;
  /** Whether the record's earlier assignments are taken up again, since their work never began. */
  readonly isRepeated: boolean;
}

export interface PreparedAssignment {
  readonly id: string;
  readonly employeeId: string;
  readonly employeeName: string;
  readonly newEmployee: boolean;
}

export interface Preparation {
  readonly assignments: readonly PreparedAssignment[];
  readonly riskHeld: boolean;
  readonly alreadyRecorded: boolean;
}

const HELD = { changes: [], answer: { assignments: [], riskHeld: true, alreadyRecorded: false } };

/**
 * Identifies a piece of work by its objective and source, whatever the objective's letter case and
 * spacing.
 */
export const workKeyOf = ({ organizationId, sourceType, sourceId, objective }: Work): string =>
  sha256Hex(
    JSON.stringify([
      organizationId,
      sourceType,
      sourceId,
      objective.toLowerCase().replace(/\s+/g, ' '),
    ]),
  );

function recordedAssignments(
  { ops, orgId, standing }: LoadedOrganization,
  isWanted: (values: Fields) => boolean,
) {
  const recorded = itemsByType(ops, 'ai-assignment').filter(
    (assignment) =>
      assignment.values.scopeOrganizationId === orgId &&
      isWanted(assignment.values) &&
      isManagersOwn(standing, assignment),
  );
  // The log lists the last written first, which would let the reviewer work before the lead.
  const isLead = ({ values }: (typeof recorded)[number]) => Number(values.teamStage === 'lead');
  return recorded
    .sort((a, b) => isLead(b) - isLead(a))
    .map((assignment) => ({
      id: assignment.id,
      employeeId: textOf(assignment.values.employeeId),
      employeeName: vouchedText(standing, assignment, 'employeeName'),
      newEmployee: false,
    }));
}

function sourceFields(work: Work, context: VerifiedWorkContext | null) {
  const isAuthorKnown = work.sourceAuthorIdentityVerified && isUuidInAnyCase(work.sourceAuthorId);
  return {
    managerSourceType: work.sourceType,
    managerSourceId: work.sourceId,
    requesterUserId: work.requester.userId,
    sourceAuthorUserId: isAuthorKnown ? work.sourceAuthorId : null,
    sourceAuthorIdentityVerified: isAuthorKnown,
    veskPinnedWorkContextSha256: context?.sourceSha256 ?? null,
    veskPinnedContextWriter: context?.writerUserId ?? null,
  };
}

const taskTexts = (objective: string, specialist: string) => ({
  title: `VESK: ${cutText(objective, 130)}`,
  description: cutText(managedTask(objective, specialist), 1800),
});

/** Pins a record's earlier assignments to the record as it is now. The employees stay the same. */
function repeatReview(
  organization: LoadedOrganization,
  work: Work,
  context: VerifiedWorkContext | null,
): RoomDecision<Preparation> {
  const key = recordKeyOf(work.sourceType, work.sourceId);
  const assignments = recordedAssignments(
    organization,
    ({ managerSourceType, managerSourceId }) =>
      recordKeyOf(managerSourceType, managerSourceId) === key,
  );
  const changes = assignments.map(({ id, employeeId }): RoomChange => {
    const employee = liveRecord(organization, 'ai-employee', employeeId);
    // These words become an order of the owner's, so an editor's must not be among them.
    const specialist = employee ? vouchedText(organization.standing, employee, 'role') : '';
    const patch = {
      ...taskTexts(work.objective, specialist),
      ...sourceFields(work, context),
      veskManagerWorkKey: workKeyOf(work),
    };
    return { entityType: 'ai-assignment', entityId: id, patch };
  });
  return { changes, answer: { assignments, riskHeld: false, alreadyRecorded: true } };
}

/**
 * The fields of the assignment for one member of a team. A document controller with a fitting
 * source is asked to draft from it.
 */
function slotFields({ ops, standing }: LoadedOrganization, work: Work, slot: TeamSlot) {
  const { organizationId, objective } = work;
  const { profile, employeeId } = slot;
  const source =
    profile.id === 'document-controller' && employeeId
      ? selectVESKCorraDraftSource({
          ops,
          standing,
          employeeId,
          organizationId,
          objective,
        })
      : null;
  return {
    employeeName: slot.employeeName,
    ...taskTexts(objective, profile.title),
    teamStage: slot.stage,
    veskInternalDocumentDraft: source !== null,
    veskSourceBoundDraft: source !== null,
    veskDocumentIntegrityVerificationRequired: source !== null,
    telkDocumentDraftSourceId: source?.sourceId ?? null,
    telkDocumentDraftSourceSha256: source?.sourceSha256 ?? null,
  };
}

export function prepareAssignments(
  services: ManagerServices,
  organization: LoadedOrganization,
  work: Work,
  lastGrants: LastGrants,
): RoomDecision<Preparation> {
  const { organizationId, objective, sourceType, sourceId, sourceAuthorId } = work;
  const { ops, org, standing } = organization;
  const managedBy = requireManager(organization).id;
  const needsContext = work.sourceAuthorIdentityVerified && sourceType !== 'assistant';
  const context = needsContext
    ? workContextOf(organization, { sourceType, sourceId, expectedWriterUserId: sourceAuthorId })
    : null;
  if (needsContext && !context) return HELD;
  const { riskHeld, team } = planVESKStaffing({
    objective,
    ops,
    standing,
    organizationId,
    sourceType: sourceType === 'assistant' ? undefined : sourceType,
    barred: barredEmployees(organization, lastGrants),
  });
  if (riskHeld) return HELD;
  if (work.isRepeated) return repeatReview(organization, work, context);

  const workKey = workKeyOf(work);
  const recorded = recordedAssignments(
    organization,
    ({ veskManagerWorkKey }) => veskManagerWorkKey === workKey,
  );
  if (recorded.length > 0) {
    return { changes: [], answer: { assignments: recorded, riskHeld, alreadyRecorded: true } };
  }
  const employees = itemsByType(ops, 'ai-employee');
  const newcomers = team.filter((slot) => slot.requiresNewEmployee).length;
  if (hiredEmployees(organization).length + newcomers > MOST_EMPLOYEES) {
    throw managerRefusal(429, 'Organization AI workforce capacity reached');
  }

  function hire(slot: TeamSlot, employeeId: string): RoomChange {
    const fields = hiringFields(slot);
    const isTaken = employees.some(({ values }) => values.name === fields.name);
    return newEmployee(services, organizationId, employeeId, {
      ...fields,
      name: isTaken ? `${fields.name} ${employeeId.slice(0, 6)}` : fields.name,
      managerCreated: true,
      managerWorkKey: workKey,
      managedBy,
    });
  }

  const isOnProduct = isFeatureOrganization(services.maker, org) && /\bwovent\b/i.test(objective);
  const changes: RoomChange[] = [];
  const assignments = team.map((slot) => {
    const [id, employeeId] = [randomUUID(), slot.employeeId ?? randomUUID()];
    if (slot.requiresNewEmployee) changes.push(hire(slot, employeeId));
    const patch = {
      employeeId,
      ...slotFields(organization, work, slot),
      ...sourceFields(work, context),
      scopeOrganizationId: organizationId,
      managedBy,
      portfolioKey: isOnProduct ? 'wovent' : null,
      veskManagerWorkKey: workKey,
      reviewState: 'pending',
      state: 'awaiting-executor',
      requiresHumanAcceptance: true,
      professionalCompetenceCertified: false,
      createdAt: timestamp(services),
    };
    changes.push({ entityType: 'ai-assignment', entityId: id, patch });
    const { employeeName, requiresNewEmployee } = slot;
    return { id, employeeId, employeeName, newEmployee: requiresNewEmployee };
  });
  return { changes, answer: { assignments, riskHeld, alreadyRecorded: false } };
}
