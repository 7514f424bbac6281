// The trusted side of an employee's work in the document store. Only the host gets a service token
// and the organization's key, and it lends them to the tool for one call that it has authorized.

import { randomUUID } from 'node:crypto';
import type { Fields } from '../../../public/common/fields.js';
import { isSha256Hex, isUuidInAnyCase } from '../../../public/common/identifiers.js';
import type { ManagerPrincipal } from '../../accounts/auth-service/principals.js';
import type { AuthService } from '../../accounts/auth-service.js';
import { refusalsOf } from '../../common/refusal.js';
import type { DocumentStore } from '../../documents/document-store.js';
import { createCorraDocumentAction } from '../../telk-specialist-tools/corra-document-action.js';
import {
  type DocumentEffect,
  documentEffectOf,
} from '../../telk-specialist-tools/specialist-tool-router/catalog.js';
import {
  createSpecialistToolRouter,
  type ToolReceiptOf,
} from '../../telk-specialist-tools/specialist-tool-router.js';
import { isAdministrator } from '../../workforce/administrator.js';
import { activeEmployee, assignmentOf, findManager } from '../../workforce/employees.js';
import {
  type NodeAuthority,
  type SignedNodeReceipt,
  withSignedJob,
} from '../../workforce/node-authority.js';
import {
  createPortableTask,
  type PortableTask,
  portableSha256,
} from '../../workforce/telk-portable-contract.js';
import type { LoadedOrganization, LoadOrganization } from '../../workspace/organization-loader.js';
import { approvedDraftSource } from '../work-basis/document-effect-selector.js';
import { createTELKEffectResult, type EffectResult } from './effect-result.js';

const OUTCOME_SCHEMA = 'krt.telk.specialist-effect-outcome.v1';

const refuse = refusalsOf('TELK_EFFECT_HOST');

/**
 * The fields that give an employee a right to a tool. They count only as somebody in charge wrote
 * them.
 */
const TOOL_FIELDS = ['templateId', 'toolProfile', 'ownerApprovedTools', 'approvedCapabilities'];

/** All but the organization and the actor may come straight from a request's body. */
interface EffectRequest<Capability> extends Fields {
  readonly organizationId: string;
  readonly actorUserId: string;
  readonly capability?: Capability;
  /** A draft is stored once for each task; without one, every request makes a new version. */
  readonly taskId?: unknown;
}

export interface SpecialistEffectOutcome<Capability = unknown> {
  readonly schema: typeof OUTCOME_SCHEMA;
  readonly task: PortableTask;
  readonly result: EffectResult;
  readonly toolReceipt: ToolReceiptOf<Capability>;
  readonly nodeSignedReceipt: SignedNodeReceipt;
  readonly authenticatedTenant: true;
  readonly professionalCompetenceCertified: false;
}

interface Call {
  readonly organization: LoadedOrganization;
  readonly employeeId: string;
  readonly scope: DocumentEffect['capability'];
}

