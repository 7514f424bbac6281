// A whole node whose missions make real drafts, audits and events.

import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import type { TestContext } from 'node:test';
import { rotateOfflineOrganizationKey } from '../../node-runtime/telk-runtime/org-key-rotation.js';
import { workContextOf } from '../../node-runtime/telk-runtime/work-basis/organization-work-context.js';
import type { Scope } from '../../node-runtime/workforce/node-authority.js';
import { createOrganizationLoader } from '../../node-runtime/workspace/organization-loader.js';
import { createRoomWriter } from '../../node-runtime/workspace/room-writer.js';
import { createWorkspaceRooms } from '../../node-runtime/workspace/workspace-rooms.js';
import { fieldsOf, listOf } from '../../public/common/fields.js';
import { acceptance, approvedSource, type Inspection, MEETING, pinOf } from './checked-work.js';
import { until } from './until.js';
import { QUESTION, startWorkforceNode } from './workforce.js';

export async function startCheckedWork(t: TestContext) {
  t.mock.method(console, 'log', () => undefined);
  const errors = t.mock.method(console, 'error', () => undefined);
  const node = await startWorkforceNode(t);
  const { root, organizationId, owner, admin, write } = node;
  const telk = `${node.ai}/telk`;
  const get = (path: string, token = admin) => node.call('GET', `${telk}/${path}`, token);
  const post = (path: string, body: object, token = owner) =>
    node.call('POST', `${telk}/${path}`, token, body);
  const rooms = createWorkspaceRooms(root);
  const loadOrganization = createOrganizationLoader({ root, rooms });
  const idOf = async (token: string) =>
    String(fieldsOf((await node.call('GET', '/api/auth/me', token)).user).id);

  await post('manager/ensure', {});
  await post('manager', { action: 'monitor' });

  async function hire(templateId: string, ...scopes: readonly Scope[]): Promise<string> {
    const employeeId = await node.hire({ templateId });
    await node.grant(employeeId, ['ai.reason', ...scopes]);
    return employeeId;
  }

  async function submit(employeeId: string, assignment: object) {
    const assignmentId = await node.assign(employeeId, QUESTION, { ...assignment });
    const graphTaskId = randomUUID();
    const step = { id: graphTaskId, employeeId, assignmentId, dependsOn: [] };
    await post('missions', { steps: [step] });
    return { employeeId, graphTaskId };
  }

  /** Submits one step. A node dispatches when it starts, which spares the wait for its timer. */
  async function run(employeeId: string, assignment: object) {
    const work = await submit(employeeId, assignment);
    await node.restart(async () => undefined);
    const states = async () =>
      listOf((await get('missions')).missions).map((mission) => String(fieldsOf(mission).state));
    await until(async () => !(await states()).some((state) => /queued|running/.test(state)));
    const failures = errors.mock.calls.filter((call) => /continuity/.test(String(call.arguments)));
    assert.deepEqual(
      failures.map((call) => call.arguments),
      [],
    );
    return work;
  }

  const review = async (employeeId: string, sourceType: string, sourceId: string, start = run) =>
    start(
      employeeId,
      pinOf(workContextOf(await loadOrganization(organizationId), { sourceType, sourceId })),
    );

  async function draftDocument(employeeId: string, start = run) {
    const source = approvedSource(organizationId, employeeId);
    return start(employeeId, {
      veskInternalDocumentDraft: true,
      veskSourceBoundDraft: true,
      veskDocumentIntegrityVerificationRequired: true,
      telkDocumentDraftSourceId: await write('ai-knowledge', source),
      telkDocumentDraftSourceSha256: source.sourceSha256,
    });
  }

  async function assess(kind: string, work: Record<string, string>, token = admin) {
    const seen = await get(`qualification/${kind}?${new URLSearchParams(work).toString()}`, token);
    return post(`qualification/${kind}`, acceptance(seen as unknown as Inspection), token);
  }

  async function remove(token: string): Promise<void> {
    const order = { root, organizationId, removeUserId: await idOf(token) };
    await node.restart(() =>
      rotateOfflineOrganizationKey({ ...order, offlineExclusive: true, ownerConfirmed: true }),
    );
  }

  /** A meeting as the relay stores it for the editor. */
  async function editorsMeeting(): Promise<string> {
    const writer = {
      userId: await idOf(node.editor),
      role: 'editor',
      receivedAt: new Date().toISOString(),
    } as const;
    const writeToRoom = createRoomWriter({
      rooms,
      loadOrganization,
      withLock: (_, work) => work(),
    });
    const entityId = randomUUID();
    return writeToRoom({ organizationId, actor: 'page', conflict: 'The room changed' }, () => ({
      changes: [{ entityType: 'event', entityId, patch: MEETING }],
      writer,
      answer: entityId,
    }));
  }

  return {
    ...node,
    telk,
    get,
    post,
    idOf,
    hire,
    submit,
    review,
    draftDocument,
    assess,
    remove,
    editorsMeeting,
  };
}
