// Every grant and every job of this node, for good: only their state fields ever change.

import { join } from 'node:path';
import { fieldsOf } from '../../../public/common/fields.js';
import { type Infer, is } from '../../../public/common/shapes.js';
import { OWNER_FOLDER } from '../../common/files.js';
import { type JournalFile, openJournalFile } from '../../common/journal-file.js';
import type { NodeIdentity } from './identity.js';
import { isJobMode } from './scopes.js';

const SCHEMA = 'wovent.node-authority.v1';

/** Its scopes are any texts, since another version of the node may know others. */
const isNodeGrant = is.object({
  id: is.text(),
  nodeId: is.text(),
  organizationId: is.text(),
  employeeId: is.text(),
  scopes: is.list(is.text()),
  approvedBy: is.text(),
  createdAt: is.text(),
  expiresAt: is.integer(),
  revokedAt: is.optional(is.nullable(is.text())),
});
export type NodeGrant = Infer<typeof isNodeGrant>;

/** An organization's grants, the oldest first, without damaged ones. */
export const grantsOf = (organizationId: string, listed: readonly unknown[]): NodeGrant[] =>
  listed.filter((grant) => fieldsOf(grant).organizationId === organizationId).filter(isNodeGrant);

export const isNodeJob = is.object({
  id: is.text(),
  organizationId: is.text(),
  employeeId: is.text(),
  grantId: is.text(),
  requestedBy: is.text(),
  mode: isJobMode,
  taskSha256: is.digest,
  status: is.oneOf('running', 'interrupted', 'review-required', 'completed-internal', 'failed'),
  signedReceiptSha256: is.optional(is.digest),
  // Not checked here. When a start can't tell from these fields that the job's worker is alive, it
  // marks the job as interrupted.
  createdAt: is.anything,
  workerPid: is.anything,
  // No code reads these fields. They are for people who read the file.
  finishedAt: is.anything,
  resultSha256: is.anything,
  workerStartedAt: is.anything,
  interruptedReason: is.anything,
});
export type NodeJob = Infer<typeof isNodeJob>;

/** What became of a job that was signed. */
export type JobOutcome = Exclude<NodeJob['status'], 'running' | 'interrupted'>;

/**
 * One damaged entry must not keep the node from starting, nor may it be lost. So the lists hold
 * whatever the file holds, and each reader takes from them only what `grantsOf` or `isNodeJob` admits.
 */
const isAuthorityJournal = is.object({
  schema: is.oneOf(SCHEMA),
  grants: is.list(is.anything),
  jobs: is.list(is.anything),
});
type AuthorityJournal = Infer<typeof isAuthorityJournal>;

/** What the two halves of the authority share. */
export interface AuthorityState {
  readonly journal: JournalFile<AuthorityJournal>;
  readonly identity: () => Promise<NodeIdentity>;
  readonly now: () => number;
}

export const openAuthorityJournal = (root: string): JournalFile<AuthorityJournal> =>
  openJournalFile({
    path: join(root, OWNER_FOLDER, 'node-enrollments-and-audit.json'),
    shape: isAuthorityJournal,
    empty: { schema: SCHEMA, grants: [], jobs: [] },
    damaged: () => new Error('Invalid node authority state'),
  });

export const isActiveGrant = (grant: Pick<NodeGrant, 'revokedAt' | 'expiresAt'>, now: number) =>
  !grant.revokedAt && grant.expiresAt > now;
