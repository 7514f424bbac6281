// What it costs to verify all assessments of an analyst again, against opening the room once.
import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { openEnvelope } from '../../node-runtime/common/envelopes.js';
import { executeVerifiedSheetAudit } from '../../node-runtime/telk-runtime/effects/sheet-audit-effect.js';
import { createSheetIndependentQualification } from '../../node-runtime/telk-runtime/effects/sheet-independent-qualification.js';
import { executeVerifiedSheetPeerReview } from '../../node-runtime/telk-runtime/effects/sheet-peer-verification.js';
import { workContextOf } from '../../node-runtime/telk-runtime/work-basis/organization-work-context.js';
import { createNodeAuthority } from '../../node-runtime/workforce/node-authority.js';
import { createPortableTask } from '../../node-runtime/workforce/telk-portable-contract.js';
import { createWorklogs } from '../../node-runtime/workforce/worklogs.js';
import { createOrganizationLoader } from '../../node-runtime/workspace/organization-loader.js';
import { type RoomChange } from '../../node-runtime/workspace/room-writer.js';
import {
  createWorkspaceRooms,
  roomPath,
  type WorkspaceRoom,
} from '../../node-runtime/workspace/workspace-rooms.js';
import type { EntityType } from '../../public/log/core.js';
import { MANAGER_ROLE } from '../../public/workforce/named-employees.js';
import { compareTimes, type Row } from './row.js';
import { sampleLog } from './sample-log.js';
import { ROOM_ENVELOPES, sampleOrganization } from './sample-organization.js';

const REVIEWS = 20;
const ROUNDS = 7;
const CELLS = { A1: 'Costs', A2: '120', A3: '80', A4: '=SUM(A2:A3)', A5: '=A4*1.13' };

const made = (entityType: EntityType, patch: RoomChange['patch']): RoomChange => ({
  entityType,
  entityId: randomUUID(),
  patch,
});

async function openOrganization(root: string) {
  const { accounts, userId, organizationId, key, withLock, loadOrganization, writeToRoom } =
    await sampleOrganization(root, sampleLog().slice(0, ROOM_ENVELOPES));
  return {
    root,
    key,
    organizationId,
    withLock,
    loadOrganization,
    writeToRoom,
    authority: createNodeAuthority(root),
    requester: await accounts.currentAIPrincipal(organizationId, userId),
    // The reviewer is a second person, who costs the same look into the accounts as the owner.
    reviewerUserId: randomUUID(),
    resolvePrincipal: async (id: string, reviewer: string) => ({
      ...(await accounts.currentAIPrincipal(id, userId)),
      userId: reviewer,
    }),
    push: (...changes: readonly RoomChange[]) =>
      writeToRoom({ organizationId, actor: userId, conflict: 'The room changed' }, () => ({
        changes,
        writer: { userId, role: 'owner', receivedAt: new Date().toISOString() },
        answer: null,
      })),
  };
}

type Organization = Awaited<ReturnType<typeof openOrganization>>;

/** A new sheet with its audit, peer review and assessment. */
async function assessOneSheet(
  services: Organization,
  staff: Readonly<Record<'managerId' | 'employeeId' | 'reviewerEmployeeId', string>>,
): Promise<void> {
  const { organizationId, push } = services;
  const sheet = made('sheet', { title: 'Fair costs' });
  const source = { sourceType: 'sheet', sourceId: sheet.entityId };
  const cells = Object.entries(CELLS);
  await push(
    sheet,
    ...cells.map(([address, value]) => made('cell', { sheetId: source.sourceId, address, value })),
  );
  const sourceContext = workContextOf(await services.loadOrganization(organizationId), source);
  if (!sourceContext) throw new Error('The sheet has no work context');
  const assignment = made('ai-assignment', {
    employeeId: staff.employeeId,
    scopeOrganizationId: organizationId,
    managerSourceType: source.sourceType,
    managerSourceId: source.sourceId,
    veskPinnedWorkContextSha256: sourceContext.sourceSha256,
    veskPinnedContextWriter: sourceContext.writerUserId,
  });
  await push(assignment);
  const step = {
    ...services,
    ...staff,
    assignmentId: assignment.entityId,
    graphTaskId: randomUUID(),
  };
  const portableTask = createPortableTask({
    ...step,
    authorizedBy: step.requester.userId,
    payload: {},
  });
  const result = await executeVerifiedSheetAudit({ ...step, portableTask, sourceContext });
  await createWorklogs(services).appendAutonomousReceipt({
    organizationId,
    missionId: randomUUID(),
    phase: `graph-${step.graphTaskId}`,
    result,
  });
  await executeVerifiedSheetPeerReview(step);
  const { inspect, evaluate } = createSheetIndependentQualification(services);
  const { evidenceSha256, scenarios } = await inspect(step);
  // A scenario is accepted only once, but any number of rejections are verified alike.
  await evaluate({
    ...step,
    evidenceSha256,
    scenarioId: scenarios[0]?.id,
    decision: 'rejected',
    notes: 'The sums are right, but the sheet does not say where its tax rate comes from.',
    criterionDecisions: scenarios[0]?.criteria.map((criterion) => ({
      criterion,
      decision: 'fail',
    })),
  });
}

export async function* reviewRows(root: string): AsyncGenerator<Row> {
  const services = await openOrganization(root);
  const { organizationId, requester, key } = services;
  const manager = made('ai-employee', {
    managementRole: MANAGER_ROLE,
    workflowAutonomyEnabled: true,
    workflowAutonomyOwnerId: requester.userId,
  });
  const analyst = made('ai-employee', { templateId: 'data-analyst' });
  const peer = made('ai-employee', { templateId: 'financial-analyst' });
  await services.push(manager, analyst, peer);
  const scopes = ['ai.reason', 'sheet.audit', 'sheet.verify'];
  for (const { entityId: employeeId } of [analyst, peer]) {
    await services.authority.enroll({ organizationId, employeeId, requester, scopes });
  }
  const employeeId = analyst.entityId;
  const staff = { managerId: manager.entityId, employeeId, reviewerEmployeeId: peer.entityId };
  for (let count = 0; count < REVIEWS; count += 1) await assessOneSheet(services, staff);

  const afterStart = {
    // A node that has nothing of the room in memory yet, which is the slowest case.
    prepare: () =>
      createSheetIndependentQualification({
        ...services,
        loadOrganization: createOrganizationLoader({ root, rooms: createWorkspaceRooms(root) }),
      }),
    async run({ status }: ReturnType<typeof createSheetIndependentQualification>) {
      const { authenticatedRealArtifactReviews: valid } = await status({ ...services, employeeId });
      if (valid !== REVIEWS) throw new Error(`Only ${valid} reviews were verified`);
    },
  };
  const openOnce = {
    async run() {
      const text = await readFile(roomPath(root, organizationId), 'utf8');
      const { messages } = JSON.parse(text) as WorkspaceRoom;
      return messages.map((each): unknown => JSON.parse(openEnvelope(key, each)));
    },
  };
  yield {
    title: "an analyst's first status with 20 reviews / parse and decrypt the room once",
    ratio: await compareTimes(afterStart, openOnce, ROUNDS),
    limit: 2,
  };
}
