// The mission graph with a long history, and the manager's timers on a large room.

import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { sha256Hex } from '../../node-runtime/common/digests.js';
import { guardAnswer } from '../../node-runtime/packs/answer-guards.js';
import { makerTools } from '../../node-runtime/packs/maker/maker-tools.js';
import { createVESKOrganizationManager } from '../../node-runtime/telk-runtime/manager/organization-manager.js';
import { openDatabase } from '../../node-runtime/telk-runtime/missions/durable-graph/sqlite.js';
import { TABLES } from '../../node-runtime/telk-runtime/missions/durable-graph/tables.js';
import {
  createTELKDurableGraph,
  type DurableGraph,
} from '../../node-runtime/telk-runtime/missions/durable-graph.js';
import { createTELKGraphRunner } from '../../node-runtime/telk-runtime/missions/graph-runner.js';
import { createLazyGraph } from '../../node-runtime/telk-runtime/missions/lazy-graph.js';
import { createAgentExecutor } from '../../node-runtime/workforce/agent-executor.js';
import {
  appendTrainingDelegation,
  createTrainingDelegationService,
} from '../../node-runtime/workforce/training-delegation.js';
import { createWorklogs } from '../../node-runtime/workforce/worklogs.js';
import { createOrganizationLoader } from '../../node-runtime/workspace/organization-loader.js';
import { type RoomChange } from '../../node-runtime/workspace/room-writer.js';
import {
  createWorkspaceRooms,
  KEPT_FOR_PEOPLE,
} from '../../node-runtime/workspace/workspace-rooms.js';
import { type EntityType, itemsByType } from '../../public/log/core.js';
import { compareTimes, type Row } from './row.js';
import { sampleLog } from './sample-log.js';
import { ROOM_ENVELOPES, sampleOrganization } from './sample-organization.js';

const FINISHED_MISSIONS = 10_000;
const EMPLOYEES = 16;
const LESSONS = 100;
/** In a fuller room monitoring pauses, and there would be nothing to measure. */
const MONITORED_ENVELOPES = ROOM_ENVELOPES - KEPT_FOR_PEOPLE;

/** In one transaction: through the graph, each would be flushed to disk five times. */
function storeFinishedMissions(path: string, organizationId: string): void {
  const { query, transaction, close } = openDatabase(path, TABLES);
  transaction(() => {
    for (let time = 0; time < FINISHED_MISSIONS; time += 1) {
      const id = randomUUID();
      query(`INSERT INTO missions VALUES (?, ?, '', '', 'done', ?, 0)`, id, organizationId, time);
      for (const stepId of [randomUUID(), randomUUID()]) {
        query(
          `INSERT INTO steps (id, mission_id, employee_id, assignment_id, depends_on, state, updated_at)
           VALUES (?, ?, '', '', '[]', 'done', ?)`,
          stepId,
          id,
          time,
        );
      }
    }
  });
  close();
}

async function historyRow(root: string): Promise<Row> {
  const [organizationId, id] = [randomUUID(), randomUUID()];
  const requester = { organizationId, userId: id, organizationRole: 'owner' } as const;
  storeFinishedMissions(join(root, 'long'), organizationId);
  const long = createTELKDurableGraph({ path: join(root, 'long') });
  const empty = createTELKDurableGraph({ path: join(root, 'empty') });
  const work = (graph: DurableGraph) => ({
    prepare() {
      const step = () => ({ id: randomUUID(), employeeId: id, assignmentId: id, dependsOn: [] });
      const steps = Array.from({ length: 20 }, step);
      graph.submit({ organizationId, requester, managerId: id, steps });
    },
    run() {
      for (let claim = graph.claim(); claim; claim = graph.claim()) {
        graph.complete({ ...claim, evidenceSha256: '0'.repeat(64) });
      }
    },
  });
  try {
    const ratio = await compareTimes(work(long), work(empty));
    return { title: 'claim and complete after 10,000 missions / after none', ratio, limit: 1.5 };
  } finally {
    long.close();
    empty.close();
  }
}

