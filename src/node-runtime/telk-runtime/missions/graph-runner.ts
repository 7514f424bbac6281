// The only way into and out of the mission graph. Each dispatch claims one step, checks its authority
// anew, runs it, and stores its signed result. A step that fails is never tried again, since what it
// did up to then may exist.

import { isUuid } from '../../../public/common/identifiers.js';
import { areFunctions } from '../../../public/common/shapes.js';
import { logFailure, oncePerCause } from '../../common/log.js';
import { isRefusal } from '../../common/refusal.js';
import { hasStopMarker } from '../../common/stop-marker.js';
import { verifyJobReceipt } from '../../workforce/node-authority.js';
import { portableSha256 } from '../../workforce/telk-portable-contract.js';
import {
  type Asker,
  EXECUTOR_BUSY,
  failureText,
  oneRunAtATime,
} from '../../workforce/unattended-work.js';
import { NOT_BEGUN, type StepResult } from '../effects/skill-result.js';
import { type StepClaim, TELK_GRAPH_SCHEMA } from './durable-graph.js';
import { admitMission, type MissionOrder, requireAsker } from './graph-runner/admission.js';
import { runBranch } from './graph-runner/branches.js';
import { authorizeClaim, type Dispatch } from './graph-runner/dispatch.js';
import { type RunnerServices, runnerRefusal } from './graph-runner/services.js';
import { PLAIN_REPORT } from './graph-runner/step-report.js';

export type { RunnerServices };

/** The lease is renewed several times before it would end, in case one attempt fails. */
const RENEWAL_MS = 30_000;

/** Completes with the id of the worklog, once the result has proved to be this dispatch's. */
async function storeResult(dispatch: Dispatch, result: StepResult): Promise<string> {
  const { services, claim, requester, portableTask } = dispatch;
  const { organizationId, missionId, taskId } = claim;
  if (
    !Object.is(result.externalActionsExecuted, false) ||
    result.employeeId !== claim.employeeId ||
    result.organizationId !== organizationId ||
    result.telkPortableDispatchSha256 !== portableSha256(portableTask)
  ) {
    throw runnerRefusal(502, 'executor result does not bind TELK dispatch');
  }
  await verifyJobReceipt(
    services.authority,
    { organizationId, requester, signed: result.nodeSignedReceipt, jobId: result.jobId },
    () => runnerRefusal(502, 'work result lacked a current signed node receipt'),
  );
  const { worklogId } = await services.appendReceipt({
    organizationId,
    missionId,
    phase: `graph-${taskId}`,
    result,
    createWorkProduct: true,
  });
  if (!isUuid(worklogId)) {
    throw runnerRefusal(502, 'durable encrypted work product was not recorded');
  }
  return worklogId;
}

async function runStep(services: RunnerServices, claim: StepClaim, stopped: AbortSignal) {
  const { missionId, taskId, leaseToken } = claim;
  const dispatch = { ...(await authorizeClaim(services, claim)), stopped };
  stopped.throwIfAborted();
  const { result, followUp } = await runBranch(dispatch);
  // Even if it was stopped by now: a tentative event is in the calendar already, and nobody could
  // confirm it without its worklog.
  const worklogId = await storeResult(dispatch, result);
  stopped.throwIfAborted();
  const { evidence = result.nodeSignedReceipt, outputRef = worklogId, report } = await followUp();
  const evidenceSha256 = portableSha256(evidence);
  const { missionDone } = services.graph.complete({
    taskId,
    leaseToken,
    evidenceSha256,
    outputRef,
  });
  return {
    processed: true,
    missionId,
    taskId,
    signed: true,
    encryptedWorklogId: worklogId,
    ...PLAIN_REPORT,
    ...report,
    missionDone,
  };
}

/**
 * Keeps the lease for as long as this process works on the step. A step may wait for longer than one
 * lease lasts, such as behind other calls to a provider, and its answer has been paid for.
 */
async function runLeasedStep(services: RunnerServices, claim: StepClaim, stopped: AbortSignal) {
  const renewal = setInterval(() => {
    try {
      services.graph.renew(claim);
    } catch {
      // Either the next attempt succeeds, or the step's end is refused and says why.
    }
  }, RENEWAL_MS);
  try {
    return await runStep(services, claim, stopped);
  } finally {
    clearInterval(renewal);
  }
}