export function createTELKSpecialistEffectHost(options: {
  readonly auth: Pick<AuthService, 'currentAIPrincipal' | 'issueDocumentServiceToken'>;
  readonly nodeAuthority: NodeAuthority;
  readonly documentStore: Pick<DocumentStore, 'handle'>;
  readonly loadOrganization: LoadOrganization;
}) {
  const { auth, nodeAuthority, documentStore, loadOrganization } = options;
  /** The running calls. Each has a principal object of its own, which only its tool gets to hold. */
  const calls = new Map<object, Call>();

  function callOf(requester: object, denied: string): Call {
    const call = calls.get(requester);
    if (!call) throw refuse(403, denied);
    return call;
  }

  async function freshPrincipal(organizationId: string, userId: string): Promise<ManagerPrincipal> {
    const principal = await auth.currentAIPrincipal(organizationId, userId);
    if (!isAdministrator(principal, organizationId)) {
      throw refuse(403, 'owner/admin authentication required');
    }
    return { ...principal };
  }

  /** Completes with the grant under which the employee may work from this source. */
  async function approveSource(
    { organization, employeeId, scope }: Call,
    requester: ManagerPrincipal,
    { sourceId, sourceSha256 }: Fields,
  ) {
    if (!isUuidInAnyCase(sourceId) || !isSha256Hex(sourceSha256)) {
      throw refuse(400, 'real organization source required');
    }
    const organizationId = organization.orgId;
    const grant = await nodeAuthority.requireGrant({
      organizationId,
      employeeId,
      scope,
      requester,
    });
    if (!approvedDraftSource(organization, { employeeId, sourceId, sourceSha256 })) {
      throw refuse(403, 'source is not approved for this employee and organization');
    }
    return grant;
  }

  const corraDocumentAction = createCorraDocumentAction({
    documentStore,
    // The call has waited for the journal and perhaps for its turn, so all is asked afresh.
    async authorize(request) {
      const call = callOf(request.requester, 'forged requester identity');
      const { orgId } = call.organization;
      const requester = await freshPrincipal(orgId, request.requester.userId);
      const organization = await loadOrganization(orgId);
      await approveSource({ ...call, organization }, requester, request);
    },
    getAuthenticatedToken(requester) {
      const denied = 'unscoped document service credential rejected';
      const { organization, employeeId, scope } = callOf(requester, denied);
      const ids = { organizationId: organization.orgId, actorUserId: requester.userId, employeeId };
      return auth.issueDocumentServiceToken({ ...ids, scope });
    },
    getTrustedOrganizationKey: (requester) =>
      callOf(requester, 'cross-tenant encryption key denied').organization.key,
  });

  const router = createSpecialistToolRouter({
    corraDocumentAction,
    resolveTrustedEmployee({ employeeId, requester }) {
      const { organization } = callOf(requester, 'forged requester identity');
      const employee = activeEmployee(organization, employeeId);
      if (!employee) return null;
      const isVouched = organization.standing('ai-employee', employee.id).isWritten(TOOL_FIELDS);
      return {
        ...(isVouched && employee.values),
        id: employee.id,
        organizationId: organization.orgId,
      };
    },
  });

  async function execute<const Capability>(
    request: EffectRequest<Capability>,
  ): Promise<SpecialistEffectOutcome<Capability>> {
    const { organizationId, employeeId, assignmentId, actorUserId, capability } = request;
    const { sourceId, sourceSha256, title = '', draftText = '', taskId = randomUUID() } = request;
    const effect = documentEffectOf(capability);
    if (
      !effect ||
      !isUuidInAnyCase(employeeId) ||
      !isUuidInAnyCase(assignmentId) ||
      !isUuidInAnyCase(taskId) ||
      ![organizationId, actorUserId].every(isUuidInAnyCase)
    ) {
      throw refuse(400, 'invalid typed TELK document effect');
    }
    const requester = await freshPrincipal(organizationId, actorUserId);
    const organization = await loadOrganization(organizationId);
    const manager = findManager(organization);
    if (!manager || !assignmentOf(organization, employeeId, assignmentId)) {
      throw refuse(403, 'VESK manager and assigned specialist required');
    }
    const { capability: scope, kind, executed } = effect;
    const call = { organization, employeeId, scope };
    const grant = await approveSource(call, requester, request);

    const draft = { title, draftText, classification: 'general' };
    const task = createPortableTask({
      taskId,
      organizationId,
      employeeId,
      managerId: manager.id,
      assignmentId,
      authorizedBy: requester.userId,
      kind,
      scope,
      payload: { sourceId, sourceSha256, ...draft },
    });
    const dispatchSha256 = portableSha256(task);
    const who = { organizationId, employeeId, requester };
    const payload = { ...who, sourceId, sourceSha256, ...(executed && { taskId, ...draft }) };
    const order = { ...who, grant, task: dispatchSha256, mode: kind };

    return withSignedJob(nodeAuthority, order, async (job) => {
      calls.set(requester, call);
      const { toolReceipt } = await router
        .execute<Capability>({ ...who, capability, payload })
        .finally(() => calls.delete(requester));
      const nodeReceipt = await job.sign({
        effectsExecuted: executed,
        toolReceipt,
        dispatchSha256,
      });
      return {
        schema: OUTCOME_SCHEMA,
        task,
        result: createTELKEffectResult({ task, toolReceipt, nodeReceipt }),
        toolReceipt,
        nodeSignedReceipt: nodeReceipt,
        authenticatedTenant: true,
        professionalCompetenceCertified: false,
      };
    });
  }

  return { execute, available: router.available };
}

export type SpecialistEffectHost = ReturnType<typeof createTELKSpecialistEffectHost>;
