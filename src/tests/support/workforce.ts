// An organization with a hired, taught, assigned and granted AI employee: `openWorkforce` around the
// services themselves, `startWorkforceNode` on a whole node.

import { randomUUID } from 'node:crypto';
import type { TestContext } from 'node:test';
import {
  memberByUserId,
  organizationById,
  readAccounts,
} from '../../node-runtime/accounts/auth-service/database.js';
import { sha256Hex } from '../../node-runtime/common/digests.js';
import { roomProof, sealOperation } from '../../node-runtime/common/envelopes.js';
import { createQueueLock } from '../../node-runtime/common/queue-lock.js';
import type { Environment } from '../../node-runtime/common/settings.js';
import { guardAnswer } from '../../node-runtime/packs/answer-guards.js';
import { makerTools } from '../../node-runtime/packs/maker/maker-tools.js';
import {
  createAgentExecutor,
  type ExecutorOptions,
  type ExecutorResult,
} from '../../node-runtime/workforce/agent-executor.js';
import {
  createNodeAuthority,
  type NodeGrantView,
  type Scope,
} from '../../node-runtime/workforce/node-authority.js';
import { createWorklogs } from '../../node-runtime/workforce/worklogs.js';
import { createOrganizationLoader } from '../../node-runtime/workspace/organization-loader.js';
import { createRoomWriter } from '../../node-runtime/workspace/room-writer.js';
import {
  COPY_ORIGIN,
  createWorkspaceRooms,
  RELAY_ORIGIN,
} from '../../node-runtime/workspace/workspace-rooms.js';
import {
  type EntityType,
  itemsByType,
  nextLogicalClock,
  type WorkspaceOperation,
} from '../../public/log/core.js';
import { openAccounts, requestOf } from './accounts.js';
import { startTestNode } from './node.js';
import { scriptedAdapter, scriptedModel } from './scripted-model.js';

type Fields = Readonly<Record<string, unknown>>;

export const LESSON = 'Boats are rinsed with fresh water after every outing.';
export const QUESTION = 'How do we look after the boats?';

/** The owner's edits. Each completes with the record's id. */
function ownerEdits(
  root: string,
  organizationId: string,
  store: (key: Buffer, operation: WorkspaceOperation) => Promise<unknown>,
) {
  const loadOrganization = createOrganizationLoader({ root, rooms: createWorkspaceRooms(root) });

  /** Patches a record, by default a new one; null deletes it. */
  async function write(entityType: EntityType, patch: Fields | null, id?: string): Promise<string> {
    const entityId = id ?? randomUUID();
    const org = organizationById((await readAccounts(root)).orgs, organizationId);
    const before = await loadOrganization(organizationId).catch(() => null);
    const change = patch ? { patch } : { deleted: true as const };
    const clock = nextLogicalClock(before?.ops);
    const operation = { opId: randomUUID(), actor: 'page', clock, entityType, entityId, ...change };
    await store(Buffer.from(org?.secret ?? '', 'base64url'), operation);
    return entityId;
  }

  const approved = (employeeId: string, content: string) => ({
    employeeId,
    scopeOrganizationId: organizationId,
    reviewState: 'approved',
    reviewerRole: 'owner',
    title: 'Boat care',
    content,
    sourceSha256: sha256Hex(content),
  });

  return {
    write,
    /** The live records as they are on disk now. */
    records: async (type: EntityType) =>
      itemsByType((await loadOrganization(organizationId)).ops, type),
    /** A custom employee unless a `templateId` is given. */
    hire: (values: Fields = {}) =>
      write('ai-employee', { name: 'Mara', role: 'Steward', ...values }),
    teach: (employeeId: string, content = LESSON, values: Fields = {}) =>
      write('ai-training', { ...approved(employeeId, content), kind: 'lesson', ...values }),
    inform: (employeeId: string, content: string, values: Fields = {}) =>
      write('ai-knowledge', { ...approved(employeeId, content), ...values }),
    assign: (employeeId: string, description = QUESTION, values: Fields = {}) =>
      write('ai-assignment', { employeeId, title: 'Boat care', description, ...values }),
  };
}

/** Adds `employ`, which hires, teaches, assigns and grants in one go, and does so once. */
async function withEmployee(
  edits: ReturnType<typeof ownerEdits>,
  grant: (employeeId: string, scopes?: readonly Scope[]) => Promise<NodeGrantView>,
) {
  async function employ(values: Fields = {}, scopes?: readonly Scope[]) {
    const employeeId = await edits.hire(values);
    const lessonId = await edits.teach(employeeId);
    const assignmentId = await edits.assign(employeeId);
    return { employeeId, lessonId, assignmentId, grantId: (await grant(employeeId, scopes)).id };
  }
  return { ...edits, grant, employ, ...(await employ()) };
}

