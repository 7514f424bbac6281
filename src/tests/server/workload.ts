// Everything that members ask a node to keep or do, with a record of what it has acknowledged.

import assert from 'node:assert/strict';
import { randomBytes, randomInt, randomUUID } from 'node:crypto';
import type { TestContext } from 'node:test';
import {
  organizationById,
  readAccounts,
} from '../../node-runtime/accounts/auth-service/database.js';
import { sha256Hex } from '../../node-runtime/common/digests.js';
import { roomProof, seal, sealOperation, unseal } from '../../node-runtime/common/envelopes.js';
import type { Environment } from '../../node-runtime/common/settings.js';
import { MAX_ORG_ATTEMPTS_UTC_DAY } from '../../node-runtime/workforce/autonomy-controls.js';
import { createOrganizationLoader } from '../../node-runtime/workspace/organization-loader.js';
import { createWorkspaceRooms } from '../../node-runtime/workspace/workspace-rooms.js';
import { fieldsOf, listOf } from '../../public/common/fields.js';
import { type EntityType, itemsByType } from '../../public/log/core.js';
import type { RosterDevice } from '../../public/messenger/message-format.js';
import {
  newMessengerIdentity,
  sealMessengerMessage,
} from '../../public/messenger/messenger-crypto.js';
import { PASSWORD } from '../support/accounts.js';
import type { NodeProcess } from '../support/node-process.js';
import { QUESTION, startWorkforceNode } from '../support/workforce.js';

const SLOTS = ['morning', 'midday', 'evening'].map((mode) => ({ mode, at: '00:00' }));
const KINDS = [
  'pushes',
  'messages',
  'vault',
  'documents',
  'members',
  'queue',
  'missions',
  'graph',
] as const;

const rowsOf = (list: unknown) => listOf(list).map(fieldsOf);
const idOf = (value: unknown): string => String(fieldsOf(value).id);

function countsOf(values: readonly unknown[]): Record<string, number> {
  const counts: Record<string, number> = {};
  for (const value of values) counts[String(value)] = (counts[String(value)] ?? 0) + 1;
  return counts;
}

