// Everything that must still hold for a claimed step before any model or tool is used.

import { isUuidInAnyCase } from '../../../../public/common/identifiers.js';
import { is } from '../../../../public/common/shapes.js';
import type { MaterializedRecord } from '../../../../public/log/core.js';
import { isVESK } from '../../../../public/workforce/named-employees.js';
import type { ManagerPrincipal } from '../../../accounts/auth-service/principals.js';
import { succeeds } from '../../../common/refusal.js';
import { activeEmployee } from '../../../workforce/employees.js';
import type { Scope } from '../../../workforce/node-authority.js';
import { requireOrderedWords } from '../../../workforce/ordered-words.js';
import {
  createPortableTask,
  type PortableTask,
  portableSha256,
} from '../../../workforce/telk-portable-contract.js';
import type { LoadedOrganization } from '../../../workspace/organization-loader.js';
import { NOT_BEGUN } from '../../effects/skill-result.js';
import type { SpecialistEffectHost } from '../../effects/specialist-effect-host.js';
import {
  type ApprovedDraftSource,
  approvedDraftSource,
} from '../../work-basis/document-effect-selector.js';
import {
  isSourceType,
  PIN_FIELDS,
  pinnedContextOf,
  type VerifiedWorkContext,
} from '../../work-basis/organization-work-context.js';
import { standingApproval } from '../../work-basis/standing-approval.js';
import type { StepClaim } from '../durable-graph.js';
import { assignedWork, requireAsker } from './admission.js';
import { type RunnerServices, runnerRefusal } from './services.js';

const DRAFT_FIELDS = [
  'veskInternalDocumentDraft',
  'veskSourceBoundDraft',
  'veskDocumentIntegrityVerificationRequired',
  'telkDocumentDraftSourceId',
  'telkDocumentDraftSourceSha256',
];

/** A controlled document that the step is to write. */
export interface DraftOrder {
  readonly effectHost: SpecialistEffectHost;
  readonly source: ApprovedDraftSource;
  /** Built from the source alone, without a model, and verified once it is stored. */
  readonly isGrounded: boolean;
}

interface CheckedStep {
  readonly services: RunnerServices;
  readonly claim: StepClaim;
  /** Whoever submitted the mission. Every grant, job and receipt of the step is in their name. */
  readonly requester: ManagerPrincipal;
  readonly organization: LoadedOrganization;
  readonly employee: MaterializedRecord;
  readonly assignment: MaterializedRecord;
  readonly description: string;
}

export interface Dispatch extends CheckedStep {
  readonly context: VerifiedWorkContext | null;
  readonly draft: DraftOrder | null;
  readonly portableTask: PortableTask;
  /** Fires when nobody wants the step's result any more. */
  readonly stopped?: AbortSignal;
}

export const requireStepGrant = ({ services, claim, requester }: CheckedStep, scope: Scope) =>
  services.authority.requireGrant({
    organizationId: claim.organizationId,
    employeeId: claim.employeeId,
    scope,
    requester,
  });

export const portableTaskFor = ({ claim, requester }: CheckedStep, payload: unknown) =>
  createPortableTask({
    organizationId: claim.organizationId,
    employeeId: claim.employeeId,
    managerId: claim.managerId,
    assignmentId: claim.assignmentId,
    authorizedBy: requester.userId,
    payload,
  });

/** Work that monitoring found runs only while monitoring is on and its record is as it was then. */
function proactiveContext(step: CheckedStep): VerifiedWorkContext | null {
  const { claim, organization, assignment, requester } = step;
  const { values } = assignment;
  const isPinned = Boolean(values.veskPinnedWorkContextSha256);
  // A task without an authenticated writer is observed too, and has no pin.
  const isMonitored = claim.order?.isMonitored ?? isSourceType(values.managerSourceType);
  if (!isPinned && !isMonitored) return null;
  if (standingApproval(organization)?.ownerId !== requester.userId) {
    throw runnerRefusal(
      409,
      'VESK proactive monitoring authorization revoked before work dispatch',
      NOT_BEGUN,
    );
  }
  // An editor could point the work at another record, or take its pin away.
  if (!organization.standing('ai-assignment', assignment.id).isWritten(PIN_FIELDS)) {
    throw runnerRefusal(409, 'VESK pinned source was changed by a member; replan');
  }
  if (!isPinned) return null;
  if (
    !isSourceType(values.managerSourceType) ||
    ![values.managerSourceId, values.veskPinnedContextWriter].every(isUuidInAnyCase)
  ) {
    throw runnerRefusal(409, 'VESK pinned source identifiers are invalid');
  }
  const context = pinnedContextOf(organization, assignment);
  if (!context) {
    throw runnerRefusal(
      409,
      'VESK source content changed or lost authenticated scope; replan',
      NOT_BEGUN,
    );
  }
  return context;
}