export type DispatchOutcome = Partial<Awaited<ReturnType<typeof runStep>>> & {
  readonly busy?: true;
  readonly reason?: 'OWNER_STOP' | 'EXECUTOR_BUSY';
  readonly passed?: false;
  readonly error?: string;
};

export function createTELKGraphRunner(services: RunnerServices) {
  const { root, graph, authority, executor, effectHost, log = logFailure } = services;
  const functions = [
    graph?.submit,
    graph?.claim,
    graph?.complete,
    authority?.requireGrant,
    authority?.verifySigned,
    executor?.executeApproved,
    services.resolvePrincipal,
    services.appendReceipt,
    services.loadOrganization,
    ...(effectHost ? [effectHost.execute] : []),
  ];
  if (!root || !areFunctions(...functions)) {
    throw new Error('TELK graph runner needs existing verified Wovent execution dependencies');
  }

  const note = oncePerCause(log);

  function fail(claim: StepClaim | null, cause: unknown): DispatchOutcome {
    const error = failureText(cause, 200);
    // The graph keeps only a code, so this line is all that anybody ever sees of the reason.
    if (claim) {
      const step = `step ${claim.taskId} of mission ${claim.missionId}`;
      log(`TELK continuity: ${step} failed: ${error.replace(/\s+/g, ' ')}`);
    } else {
      note('TELK continuity: the graph failed:', cause);
    }
    try {
      const isUnbegun = isRefusal(cause) && cause.code === NOT_BEGUN;
      const errorCode = isUnbegun ? NOT_BEGUN : 'SIGNED_WORK_DISPATCH_FAILED';
      if (claim) graph.failTask({ ...claim, errorCode });
    } catch {
      // Its lease has run out, or will: the next recovery marks the step as interrupted.
    }
    return { processed: claim !== null, passed: false, error };
  }

  /** The step at work, and the way to stop it. */
  let current: { readonly claim: StepClaim; readonly stop: AbortController } | null = null;

  const runDue: () => Promise<DispatchOutcome> = oneRunAtATime<DispatchOutcome>(async () => {
    if (await hasStopMarker(root)) return { processed: false, reason: 'OWNER_STOP' };
    let claim: StepClaim | null = null;
    try {
      graph.recover();
      // Behind somebody's live question a claimed step would only wait, and a kill would end it.
      if (executor.status().busy) return EXECUTOR_BUSY;
      claim = graph.claim();
      if (!claim) return { processed: false };
      current = { claim, stop: new AbortController() };
      return await runLeasedStep(services, claim, current.stop.signal);
    } catch (error) {
      return fail(claim, error);
    } finally {
      current = null;
    }
  });

  /** Ends at once what monitoring has ordered, so that nobody's own order waits behind it. */
  function endMonitored(asker: Asker): void {
    graph.endMonitored(asker);
    const { claim, stop } = current ?? {};
    if (claim?.organizationId === asker.organizationId && claim.order?.isMonitored) {
      stop?.abort(runnerRefusal(409, 'VESK monitoring was switched off'));
    }
  }

  /** Opens one of the graph's reading functions to owners and admins. */
  const reader =
    <Order extends Asker, Answer>(read: (order: Order) => Answer) =>
    async (order: Order): Promise<Answer> => {
      requireAsker(order);
      return read(order);
    };

  return {
    submit: (order: MissionOrder) => admitMission(services, order),
    list: reader((asker: Asker) => ({
      schema: TELK_GRAPH_SCHEMA,
      missions: graph.list(asker),
      manager: 'VESK',
      externalEffectGrantsCreated: false,
    })),
    summarize: reader((asker: Asker) => graph.summarize(asker)),
    begunAssignments: reader((asker: Asker) => graph.begunAssignments(asker)),
    findMission: reader((order: Asker & { readonly assignmentIds: readonly string[] }) =>
      graph.findMission(order),
    ),
    endMonitored: reader(endMonitored),
    runDue,
  };
}

export type GraphRunner = ReturnType<typeof createTELKGraphRunner>;
