// An organization whose employees do each kind of checked work through the real services, one step at
// a time and without the mission graph, so that a test can come between any two of them.

import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import type { AuthService } from '../../node-runtime/accounts/auth-service.js';
import { sha256Hex } from '../../node-runtime/common/digests.js';
import { roomProof } from '../../node-runtime/common/envelopes.js';
import {
  createFile,
  OWNER_FOLDER,
  readJsonFile,
  removeFile,
} from '../../node-runtime/common/files.js';
import { createQueueLock } from '../../node-runtime/common/queue-lock.js';
import { createDocumentStore } from '../../node-runtime/documents/document-store.js';
import { createCorraIndependentQualification } from '../../node-runtime/telk-runtime/effects/corra-independent-qualification.js';
import { qualifyCorraRealArtifact } from '../../node-runtime/telk-runtime/effects/corra-real-artifact-qualification.js';
import { createTELKReviewedExperience } from '../../node-runtime/telk-runtime/effects/reviewed-experience.js';
import { executeVerifiedSheetAudit } from '../../node-runtime/telk-runtime/effects/sheet-audit-effect.js';
import { createSheetIndependentQualification } from '../../node-runtime/telk-runtime/effects/sheet-independent-qualification.js';
import { executeVerifiedSheetPeerReview } from '../../node-runtime/telk-runtime/effects/sheet-peer-verification.js';
import { executeSourceBoundCorraReason } from '../../node-runtime/telk-runtime/effects/source-bound-corra-draft.js';
import { createTELKSpecialistEffectHost } from '../../node-runtime/telk-runtime/effects/specialist-effect-host.js';
import {
  type SourceType,
  type VerifiedWorkContext,
  workContextOf,
} from '../../node-runtime/telk-runtime/work-basis/organization-work-context.js';
import {
  createNodeAuthority,
  type NodeJob,
  type Scope,
} from '../../node-runtime/workforce/node-authority.js';
import { createPortableTask } from '../../node-runtime/workforce/telk-portable-contract.js';
import { createWorklogs, type SignedWork } from '../../node-runtime/workforce/worklogs.js';
import {
  createOrganizationLoader,
  liveRecord,
} from '../../node-runtime/workspace/organization-loader.js';
import { createRoomWriter } from '../../node-runtime/workspace/room-writer.js';
import { createWorkspaceRooms } from '../../node-runtime/workspace/workspace-rooms.js';
import type { EntityType } from '../../public/log/core.js';
import { openAccounts } from './accounts.js';

type Fields = Readonly<Record<string, unknown>>;

export const SOURCE =
  'Boats are rinsed after every outing. The document owner is the boat steward.';
export const SOUND_CELLS = { A1: '3', A2: '4', A3: '=SUM(A1:A2)' };
export const MEETING = { title: 'Spring meeting', date: '2031-04-05', time: '18:30' };
export const FINDINGS = 'I compared the work with its source line by line and found it complete.';
export const ADVICE = 'Name the boat steward in every draft about the care of the boats.';

export const approvedSource = (organizationId: string, employeeId: string, content = SOURCE) => ({
  employeeId,
  scopeOrganizationId: organizationId,
  reviewState: 'approved',
  title: 'Boat care',
  content,
  sourceSha256: sha256Hex(content),
});

/** The fields by which an assignment is pinned to one state of a record. */
export const pinOf = (context: VerifiedWorkContext | null) => ({
  scopeOrganizationId: context?.organizationId,
  managerSourceType: context?.sourceType,
  managerSourceId: context?.sourceId,
  veskPinnedWorkContextSha256: context?.sourceSha256,
  veskPinnedContextWriter: context?.writerUserId,
});

export interface Inspection {
  readonly employeeId: string;
  readonly graphTaskId: string;
  readonly evidenceSha256: string;
  readonly scenarios: readonly { readonly id: string; readonly criteria: readonly string[] }[];
}

/** An acceptance of inspected work for the scenario at this place of its plan. */
export const acceptance = (seen: Inspection, place = 0) => ({
  employeeId: seen.employeeId,
  graphTaskId: seen.graphTaskId,
  evidenceSha256: seen.evidenceSha256,
  scenarioId: seen.scenarios[place]?.id,
  decision: 'accepted',
  notes: FINDINGS,
  criterionDecisions: (seen.scenarios[place]?.criteria ?? []).map((criterion) => ({
    criterion,
    decision: 'pass',
  })),
});

interface Members {
  readonly organizationId: string;
  readonly ownerId: string;
  readonly adminId: string;
}

