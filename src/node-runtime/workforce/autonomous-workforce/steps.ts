// One attempt at a mission: each specialist in turn, with the draft of the one before, and after each
// its peer review. Every answer is verified and stored before the next is asked for.

import { codeOf, type RefusalCode } from '../../../public/common/refusal-codes.js';
import { is } from '../../../public/common/shapes.js';
import { cutText } from '../../../public/common/text.js';
import { refusal } from '../../common/refusal.js';
import { hasStopMarker } from '../../common/stop-marker.js';
import type { ExecutorResult } from '../agent-executor.js';
import { verifyJobReceipt } from '../node-authority.js';
import { draftToReview } from '../task-text.js';
import { createPortableTask, portableSha256 } from '../telk-portable-contract.js';
import { type Asker, failureText, type UnattendedServices } from '../unattended-work.js';
import type { Worklogs } from '../worklogs.js';
import { type AutonomousMission, type MissionStep, MOST_STEPS, stepsOf } from './journal.js';
import { type Assignee, inspectStep } from './team.js';

export interface MissionServices extends UnattendedServices {
  readonly appendReceipt: Worklogs['appendAutonomousReceipt'];
}

/** What an attempt has put into the workspace, in the fields that its mission keeps. */
export interface Progress {
  readonly stepIndex: number;
  readonly worklogIds: readonly string[];
  readonly artifactId: string | null;
  readonly artifactIds: readonly string[];
}

/** How an attempt has ended; `cause` is what was thrown. */
interface Attempt extends Progress {
  readonly error: string | null;
  readonly errorCode?: RefusalCode | undefined;
  readonly cause?: unknown;
}

/** How a specialist's turn and a reviewer's differ. */
const PHASES = {
  specialist: {
    context: 'handoffContext',
    contextDigest: 'handoffSha256',
    unbound: 'TELK specialist receipt does not bind portable dispatch',
  },
  'peer-review': {
    context: 'reviewContext',
    contextDigest: 'reviewContextSha256',
    unbound: 'TELK peer receipt does not bind portable dispatch',
  },
} as const;

async function authenticate(
  { authority }: UnattendedServices,
  asker: Asker,
  employeeId: string,
  answer: ExecutorResult,
): Promise<void> {
  const isTheirs = is.object({
    ok: is.oneOf(true),
    organizationId: is.oneOf(asker.organizationId),
    employeeId: is.oneOf(employeeId),
    externalActionsExecuted: is.oneOf(false),
    nodeSignedReceipt: is.object({
      receipt: is.object({ employeeId: is.oneOf(employeeId) }),
      signature: is.text({ min: 1 }),
    }),
  });
  if (!isTheirs(answer))
    throw refusal(403, 'Unsigned or cross-tenant autonomous execution rejected');
  await verifyJobReceipt(
    authority,
    { ...asker, signed: answer.nodeSignedReceipt, jobId: answer.jobId },
    () => refusal(403, 'Autonomous employee execution receipt did not verify'),
  );
}

/** Never fails: what ended the attempt early is its `error`, and its progress stands either way. */
export async function attemptMission(
  services: MissionServices,
  mission: AutonomousMission,
  onStepCompleted: (progress: Progress) => Promise<void>,
): Promise<Attempt> {
  const { root, resolvePrincipal, executor, appendReceipt } = services;
  const { id: missionId, organizationId, managedBy: managerId } = mission;
  let progress: Progress = { stepIndex: 0, worklogIds: [], artifactId: null, artifactIds: [] };

  /** Has one employee answer, stores the answer and completes with its text for the next colleague. */
  async function takeTurn(
    asker: Asker,
    { employeeId, assignmentId, description }: Assignee,
    phase: keyof typeof PHASES,
    context: string,
    orderedWordsSha256: string | undefined,
  ): Promise<string> {
    const { requester } = asker;
    const { stepIndex } = progress;
    const rules = PHASES[phase];
    const portableTask = createPortableTask({
      organizationId,
      employeeId,
      managerId,
      assignmentId,
      authorizedBy: requester.userId,
      payload: {
        missionId,
        stepIndex,
        phase,
        assignmentSha256: portableSha256(description),
        [rules.contextDigest]: portableSha256(context),
      },
    });
    const result = await executor.executeApproved({
      orgId: organizationId,
      employeeId,
      assignmentId,
      requester,
      [rules.context]: context,
      portableTask,
      orderedWordsSha256,
    });
    await authenticate(services, asker, employeeId, result);
    const dispatch = result.telkPortableDispatchSha256;
    if (dispatch && dispatch !== portableSha256(portableTask)) throw refusal(403, rules.unbound);

    const { worklogId, artifactId } = await appendReceipt({
      organizationId,
      missionId,
      phase: stepIndex === 0 ? phase : `${phase}-${stepIndex + 1}`,
      result,
      createWorkProduct: phase === 'specialist',
    });
    progress = {
      stepIndex,
      worklogIds: [...progress.worklogIds, worklogId],
      artifactId: artifactId ?? progress.artifactId,
      artifactIds: artifactId ? [...progress.artifactIds, artifactId] : progress.artifactIds,
    };
    // A colleague gets about a thousand characters, of which the notes could take half.
    return result.plainText;
  }

  /** Completes with the draft to hand on: the specialist's, never the reviewer's. */
  async function runStep(step: MissionStep, handoff: string): Promise<string> {
    if (await hasStopMarker(root)) {
      throw refusal(403, 'OWNER_STOP: employee workflow paused for review');
    }
    const requester = await resolvePrincipal(organizationId, mission.authorizedBy);
    const asker = { organizationId, requester };
    const team = await inspectStep(services, asker, step);
    if (
      team.worker.employeeId !== step.employeeId ||
      (team.reviewer?.employeeId ?? null) !== step.reviewerEmployeeId ||
      team.managerId !== managerId ||
      step.managedBy !== managerId
    ) {
      throw refusal(403, 'Autonomous mission team changed; fresh owner approval required');
    }
    const draft = await takeTurn(asker, team.worker, 'specialist', handoff, step.wordsSha256);
    if (team.reviewer) {
      const context = draftToReview(draft);
      await takeTurn(asker, team.reviewer, 'peer-review', context, step.reviewerWordsSha256);
    }
    return cutText(draft, 1500);
  }

  try {
    const steps = stepsOf(mission);
    if (steps.length > MOST_STEPS) {
      throw refusal(403, 'Mission exceeds five permitted employee steps');
    }
    let handoff = '';
    for (const step of steps) {
      handoff = await runStep(step, handoff);
      progress = { ...progress, stepIndex: progress.stepIndex + 1 };
      await onStepCompleted(progress);
    }
    return { ...progress, error: null };
  } catch (error) {
    return {
      ...progress,
      error: failureText(error, 250),
      errorCode: codeOf(error),
      cause: error,
    };
  }
}
