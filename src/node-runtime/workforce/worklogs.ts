// Puts the results of unattended work into the workspace, as worklogs that wait for a person's review.

import { randomUUID } from 'node:crypto';
import { isUuid } from '../../public/common/identifiers.js';
import { cutText } from '../../public/common/text.js';
import { type Author, NODE } from '../../public/log/authorship.js';
import { itemsByType } from '../../public/log/core.js';
import { refusal } from '../common/refusal.js';
import { isoTime } from '../common/time.js';
import { liveRecord } from '../workspace/organization-loader.js';
import type { RoomChange, RoomWriter } from '../workspace/room-writer.js';
import type { ExecutorResult } from './agent-executor.js';
import { LONGEST_ANSWER, type SourceHash } from './reasoning.js';

const PHASE = /^(?:(?:specialist|peer-review)(?:-[2-5])?|graph-[0-9a-f-]{36})$/;

const PHASE_FIELDS = ['autonomousMissionId', 'autonomousPhase'];
const isNode = ({ userId }: Author): boolean => userId === NODE;

interface Work
  extends Pick<
    ExecutorResult,
    'organizationId' | 'employeeId' | 'jobId' | 'response' | 'model' | 'citationStatus'
  > {
  readonly assignmentId?: string | null;
  readonly question?: string;
  readonly sourceHashes?: readonly SourceHash[];
  readonly externalActionsExecuted: boolean;
}

/** What the executor's results and those of the effects have in common. */
export interface SignedWork extends Work {
  readonly nodeSignedReceipt: Pick<ExecutorResult['nodeSignedReceipt'], 'receipt' | 'signature'>;
  readonly employeeName?: string;
  readonly repeatsDraft?: boolean;
  readonly modelRemoteManaged?: boolean;
  readonly verifiedSheetAuditReceipt?: object | null;
  readonly verifiedCalendarDraftReceipt?: object | null;
}

/** A private worker node's result, as the coordinator has accepted it. */
interface MeshResult extends Work {
  readonly requestedBy: string;
  readonly workerId: string;
  readonly workerFingerprint: string;
  readonly workerRequestSignature: string;
  readonly sourceSnapshotSha256: string;
  readonly encryptedJobSha256: string;
}

const isSignedFor = (result: SignedWork | undefined, organizationId: string): boolean =>
  result?.organizationId === organizationId &&
  Boolean(result.nodeSignedReceipt?.receipt && result.nodeSignedReceipt.signature);

const signatureFields = ({ nodeSignedReceipt, jobId }: SignedWork) => ({
  executionNodeSigned: true,
  nodeReceipt: nodeSignedReceipt.receipt,
  nodeReceiptSignature: nodeSignedReceipt.signature,
  nodeTaskId: jobId,
});