/** A busy organization under monitoring and delegation, with everything in it assigned. */
async function openOrganization(root: string, graph: DurableGraph) {
  const log = sampleLog().slice(0, MONITORED_ENVELOPES);
  const { accounts, userId, organizationId, rooms, loadOrganization, withLock, writeToRoom } =
    await sampleOrganization(root, log, '2020-01-01T08:00:00.000Z');
  const storage = { root, rooms, loadOrganization, withLock };
  const executor = createAgentExecutor({
    ...storage,
    ...makerTools(root, {}),
    features: {},
    guardAnswer,
    authorize: accounts.authorizeAIManager,
  });
  const { nodeAuthority: authority } = executor;
  const resolvePrincipal = accounts.currentAIPrincipal;
  const services = { ...storage, writeToRoom, authority, resolvePrincipal };
  const appendReceipt = createWorklogs({ writeToRoom }).appendAutonomousReceipt;
  const graphRunner = createTELKGraphRunner({ ...services, graph, executor, appendReceipt });
  const manager = createVESKOrganizationManager({ ...services, graphRunner });
  const asker = { organizationId, requester: await resolvePrincipal(organizationId, userId) };

  const changes: RoomChange[] = [];
  function add(entityType: EntityType, patch: RoomChange['patch']): string {
    const entityId = randomUUID();
    changes.push({
      entityType,
      entityId,
      patch: { ...patch, scopeOrganizationId: organizationId },
    });
    return entityId;
  }
  const staff = Array.from({ length: EMPLOYEES }, (_, n) =>
    add('ai-employee', { name: `No ${n}` }),
  );
  const content = 'Boats are rinsed after every outing. '.repeat(40);
  const lesson = { content, sourceSha256: sha256Hex(content), reviewState: 'pending' };
  for (let n = 0; n < LESSONS; n += 1) {
    add('ai-training', { ...lesson, employeeId: staff[n % EMPLOYEES] });
  }
  const work = [...itemsByType(log, 'task'), ...itemsByType(log, 'project')].map((source, n) => {
    const employeeId = staff[n % EMPLOYEES];
    const assignmentId = add('ai-assignment', {
      employeeId,
      description: 'Review this record and name the missing steps.',
      managerSourceType: source.type,
      managerSourceId: source.id,
    });
    return { employeeId, assignmentId };
  });
  await writeToRoom({ organizationId, actor: userId, conflict: 'The room changed' }, () => ({
    changes,
    answer: null,
  }));
  for (const employeeId of staff) {
    await authority.enroll({ ...asker, employeeId, scopes: ['ai.reason'] });
  }
  await manager.ensureManager(asker);
  await manager.setMonitoring({ ...asker, enabled: true });
  const { organizationName } = asker.requester;
  const enabling = { organizationId, organizationName, enable: true, dryRun: false };
  await appendTrainingDelegation({ ...storage, ...enabling });
  return {
    asker,
    work,
    graphRunner,
    manager,
    delegation: createTrainingDelegationService(storage),
  };
}

async function* organizationRows(root: string, graph: DurableGraph): AsyncGenerator<Row> {
  const { asker, work, graphRunner, manager, delegation } = await openOrganization(root, graph);
  const ticks = { run: () => Promise.all([manager.tick(), delegation.tick()]) };
  const coldLoad = {
    prepare: () => createOrganizationLoader({ root, rooms: createWorkspaceRooms(root) }),
    run: (load: ReturnType<typeof createOrganizationLoader>) => load(asker.organizationId),
  };
  yield {
    title: 'a manager tick and a delegation pass with nothing new / a cold load',
    ratio: await compareTimes(ticks, coldLoad, 7),
    limit: 0.1,
  };

  const admitting = (count: number) => ({
    prepare: () =>
      work.slice(0, count).map((each) => Object.assign({ id: randomUUID(), dependsOn: [] }, each)),
    run: (steps: unknown) => graphRunner.submit({ ...asker, steps }),
  });
  yield {
    title: 'admit a mission of 256 steps / of one step',
    ratio: await compareTimes(admitting(256), admitting(1)),
    limit: 10,
  };
}

export async function* missionRows(root: string): AsyncGenerator<Row> {
  const graph = createLazyGraph(root);
  try {
    yield await historyRow(root);
    yield* organizationRows(root, graph);
  } finally {
    graph.close();
  }
}
