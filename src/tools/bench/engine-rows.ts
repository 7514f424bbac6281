// How fast the AI engine reads and writes a large organization, against doing all the work each time.
import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { openEnvelope } from '../../node-runtime/common/envelopes.js';
import { OWNER_FOLDER, replaceFile } from '../../node-runtime/common/files.js';
import { guardAnswer } from '../../node-runtime/packs/answer-guards.js';
import { makerTools } from '../../node-runtime/packs/maker/maker-tools.js';
import { createAgentExecutor } from '../../node-runtime/workforce/agent-executor.js';
import { REASONING_SCHEMA } from '../../node-runtime/workforce/reasoning.js';
import { createWorklogs } from '../../node-runtime/workforce/worklogs.js';
import { createOrganizationLoader } from '../../node-runtime/workspace/organization-loader.js';
import {
  createWorkspaceRooms,
  roomPath,
  type WorkspaceRoom,
} from '../../node-runtime/workspace/workspace-rooms.js';
import {
  itemsByType,
  materialize,
  type OperationLog,
  type WorkspaceOperation,
} from '../../public/log/core.js';
import { rewrite } from './plain-rewrite.js';
import { compareTimes, type Row } from './row.js';
import { sampleLog } from './sample-log.js';
import { ROOM_ENVELOPES, sampleOrganization } from './sample-organization.js';

const PUSHED_ENVELOPES = 40;
const JOBS = 20_000;
/** The way that does all the work each time takes half a second, so it gets fewer rounds. */
const SLOW_ROUNDS = 7;

const listTwoTypes = (ops: OperationLog) => [itemsByType(ops, 'task'), itemsByType(ops, 'note')];

export async function* engineRows(root: string): AsyncGenerator<Row> {
  const log = sampleLog();
  const later = log.splice(ROOM_ENVELOPES);
  const { accounts, userId, organizationId, key, stored, rooms, loadOrganization, writeToRoom } =
    await sampleOrganization(root, log, '2026-01-01T08:00:00.000Z');
  const file = roomPath(root, organizationId);

  const literal = {
    async run() {
      const { messages } = JSON.parse(await readFile(file, 'utf8')) as WorkspaceRoom;
      const ops = messages.map((each) => JSON.parse(openEnvelope(key, each)) as WorkspaceOperation);
      return materialize(ops);
    },
  };
  const loadAndList = async (load = loadOrganization) =>
    listTwoTypes((await load(organizationId)).ops);
  yield {
    title: 'load an unchanged organization and list two types / decrypt and replay it',
    ratio: await compareTimes({ run: () => loadAndList() }, literal, SLOW_ROUNDS),
    limit: 0.02,
  };
  const push = () =>
    rooms.appendToRoom(organizationId, later.splice(0, PUSHED_ENVELOPES).map(stored));
  yield {
    title: 'the same after a push of 40 / decrypt and replay it',
    ratio: await compareTimes({ prepare: push, run: () => loadAndList() }, literal, SLOW_ROUNDS),
    limit: 0.05,
  };
  const freshLoader = () => createOrganizationLoader({ root, rooms: createWorkspaceRooms(root) });
  yield {
    title: 'the first load / decrypt and replay it',
    ratio: await compareTimes({ prepare: freshLoader, run: loadAndList }, literal, SLOW_ROUNDS),
    limit: 1.5,
  };

  const employeeId = randomUUID();
  const patch = { name: 'Mara', templateId: 'document-controller' };
  await writeToRoom({ organizationId, actor: userId, conflict: 'The room changed' }, () => ({
    changes: [{ entityType: 'ai-employee', entityId: employeeId, patch }],
    answer: null,
  }));
  const requester = await accounts.currentAIPrincipal(organizationId, userId);
  const { execute, nodeAuthority } = createAgentExecutor({
    ...makerTools(root, {}),
    features: {},
    guardAnswer,
    root,
    loadOrganization,
    authorize: async () => requester,
    model: async () => ({
      schema: REASONING_SCHEMA,
      organizationId,
      employeeId,
      answer: 'Keep one register of all documents. '.repeat(40),
      model: 'benchmark',
      sourceHashes: [],
      citationStatus: 'professional_unverified',
      cpuOnly: true,
      externalActionExecuted: false,
    }),
  });
  const asking = { organizationId, employeeId, requester };
  await nodeAuthority.enroll({ ...asking, scopes: ['ai.reason'] });
  const question = 'How do we keep our documents?';
  const result = await execute({ headers: {} }, organizationId, { employeeId, question });

  const { appendQueuedReceipt } = createWorklogs({ writeToRoom });
  const bytes = await readFile(file);
  yield {
    title: 'append a worklog / a rewrite of the same bytes, also flushed to disk',
    ratio: await compareTimes(
      { run: () => appendQueuedReceipt({ organizationId, result }) },
      { run: () => rewrite(join(root, 'plain'), bytes) },
    ),
    limit: 2,
  };

  // The real job stays the oldest, which is the longest way for a search from the end.
  const journalFile = join(root, OWNER_FOLDER, 'node-enrollments-and-audit.json');
  const journal = JSON.parse(await readFile(journalFile, 'utf8')) as { jobs: object[] };
  while (journal.jobs.length < JOBS) journal.jobs.push({ ...journal.jobs[0], id: randomUUID() });
  await replaceFile(journalFile, JSON.stringify(journal));
  const text = await readFile(journalFile, 'utf8');
  yield {
    title: 'check a grant and a receipt among 20,000 jobs / JSON.parse of that journal',
    ratio: await compareTimes(
      {
        async run() {
          await nodeAuthority.requireGrant({ ...asking, scope: 'ai.reason' });
          await nodeAuthority.verifySigned({ ...asking, payload: result.nodeSignedReceipt });
        },
      },
      { run: () => JSON.parse(text) },
    ),
    limit: 0.1,
  };
  const journalBytes = Buffer.from(text);
  yield {
    title: 'an answer among 20,000 jobs / writing that journal twice, also flushed to disk',
    ratio: await compareTimes(
      { run: () => execute({ headers: {} }, organizationId, { employeeId, question }) },
      {
        async run() {
          await rewrite(join(root, 'plain'), journalBytes);
          await rewrite(join(root, 'plain'), journalBytes);
        },
      },
    ),
    limit: 2,
  };
}
