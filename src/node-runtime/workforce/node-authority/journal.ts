// Every grant and every job of this node, for good: only their state fields ever change.

import { join } from 'node:path';
import { is, type Shape } from '../../../public/common/shapes.js';
import { OWNER_FOLDER } from '../../common/files.js';
import { type JournalFile, openJournalFile } from '../../common/journal-file.js';
import type { NodeIdentity } from './identity.js';
import type { JobMode, Scope } from './scopes.js';

const SCHEMA = 'wovent.node-authority.v1';

export interface NodeGrant {
  readonly id: string;
  readonly nodeId: string;
  readonly organizationId: string;
  readonly employeeId: string;
  readonly scopes: readonly Scope[];
  readonly approvedBy: string;
  readonly createdAt: string;
  readonly expiresAt: number;
  readonly revokedAt: string | null;
}

export type JobOutcome = 'review-required' | 'completed-internal' | 'failed';

export interface NodeJob {
  readonly id: string;
  readonly organizationId: string;
  readonly employeeId: string;
  readonly grantId: string;
  readonly requestedBy: string;
  readonly createdAt: string;
  readonly mode: JobMode;
  readonly taskSha256: string;
  readonly status: 'running' | 'interrupted' | JobOutcome;
  readonly finishedAt: string | null;
  readonly resultSha256: string | null;
  readonly workerPid: number;
  readonly workerStartedAt: string;
  readonly signedReceiptSha256?: string;
  readonly interruptedReason?: string;
}

interface AuthorityJournal {
  readonly schema: typeof SCHEMA;
  readonly grants: readonly NodeGrant[];
  readonly jobs: readonly NodeJob[];
}

/** Any other field that is missing only makes its entry match nothing. */
const AuthorityJournal = is.object({
  schema: is.oneOf(SCHEMA),
  grants: is.list(is.object({ scopes: is.list(is.text()) })),
  jobs: is.list(is.fields),
}) as Shape<unknown> as Shape<AuthorityJournal>;

/** What the two halves of the authority share. */
export interface AuthorityState {
  readonly journal: JournalFile<AuthorityJournal>;
  readonly identity: () => Promise<NodeIdentity>;
  readonly now: () => number;
}

export const openAuthorityJournal = (root: string): JournalFile<AuthorityJournal> =>
  openJournalFile({
    path: join(root, OWNER_FOLDER, 'node-enrollments-and-audit.json'),
    shape: AuthorityJournal,
    empty: { schema: SCHEMA, grants: [], jobs: [] },
    damaged: () => new Error('Invalid node authority state'),
  });

export const isActiveGrant = (grant: Pick<NodeGrant, 'revokedAt' | 'expiresAt'>, now: number) =>
  !grant.revokedAt && grant.expiresAt > now;
