// What the supervised queue and the missions share.

import { cutText, messageOf } from '../../public/common/text.js';
import type { ManagerPrincipal } from '../accounts/auth-service/principals.js';
import type { AuthService } from '../accounts/auth-service.js';
import type { LoadOrganization } from '../workspace/organization-loader.js';
import type { AgentExecutor } from './agent-executor.js';
import type { NodeAuthority } from './node-authority.js';

type Busy = Pick<ReturnType<AgentExecutor['status']>, 'busy'>;

export interface UnattendedServices {
  readonly root: string;
  readonly loadOrganization: LoadOrganization;
  readonly authority: Pick<NodeAuthority, 'requireGrant' | 'verifySigned'>;
  readonly executor: Pick<AgentExecutor, 'executeApproved'> & {
    status(): Busy | Promise<Busy>;
  };
  /** Work stores who ordered it and never a token, so that person is looked up anew for each run. */
  readonly resolvePrincipal: AuthService['currentAIPrincipal'];
  readonly now?: () => number;
}

export interface Asker {
  readonly organizationId: string;
  readonly requester: ManagerPrincipal;
}

export const WORK_STATUSES = [
  'queued',
  'running',
  'review-required',
  'failed',
  'cancelled',
  'interrupted',
] as const;

export const isActive = ({
  status,
}: {
  readonly status: (typeof WORK_STATUSES)[number];
}): boolean => status === 'queued' || status === 'running';

/** The text that failed work keeps. It is never empty, since work without an error has passed. */
export const failureText = (error: unknown, length: number): string =>
  cutText(messageOf(error), length) || 'Execution rejected';

/**
 * The result of due work while a live question is being answered. It isn't started, since it would
 * only wait.
 */
export const EXECUTOR_BUSY = { processed: false, reason: 'EXECUTOR_BUSY' } as const;

/**
 * The error of work whose end could not be written, such as on a full disk. Nobody could cancel it, nor
 * order the same again, so the next run puts an end to it.
 */
export const END_NOT_STORED =
  'How this ended could not be stored; look among the receipts before you order it again';

/** Answers `busy` in place of a second run while one is under way. */
export function oneRunAtATime<Outcome>(run: () => Promise<Outcome>) {
  let running = false;
  return async (): Promise<Outcome | { readonly busy: true }> => {
    if (running) return { busy: true };
    running = true;
    try {
      return await run();
    } finally {
      running = false;
    }
  };
}