export async function openWorkforce(t: TestContext) {
  const accounts = openAccounts(t);
  const { root, auth } = accounts;
  const { token } = await accounts.register('Olive');
  const name = 'Rowing club';
  const { id: organizationId } = await accounts.createOrganization(token, name);
  const requester = await auth.authorizeAIManager(requestOf(token), organizationId);

  const rooms = createWorkspaceRooms(root);
  const withLock = createQueueLock();
  const notices: [organizationId: string, total: number][] = [];
  const notify = (...notice: [string, number]): void => void notices.push(notice);
  const loadOrganization = createOrganizationLoader({ root, rooms });
  const writeToRoom = createRoomWriter({ rooms, loadOrganization, withLock, notify });
  const authority = createNodeAuthority(root);
  const model = scriptedModel();
  /** Another executor on the same services, with further collaborators. */
  const makeExecutor = (options: Partial<ExecutorOptions> = {}) =>
    createAgentExecutor({
      root,
      loadOrganization,
      authorize: auth.authorizeAIManager,
      nodeAuthority: authority,
      model: model.infer,
      ...makerTools(root, {}),
      features: {},
      guardAnswer,
      ...options,
    });

  const edits = ownerEdits(root, organizationId, (key, operation) =>
    withLock(organizationId, async () => {
      const envelope = {
        ...sealOperation(key, operation),
        verifiedWriterUserId: requester.userId,
        writerIdentityOrigin: RELAY_ORIGIN,
        verifiedReceivedAt: new Date().toISOString(),
      };
      if (await rooms.openRoom(organizationId))
        await rooms.appendToRoom(organizationId, [envelope]);
      else await rooms.writeRoom(organizationId, { proof: roomProof(key), messages: [envelope] });
    }),
  );
  const staff = await withEmployee(edits, (employeeId, scopes = ['ai.reason']) =>
    authority.enroll({ organizationId, employeeId, scopes, requester }),
  );

  /** An edit that the relay has stamped with this member. */
  const writeAs = (
    userId: string,
    entityType: EntityType,
    patch: Readonly<Record<string, unknown>>,
    entityId: string = randomUUID(),
  ) =>
    writeToRoom({ organizationId, actor: 'page', conflict: 'The room changed' }, ({ org }) => {
      const role = memberByUserId(org.members, userId)?.role ?? 'editor';
      return {
        changes: [{ entityType, entityId, patch }],
        writer: { userId, role, receivedAt: new Date().toISOString() },
        answer: entityId,
      };
    });

  /** Any edit, as it stands in the room when this member has pushed it: as their own, or as a copy. */
  async function pushAs(
    { userId, organizationRole: verifiedWriterRole }: typeof requester,
    operation: WorkspaceOperation,
    isCopy = false,
  ): Promise<void> {
    const { key } = await loadOrganization(organizationId);
    const stamp = {
      verifiedWriterUserId: userId,
      verifiedWriterRole,
      writerIdentityOrigin: isCopy ? COPY_ORIGIN : RELAY_ORIGIN,
      verifiedReceivedAt: new Date().toISOString(),
    };
    await rooms.appendToRoom(organizationId, [{ ...sealOperation(key, operation), ...stamp }]);
  }

  /** A further member with a role: their session and their principal. */
  async function addMember(person: string, role: string) {
    const { token: own } = await accounts.register(person);
    await accounts.admit(token, organizationId, own, role);
    return { token: own, principal: await auth.authorizeAIManager(requestOf(own), organizationId) };
  }

  return {
    ...staff,
    ...createWorklogs({ writeToRoom }),
    root,
    accounts,
    organizationId,
    /** This organization, for a test that makes it the maker, the scout group or the soap client. */
    asFeature: { id: organizationId, name },
    token,
    requester,
    addMember,
    writeAs,
    pushAs,
    rooms,
    withLock,
    notify,
    notices,
    loadOrganization,
    writeToRoom,
    authority,
    model,
    makeExecutor,
    executor: makeExecutor(),
  };
}

export async function startWorkforceNode(t: TestContext, settings: Environment = {}) {
  const adapter = scriptedAdapter(t);
  const node = await startTestNode(t, { WOVENT_VESK_ADAPTER: adapter.path, ...settings });
  const members = await node.foundOrganization();
  const { id: organizationId, owner } = members;
  /** The beginning of this organization's AI routes. */
  const ai = `/api/ai/orgs/${organizationId}`;

  const edits = ownerEdits(node.root, organizationId, async (key, operation) => {
    const body = JSON.stringify({ messages: [sealOperation(key, operation)] });
    const proof = { 'x-workspace-proof': roomProof(key) };
    const response = await node.ask(
      'POST',
      `/api/workspaces/${organizationId}`,
      owner,
      body,
      proof,
    );
    const answer = await response.text();
    if (!response.ok) throw new Error(`The push was refused: ${answer}`);
  });
  const staff = await withEmployee(edits, async (employeeId, scopes = ['ai.reason']) => {
    const { grant } = await node.call('POST', `${ai}/nodes/enroll`, owner, { employeeId, scopes });
    return grant as NodeGrantView;
  });

  /** The owner asks the first employee. */
  const execute = async (input: Fields = { question: QUESTION }): Promise<ExecutorResult> => {
    const body = { employeeId: staff.employeeId, ...input };
    return (await node.call('POST', `${ai}/execute`, owner, body)) as unknown as ExecutorResult;
  };

  return { ...node, ...members, ...staff, organizationId, ai, adapter, execute };
}