async function workServices(root: string, auth: AuthService, members: Members) {
  const { organizationId, ownerId } = members;
  const rooms = createWorkspaceRooms(root);
  const key = await auth.currentWorkspaceEncryptionSecret(organizationId, ownerId);
  await rooms.writeRoom(organizationId, { proof: roomProof(key), messages: [] });
  const withLock = createQueueLock();
  const loadOrganization = createOrganizationLoader({ root, rooms });
  return {
    root,
    withLock,
    loadOrganization,
    writeToRoom: createRoomWriter({ rooms, loadOrganization, withLock }),
    authority: createNodeAuthority(root),
    resolvePrincipal: auth.currentAIPrincipal,
    organizationId,
    requester: await auth.currentAIPrincipal(organizationId, ownerId),
  };
}

/** For an organization that has its accounts and nothing else yet. */
export async function checkedWork(root: string, auth: AuthService, members: Members) {
  const { organizationId, ownerId, adminId } = members;
  /** With the owner as the requester. */
  const services = await workServices(root, auth, members);
  const { authority, loadOrganization, writeToRoom, requester } = services;
  const { appendAutonomousReceipt } = createWorklogs(services);
  const documentStore = createDocumentStore(
    root,
    auth.authorizeDocumentService,
    auth.authorizePrivateVault,
    auth.currentWorkspaceEncryptionSecret,
  );
  const host = createTELKSpecialistEffectHost({
    auth,
    nodeAuthority: authority,
    documentStore,
    loadOrganization,
  });

  /** The owner's edit of a record, by default a new one. */
  const write = (entityType: EntityType, patch: Fields, entityId: string = randomUUID()) =>
    writeToRoom({ organizationId, actor: 'page', conflict: 'The room changed' }, () => ({
      changes: [{ entityType, entityId, patch }],
      writer: { userId: ownerId, role: 'owner', receivedAt: new Date().toISOString() },
      answer: entityId,
    }));
  const record = async (type: EntityType, id: string) =>
    liveRecord(await loadOrganization(organizationId), type, id);
  const grant = (employeeId: string, ...scopes: readonly Scope[]) =>
    authority.enroll({ organizationId, employeeId, requester, scopes: ['ai.reason', ...scopes] });

  async function hire(templateId: string, ...scopes: readonly Scope[]): Promise<string> {
    const employeeId = await write('ai-employee', { name: 'Mara', templateId });
    await grant(employeeId, ...scopes);
    return employeeId;
  }

  const managerId = await write('ai-employee', {
    managementRole: 'universal-ai-manager',
    workflowAutonomyEnabled: true,
    workflowAutonomyOwnerId: ownerId,
  });
  const analyst = await hire('data-analyst', 'sheet.audit', 'sheet.verify');
  const peer = await hire('financial-analyst', 'sheet.verify');
  const corra = await hire('document-controller', 'document.draft', 'document.verify');

  async function step(employeeId: string, assignment: Fields = {}) {
    const assignmentId = await write('ai-assignment', { employeeId, ...assignment });
    const ids = { organizationId, employeeId, assignmentId };
    const portableTask = createPortableTask({
      ...ids,
      managerId,
      authorizedBy: ownerId,
      payload: {},
    });
    return { ...services, ...ids, graphTaskId: randomUUID(), portableTask };
  }

  async function pinnedStep(employeeId: string, sourceType: SourceType, sourceId: string) {
    const organization = await loadOrganization(organizationId);
    const sourceContext = workContextOf(organization, { sourceType, sourceId });
    if (!sourceContext) throw new Error('The record has no work context');
    return { ...(await step(employeeId, pinOf(sourceContext))), sourceContext };
  }

  /** Stores a step's worklog as the graph runner does; completes with its id. */
  async function log({ graphTaskId }: { readonly graphTaskId: string }, result: SignedWork) {
    const phase = `graph-${graphTaskId}`;
    const missionId = randomUUID();
    return (await appendAutonomousReceipt({ organizationId, missionId, phase, result })).worklogId;
  }

  async function sheet(cells: Fields = SOUND_CELLS): Promise<string> {
    const sheetId = await write('sheet', { title: 'Boat costs' });
    for (const [address, value] of Object.entries(cells)) {
      await write('cell', { sheetId, address, value });
    }
    return sheetId;
  }

  async function audit(sheetId?: string) {
    const order = await pinnedStep(analyst, 'sheet', sheetId ?? (await sheet()));
    const result = await executeVerifiedSheetAudit(order);
    const worklogId = await log(order, result);
    return { ...order, sheetId: order.sourceContext.sourceId, result, worklogId };
  }

  async function verifiedAudit(sheetId?: string) {
    const audited = await audit(sheetId);
    await executeVerifiedSheetPeerReview({ ...audited, reviewerEmployeeId: peer });
    return audited;
  }

  /** What the host needs for a fresh approved source of the document controller. */
  async function documentStep() {
    const source = approvedSource(organizationId, corra);
    const sourceId = await write('ai-knowledge', source);
    const order = await step(corra);
    const { sourceSha256 } = source;
    return { ...order, actorUserId: ownerId, taskId: order.graphTaskId, sourceId, sourceSha256 };
  }

  /** A source-bound draft that is stored and verified, and has no evidence packet yet. */
  async function storedDraft() {
    const order = await documentStep();
    const source = await record('ai-knowledge', order.sourceId);
    if (!source) throw new Error('The source is gone');
    const reasonResult = await executeSourceBoundCorraReason({
      ...order,
      approvedSource: source,
      expectedSourceSha256: order.sourceSha256,
    });
    const worklogId = await log(order, reasonResult);
    const draft = { title: 'Boat care', draftText: reasonResult.response };
    const draftEffect = await host.execute({ ...order, ...draft, capability: 'document.draft' });
    const verificationEffect = await host.execute({ ...order, capability: 'document.verify' });
    const { documentId } = draftEffect.toolReceipt;
    return { ...order, documentId, worklogId, reasonResult, draftEffect, verificationEffect };
  }

  async function qualifiedDraft() {
    const artifact = await storedDraft();
    await qualifyCorraRealArtifact(artifact);
    return artifact;
  }

  const owned = (...path: readonly string[]): string => join(root, OWNER_FOLDER, ...path);
  const analysts = createSheetIndependentQualification(services);
  const controllers = createCorraIndependentQualification(services);
  const experience = createTELKReviewedExperience(services);
  const asAdmin = { organizationId, reviewerUserId: adminId };

  /** The admin inspects work and accepts it, unless `changed` says otherwise. */
  async function assess(
    work: { readonly employeeId: string; readonly graphTaskId: string },
    place = 0,
    changed: Fields = {},
  ) {
    const { inspect, evaluate } = work.employeeId === corra ? controllers : analysts;
    const seen = await inspect({ ...work, ...asAdmin });
    return evaluate({ ...asAdmin, ...acceptance(seen, place), ...changed });
  }

  async function jobs(): Promise<readonly NodeJob[]> {
    const journal = await readJsonFile(owned('node-enrollments-and-audit.json'));
    return (journal as { readonly jobs: NodeJob[] }).jobs;
  }

  return {
    ...members,
    root,
    services,
    admin: await auth.currentAIPrincipal(organizationId, adminId),
    asAdmin,
    managerId,
    analyst,
    peer,
    corra,
    host,
    analysts,
    controllers,
    experience,
    write,
    record,
    grant,
    hire,
    pinnedStep,
    log,
    sheet,
    audit,
    verifiedAudit,
    documentStep,
    storedDraft,
    qualifiedDraft,
    assess,
    jobs,
    owned,
    teach: (worklogId: string, lesson = ADVICE, verdict = 'corrected') =>
      experience.record({ ...services, worklogId, verdict, lesson }),
    stop: () => createFile(owned('STOP'), ''),
    resume: () => removeFile(owned('STOP')),
  };
}

export async function openCheckedWork(t: TestContext) {
  const accounts = openAccounts(t);
  const [owner, admin] = [await accounts.register('Olive'), await accounts.register('Adam')];
  const { id: organizationId } = await accounts.createOrganization(owner.token, 'Rowing club');
  await accounts.admit(owner.token, organizationId, admin.token, 'admin');
  const members = { organizationId, ownerId: owner.id, adminId: admin.id };
  return {
    ...(await checkedWork(accounts.root, accounts.auth, members)),
    accounts,
    setAdminRole: (role: string) =>
      accounts.call('PATCH', `/api/orgs/${organizationId}/members/${admin.id}`, owner.token, {
        role,
      }),
  };
}

export type CheckedWork = Awaited<ReturnType<typeof openCheckedWork>>;

/** What `assert.rejects` expects of a service's refusal. */
export const refusalOf = (name: string) => (status: number, text: string) => ({
  status,
  message: `${name}: ${text}`,
});