async function draftOrder(step: CheckedStep): Promise<DraftOrder | null> {
  const { services, organization, employee, assignment } = step;
  const { values } = assignment;
  if (values.veskInternalDocumentDraft !== true) return null;
  if (!organization.standing('ai-assignment', assignment.id).isWritten(DRAFT_FIELDS)) {
    throw runnerRefusal(403, 'Corra document order was changed by a member');
  }
  const { effectHost } = services;
  const { telkDocumentDraftSourceId: sourceId, telkDocumentDraftSourceSha256: sourceSha256 } =
    values;
  if (
    !effectHost ||
    employee.values.templateId !== 'document-controller' ||
    !isUuidInAnyCase(sourceId) ||
    !is.digest(sourceSha256)
  ) {
    throw runnerRefusal(403, 'Corra trusted internal document effect policy unavailable');
  }
  const pinned = { employeeId: employee.id, sourceId, sourceSha256 };
  const source = approvedDraftSource(organization, pinned);
  if (!source) throw runnerRefusal(403, 'Corra document source revoked, changed or not approved');
  await requireStepGrant(step, 'document.draft');
  const isGrounded = values.veskSourceBoundDraft === true;
  if (isGrounded) {
    if (values.veskDocumentIntegrityVerificationRequired !== true) {
      throw runnerRefusal(
        409,
        'VESK source-bound document must require independent integrity verification',
      );
    }
    await requireStepGrant(step, 'document.verify');
  }
  return { effectHost, source, isGrounded };
}

export async function authorizeClaim(
  services: RunnerServices,
  claim: StepClaim,
): Promise<Dispatch> {
  const { organizationId, missionId, taskId, dependsOn } = claim;
  const requester = await services.resolvePrincipal(organizationId, claim.authorizedBy);
  requireAsker({ organizationId, requester });
  const organization = await services.loadOrganization(organizationId);
  const manager = activeEmployee(organization, claim.managerId);
  if (!manager || !isVESK(manager)) {
    // The next manager can order it anew.
    throw runnerRefusal(403, 'organization VESK manager not enrolled', NOT_BEGUN);
  }
  const work = assignedWork(organization, claim);
  requireOrderedWords(organization, work.assignment, claim.order?.wordsSha256);
  const step = { services, claim, requester, organization, ...work };
  if (!(await succeeds(requireStepGrant(step, 'ai.reason')))) {
    // Once the employee has the permission again, the work can be ordered anew.
    throw runnerRefusal(
      403,
      'employee is not enrolled for this organization and permission',
      NOT_BEGUN,
    );
  }
  const context = proactiveContext(step);
  const draft = await draftOrder(step);
  const assignmentSha256 = portableSha256(work.description);
  const payload = { missionId, taskId, assignmentSha256, dependencies: dependsOn };
  return { ...step, context, draft, portableTask: portableTaskFor(step, payload) };
}

/** The step in the form that the skills and their verifiers take. */
export function skillOrder({ services, claim, requester, portableTask }: Dispatch) {
  const { root, authority, loadOrganization, writeToRoom, withLock } = services;
  const { organizationId, employeeId, assignmentId, taskId: graphTaskId } = claim;
  return {
    root,
    authority,
    loadOrganization,
    writeToRoom,
    withLock,
    organizationId,
    employeeId,
    assignmentId,
    graphTaskId,
    requester,
    portableTask,
  };
}