export async function openWorkload(t: TestContext, settings: Environment) {
  const node = await startWorkforceNode(t, settings);
  const { root, organizationId, ai, owner, admin, viewer, employeeId } = node;
  const messenger = `/api/orgs/${organizationId}/messenger`;
  const vault = `/api/private/orgs/${organizationId}/records`;
  const library = `/api/organizations/${organizationId}/documents`;
  const load = createOrganizationLoader({ root, rooms: createWorkspaceRooms(root) });
  const userOf = async (token: string) =>
    idOf((await node.call('GET', '/api/auth/me', token)).user);

  async function enrolDevice(token: string) {
    const identity = await newMessengerIdentity();
    const { deviceId, boxPublicKey, signPublicKey } = identity;
    await node.call('POST', messenger, token, { deviceId, boxPublicKey, signPublicKey });
    return identity;
  }
  await enrolDevice(admin);
  const conversation = {
    organizationId,
    conversationId: randomUUID(),
    senderUserId: await userOf(owner),
    recipientUserIds: [await userOf(admin)],
    identity: await enrolDevice(owner),
    devices: (await node.call('GET', messenger, owner)).devices as RosterDevice[],
  };
  await node.call('POST', `${ai}/telk/manager/ensure`, owner, {});
  await node.call('POST', `${ai}/telk/manager`, owner, { action: 'monitor' });

  /** By kind, the ids of what the node has answered with a success. */
  const acknowledged = Object.fromEntries(KINDS.map((kind) => [kind, new Set<string>()])) as Record<
    (typeof KINDS)[number],
    Set<string>
  >;
  const subscribers = new Set<string>();
  acknowledged.members.add(await userOf(viewer));
  /** By its id, the version and the digest of each acknowledged document. */
  const uploads = new Map<string, readonly unknown[]>();
  let clock = 1000;

  async function currentKey(): Promise<Buffer> {
    const organization = organizationById((await readAccounts(root)).orgs, organizationId);
    return Buffer.from(organization?.secret ?? '', 'base64url');
  }

  /** `progress` is how much of the run is over, from 0 to 1. */
  async function writersFor({ call }: Pick<NodeProcess, 'call'>, progress: number) {
    const key = await currentKey();

    async function push(entityType: EntityType, patch: Readonly<Record<string, unknown>>) {
      const [opId, entityId] = [randomUUID(), randomUUID()];
      clock += 1;
      const messages = [
        sealOperation(key, { opId, actor: 'page', clock, entityType, entityId, patch }),
      ];
      const proof = { 'x-workspace-proof': roomProof(key) };
      await call(`/api/workspaces/${organizationId}`, owner, { messages }, proof);
      acknowledged.pushes.add(opId);
      return entityId;
    }

    /** Each has words of its own, by which the model's calls are told apart. */
    const assign = () =>
      push('ai-assignment', {
        employeeId,
        title: 'Boat care',
        description: `${QUESTION} (${clock})`,
      });

    async function sendMessage(): Promise<void> {
      const message = await sealMessengerMessage({ ...conversation, text: 'See you at the jetty' });
      await call(`${messenger}/messages`, owner, message);
      acknowledged.messages.add(message.payload.id);
    }

    async function keepRecord(): Promise<void> {
      const record = { classification: 'board', title: 'Minutes', content: 'The fee stays.' };
      acknowledged.vault.add(idOf(await call(vault, owner, record)));
    }

    /** The next version of one of three files. */
    async function upload(): Promise<void> {
      const content = randomBytes(randomInt(1, 200_000));
      const { iv, data } = seal(key, content);
      const { document } = await call(library, owner, data, {
        'content-type': 'application/octet-stream',
        'x-wovent-file-type': 'application/pdf',
        'x-wovent-file-iv': iv.toString('base64url'),
        'x-wovent-filename': `Chart-${randomInt(3)}.pdf`,
        'x-wovent-data-classification': 'general',
        'x-workspace-proof': roomProof(key),
      });
      acknowledged.documents.add(idOf(document));
      uploads.set(idOf(document), [fieldsOf(document).version, sha256Hex(content)]);
    }

    async function joinAndSubscribe(): Promise<void> {
      const person = {
        email: `${randomUUID()}@example.org`,
        password: PASSWORD,
        displayName: 'New Rower',
      };
      const { token, user } = await call('/api/auth/register', '', person);
      const { code } = await call(`/api/orgs/${organizationId}/invitations`, owner, {});
      await call('/api/invitations/redeem', String(token), { code });
      acknowledged.members.add(idOf(user));
      await call(`${ai}/reports/schedule`, String(token), { enabled: true, slots: SLOTS });
      subscribers.add(idOf(user));
    }

    async function enqueue(): Promise<void> {
      const order = { employeeId, assignmentId: await assign(), dueAt: new Date().toISOString() };
      acknowledged.queue.add(idOf((await call(`${ai}/jobs/queue`, owner, order)).job));
    }

    async function startMission(): Promise<void> {
      const { jobs } = await call(`${ai}/autonomy`, owner);
      // An organization may start only so many in a day, so they are spread over the run.
      if (listOf(jobs).length >= progress * MAX_ORG_ATTEMPTS_UTC_DAY) return;
      const steps = [{ assignmentId: await assign() }, { assignmentId: await assign() }];
      const { mission } = await call(`${ai}/autonomy/missions`, owner, { steps });
      acknowledged.missions.add(idOf(mission));
    }

    async function submitGraph(): Promise<void> {
      const first = { id: randomUUID(), employeeId, assignmentId: await assign(), dependsOn: [] };
      const next = {
        id: randomUUID(),
        employeeId,
        assignmentId: await assign(),
        dependsOn: [first.id],
      };
      await call(`${ai}/telk/missions`, owner, { steps: [first, next] });
      acknowledged.graph.add(first.id).add(next.id);
    }

    return [
      { rounds: 150, write: () => push('note', { title: 'Regatta' }) },
      { rounds: 40, write: sendMessage },
      { rounds: 40, write: keepRecord },
      { rounds: 40, write: upload },
      { rounds: 1, write: joinAndSubscribe },
      { rounds: 1, write: () => push('task', { title: `Paint boat ${clock}` }) },
      { rounds: 1, write: enqueue },
      { rounds: 1, write: startMission },
      { rounds: 1, write: submitGraph },
    ];
  }

  async function workOf({ call }: NodeProcess) {
    const graph = rowsOf((await call(`${ai}/telk/missions`, owner)).missions);
    return {
      queue: rowsOf((await call(`${ai}/jobs`, owner)).items),
      missions: rowsOf((await call(`${ai}/autonomy`, owner)).jobs),
      steps: graph.flatMap(({ steps }) => rowsOf(steps)),
      liveSteps: graph
        .filter(({ state }) => state === 'queued' || state === 'running')
        .flatMap(({ steps }) => rowsOf(steps)),
    };
  }

  const reportsOf = async () => itemsByType((await load(organizationId)).ops, 'ai-report');

  /** A graph step that a kill has hit counts as running until its lease ends, and is not waited for. */
  async function unsettled(process: NodeProcess): Promise<readonly unknown[]> {
    const { queue, missions, liveSteps } = await workOf(process);
    const reports = countsOf((await reportsOf()).map(({ values }) => values.requestedBy));
    return [
      ...[...queue, ...missions].filter(
        ({ status }) => status === 'queued' || status === 'running',
      ),
      ...liveSteps.filter(({ state }) => state === 'queued'),
      ...[...subscribers].filter((userId) => (reports[userId] ?? 0) < SLOTS.length),
    ];
  }

  async function inboxOf(process: NodeProcess, cursor = 0): Promise<string[]> {
    const page = await process.call(`${messenger}/inbox?cursor=${cursor}`, admin);
    if (page.cursor === cursor) return [];
    const ids = rowsOf(page.messages).map(({ payload }) => idOf(payload));
    return [...ids, ...(await inboxOf(process, Number(page.cursor)))];
  }

  /** Every listed version opens with today's key, also one whose answer a kill has cut off. */
  async function downloadAll(process: NodeProcess): Promise<string[]> {
    const documents = rowsOf((await process.call(library, admin)).documents);
    const key = await currentKey();
    for (const { id, iv, version } of documents) {
      const response = await fetch(`${await process.address}${library}/${String(id)}`, {
        headers: { authorization: `Bearer ${admin}` },
      });
      assert.equal(response.status, 200);
      const data = Buffer.from(await response.arrayBuffer());
      const content = unseal(key, Buffer.from(String(iv), 'base64url'), data);
      const sent = uploads.get(String(id));
      if (sent) assert.deepEqual([version, sha256Hex(content)], sent);
    }
    const versions = new Set(documents.map(({ name, version }) => [name, version].join()));
    assert.equal(versions.size, documents.length, 'two documents have the same version');
    return documents.map(idOf);
  }

  /** Fails when something is lost or there twice; completes with what there was. */
  async function check(process: NodeProcess) {
    const { queue, missions, steps } = await workOf(process);
    const { org, ops } = await load(organizationId);
    const stored = {
      pushes: ops.map(({ opId }) => opId),
      messages: await inboxOf(process),
      vault: rowsOf((await process.call(vault, owner)).records).map(idOf),
      documents: await downloadAll(process),
      members: org.members.map(({ userId }) => userId),
      queue: queue.map(idOf),
      missions: missions.map(idOf),
      graph: steps.map(idOf),
    };
    for (const kind of KINDS) {
      const counts = countsOf(stored[kind]);
      assert.ok(acknowledged[kind].size > 0, `no ${kind} were acknowledged`);
      assert.deepEqual(
        [...acknowledged[kind]].filter((id) => counts[id] !== 1),
        [],
        kind,
      );
    }
    // A kill may hit between a record and its audit entry, after which the record must still open.
    await process.call(`${vault}/${stored.vault[0]}`, owner);
    await process.call(`${vault}/${stored.vault.at(-1)}`, owner);

    const worklogs = itemsByType(ops, 'ai-worklog').map(({ values }) => values.assignmentId);
    const reports = ops.filter(({ entityType }) => entityType === 'ai-report');
    assert.equal(new Set(worklogs).size, worklogs.length, 'an assignment has two worklogs');
    assert.equal(new Set(reports.map(({ entityId }) => entityId)).size, reports.length);
    const finished = [
      ...[...queue, ...missions].filter(({ status }) => status === 'review-required'),
      ...steps.filter(({ state }) => state === 'done'),
    ];
    assert.ok(finished.length > 0);
    assert.ok(finished.every(({ assignmentId }) => worklogs.includes(assignmentId)));
    assert.deepEqual(
      [...queue, ...missions].filter(({ status }) => status === 'failed'),
      [],
    );

    return {
      acknowledged: Object.fromEntries(KINDS.map((kind) => [kind, acknowledged[kind].size])),
      reports: reports.length,
      queue: countsOf(queue.map(({ status }) => status)),
      missions: countsOf(missions.map(({ status }) => status)),
      steps: countsOf(steps.map(({ state }) => state)),
    };
  }

  /**
   * Picks the member to remove: the one who joined first. From then on, nothing is expected of
   * them.
   */
  function takeMember(): string {
    const [userId = ''] = acknowledged.members;
    acknowledged.members.delete(userId);
    subscribers.delete(userId);
    return userId;
  }

  return { node, root, organizationId, writersFor, unsettled, check, takeMember };
}
