// The one place where an AI employee's answer is produced and signed, for the owner's live panel and
// for every queue and mission alike. It admits one task at a time for the whole node.

import { setTimeout as sleep } from 'node:timers/promises';
import { isUuidInAnyCase } from '../../public/common/identifiers.js';
import { is } from '../../public/common/shapes.js';
import type { CallerRequest, ManagerPrincipal } from '../accounts/auth-service/principals.js';
import type { AuthService } from '../accounts/auth-service.js';
import { isOwnOrigin } from '../common/http.js';
import { refusal } from '../common/refusal.js';
import type { LoadOrganization } from '../workspace/organization-loader.js';
import { requireAdministrator } from './administrator.js';
import { type Collaborators, type ExecutorResult, runTask } from './agent-executor/run-task.js';
import { readTaskInput, resolveTask, type TaskContext } from './agent-executor/task.js';
import { runPinnedVESK } from './local-model.js';
import { createNodeAuthority } from './node-authority.js';

export type { ExecutorResult };

/**
 * For how long unattended work leaves the place to somebody who was turned away. Their page asks again
 * every two seconds, and would hardly ever meet the moment between two steps of a mission.
 */
const GIVE_WAY_MS = 3000;
const GIVE_WAY_LOOK_MS = 50;

export interface ExecutorOptions
  extends Omit<Collaborators, 'model' | 'nodeAuthority'>,
    Partial<Pick<Collaborators, 'model' | 'nodeAuthority'>> {
  readonly root: string;
  readonly loadOrganization: LoadOrganization;
  readonly authorize: AuthService['authorizeAIManager'];
}

/** Assigned work, as the node's own services hand it in. No route accepts a requester. */
export interface ApprovedTask extends TaskContext {
  readonly orgId: string;
  readonly employeeId: string;
  readonly assignmentId: string;
  readonly runTests?: boolean;
  /** As the caller has just found them in the accounts. */
  readonly requester: ManagerPrincipal;
  /** Fires when nobody wants the answer any more, which ends the task. */
  readonly gone?: AbortSignal;
}

function requireRequester(requester: ManagerPrincipal | undefined, organizationId: string): void {
  if (!isUuidInAnyCase(organizationId)) throw refusal(400, 'Invalid Wovent organization');
  if (
    requester?.organizationId !== organizationId ||
    !(requester.userId && requester.displayName && requester.preferredName)
  ) {
    throw refusal(403, 'Authenticated organization identity required');
  }
  requireAdministrator(requester, organizationId, 'Organization AI execution access denied');
}

export function createAgentExecutor(options: ExecutorOptions) {
  const { root, loadOrganization, authorize, workforceProvider } = options;
  if (workforceProvider !== undefined && typeof workforceProvider !== 'function') {
    throw new Error('VESK workforce provider must be a trusted server-internal function');
  }
  const { model = runPinnedVESK, nodeAuthority = createNodeAuthority(root) } = options;
  const collaborators = { ...options, model, nodeAuthority };
  const closing = new AbortController();
  let active: Promise<ExecutorResult> | null = null;
  let turnedAwayAt = Number.NEGATIVE_INFINITY;
  const isSomebodyWaiting = (): boolean =>
    performance.now() - turnedAwayAt < GIVE_WAY_MS && !closing.signal.aborted;

  async function admit(
    organizationId: string,
    requester: ManagerPrincipal,
    body: unknown,
    context: TaskContext & { readonly request?: CallerRequest; readonly gone?: AbortSignal },
  ): Promise<ExecutorResult> {
    // Nothing is awaited from the look at `active` until it is set, or two tasks could both pass.
    requireRequester(requester, organizationId);
    const { request, gone, verifiedToolOnly = false } = context;
    if (active) {
      if (request) turnedAwayAt = performance.now();
      throw refusal(429, 'VESK execution node is processing another task');
    }
    if (closing.signal.aborted) throw refusal(503, 'VESK execution node is temporarily stopped');
    if (request && !isOwnOrigin(request)) throw refusal(403, 'Cross-origin agent execution denied');
    const input = readTaskInput(body);
    const signal = gone ? AbortSignal.any([closing.signal, gone]) : closing.signal;
    if (request) turnedAwayAt = Number.NEGATIVE_INFINITY;
    active = loadOrganization(organizationId).then((organization) => {
      const task = resolveTask(organization, requester, input, context);
      return runTask(task, verifiedToolOnly, collaborators, signal);
    });
    try {
      return await active;
    } finally {
      active = null;
    }
  }

  return {
    status: () => ({
      busy: active !== null,
      kind: 'wovent-vesk-local-software-node',
      remoteAgentEnrollment: false,
      softwareSignedReceipts: true,
      requiresExplicitEnrollment: true,
      externalProvidersAuthorized: false,
    }),

    /** @param gone fires when nobody waits for the answer any more, which ends the task. */
    async execute(
      request: CallerRequest,
      organizationId: string,
      body: unknown,
      gone?: AbortSignal,
    ): Promise<ExecutorResult> {
      if (!request?.headers) throw refusal(401, 'Authenticated local Node request required');
      const requester = await authorize(request, organizationId);
      return admit(organizationId, requester, body, { request, ...(gone && { gone }) });
    },

    /**
     * Waits until a live question has been answered. Refusing instead would fail unattended work
     * for good.
     */
    async executeApproved(task: ApprovedTask): Promise<ExecutorResult> {
      const { orgId, employeeId, assignmentId, runTests = false, requester } = task;
      if (!isUuidInAnyCase(assignmentId)) {
        throw refusal(400, 'A specific approved assignment is required');
      }
      if (!is.boolean(runTests)) throw refusal(400, 'Invalid supervised test instruction');
      const askedAt = Date.now();
      for (let other = active; other || isSomebodyWaiting(); other = active) {
        await (other ? other.catch(() => undefined) : sleep(GIVE_WAY_LOOK_MS));
      }
      return admit(orgId, requester, { employeeId, assignmentId, runTests }, { ...task, askedAt });
    },

    nodeAuthority,

    /** Ends a running model call, waits until its job is closed as failed, and admits no more. */
    async close(): Promise<void> {
      closing.abort();
      await active?.catch(() => undefined);
    },
  };
}

export type AgentExecutor = ReturnType<typeof createAgentExecutor>;