export function createWorklogs(options: {
  readonly writeToRoom: RoomWriter;
  readonly now?: () => number;
}) {
  const { writeToRoom, now = Date.now } = options;

  const commonFields = (result: Work) => ({
    organizationId: result.organizationId,
    employeeId: result.employeeId,
    assignmentId: result.assignmentId ?? '',
    // Work that was checked without a model has no question. Its text names its source.
    ...(result.question && { question: result.question }),
    response: cutText(result.response, LONGEST_ANSWER),
    model: result.model,
    sourceHashes: result.sourceHashes ?? [],
    citationStatus: result.citationStatus,
    status: 'review-required',
    reviewState: 'pending',
    createdAt: isoTime(now()),
    // Briefings date a receipt by this one.
    completedAt: isoTime(now()),
    externalActionsExecuted: false,
  });

  /** Completes with the worklog's id. */
  async function appendQueuedReceipt(order: {
    readonly organizationId: string;
    readonly result: ExecutorResult;
  }): Promise<string> {
    const { organizationId, result } = order;
    if (!isSignedFor(result, organizationId)) {
      throw refusal(403, 'A verified node receipt is required');
    }
    const actor = `wovent-supervised-node:${result.employeeId}`;
    const conflict = 'Encrypted organization workspace changed';
    return writeToRoom({ organizationId, actor, conflict }, () => {
      const entityId = randomUUID();
      const patch = {
        ...commonFields(result),
        employeeName: result.employeeName,
        requestedBy: result.requestedBy ?? null,
        executionReceipt: result.executionReceipt ?? null,
        mode: 'owner-approved-supervised-queue',
        executedAutomatically: true,
        modelCpuOnly: result.modelCpuOnly,
        nodeSoftwareSigned: true,
        hardwareAttested: false,
        ...signatureFields(result),
        nodeFingerprint: result.nodeSignedReceipt.receipt.nodeFingerprint,
        grantId: result.grantId,
      };
      return { changes: [{ entityType: 'ai-worklog', entityId, patch }], answer: entityId };
    });
  }

  /** Each phase of a mission is stored once; its work product is a draft note. */
  async function appendAutonomousReceipt(order: {
    readonly organizationId: string;
    readonly missionId: string;
    readonly phase: string;
    readonly result: SignedWork;
    readonly createWorkProduct?: boolean;
  }): Promise<{ readonly worklogId: string; readonly artifactId: string | null }> {
    const { organizationId, missionId, phase, result, createWorkProduct = false } = order;
    if (
      !isSignedFor(result, organizationId) ||
      ![organizationId, missionId, result.employeeId].every(isUuid) ||
      !PHASE.test(phase) ||
      !Object.is(result.externalActionsExecuted, false)
    ) {
      throw refusal(403, 'Autonomous receipt integrity denied');
    }
    const write = {
      organizationId,
      actor: `vesk-autonomous-workforce:${phase}`,
      conflict: 'Encrypted organization workspace mismatch',
      full: () => refusal(413, 'Organization capacity exceeded'),
    };
    return writeToRoom(write, (organization) => {
      if (!liveRecord(organization, 'ai-employee', result.employeeId)) {
        throw refusal(403, 'Employee no longer belongs to this organization');
      }
      const isStored = itemsByType(organization.ops, 'ai-worklog').some(
        ({ id, values }) =>
          values.autonomousMissionId === missionId &&
          values.autonomousPhase === phase &&
          organization.standing('ai-worklog', id).isWritten(PHASE_FIELDS, isNode),
      );
      if (isStored) throw refusal(409, 'Autonomous receipt already persisted; no duplicate work');
      const worklogId = randomUUID();
      const artifactId = createWorkProduct ? randomUUID() : null;
      const worklog = {
        ...commonFields(result),
        employeeName: result.employeeName,
        mode: 'vesk-managed-autonomous-internal-work',
        managedBy: 'VESK',
        ...(result.repeatsDraft === true && { repeatsDraft: true }),
        // Nothing else would tell its reviewer that the work was made away from this machine.
        ...(result.modelRemoteManaged === true && { modelCpuOnly: false }),
        ...signatureFields(result),
        autonomousMissionId: missionId,
        autonomousPhase: phase,
        artifactId: artifactId ?? '',
        verifiedSheetAuditReceipt: result.verifiedSheetAuditReceipt ?? null,
        verifiedCalendarDraftReceipt: result.verifiedCalendarDraftReceipt ?? null,
      };
      const changes: RoomChange[] = [
        { entityType: 'ai-worklog', entityId: worklogId, patch: worklog },
      ];
      if (artifactId) {
        const note = {
          title: `AI draft: ${cutText(result.employeeName || 'Specialist', 55)}`,
          body: worklog.response,
          status: 'draft-human-review',
          reviewState: 'pending',
          managedBy: 'VESK',
          sourceWorklogId: worklogId,
          autonomousMissionId: missionId,
          authorEmployeeId: result.employeeId,
          createdAt: worklog.createdAt,
          externalActionsExecuted: false,
          professionalCertification: false,
        };
        changes.push({ entityType: 'note', entityId: artifactId, patch: note });
      }
      return { changes, answer: { worklogId, artifactId } };
    });
  }

  /** The worklog has the job's id, so storing a job again writes nothing. */
  async function appendMeshReceipt(result: MeshResult): Promise<string> {
    if (
      !Object.is(result?.externalActionsExecuted, false) ||
      ![result.organizationId, result.jobId, result.employeeId, result.workerId].every(isUuid)
    ) {
      throw refusal(403, 'Invalid remotely signed AI result');
    }
    const { organizationId, jobId, workerId } = result;
    const actor = `wovent-remote-worker:${workerId}`;
    const conflict = 'Organization encrypted record mismatch';
    return writeToRoom({ organizationId, actor, conflict }, (organization) => {
      const isStored = liveRecord(organization, 'ai-worklog', jobId);
      if (isStored && organization.standing('ai-worklog', jobId).isWritten(['response'])) {
        return { changes: [], answer: jobId };
      }
      const patch = {
        ...commonFields(result),
        requestedBy: { userId: result.requestedBy },
        mode: 'remote-node-pinned-vesk-reasoning',
        nodeSoftwareSigned: true,
        hardwareAttested: false,
        workerId,
        workerFingerprint: result.workerFingerprint,
        workerRequestSignature: result.workerRequestSignature,
        sourceSnapshotSha256: result.sourceSnapshotSha256,
        encryptedJobSha256: result.encryptedJobSha256,
      };
      return { changes: [{ entityType: 'ai-worklog', entityId: jobId, patch }], answer: jobId };
    });
  }

  return { appendQueuedReceipt, appendAutonomousReceipt, appendMeshReceipt };
}

export type Worklogs = ReturnType<typeof createWorklogs>;
