// The one file of all organizations' workers and jobs, and the only forms in which they leave the node.

import { join } from 'node:path';
import { type Infer, is } from '../../../public/common/shapes.js';
import type { JobView, NodeView } from '../../../public/mesh/mesh-listing.js';
import { MESH_FOLDER } from '../../common/files.js';
import {
  amend,
  type JournalDraft,
  type JournalFile,
  openJournalFile,
} from '../../common/journal-file.js';
import { isSealedJob } from '../mesh-crypto.js';

const SCHEMA = 'wovent.mesh.registry.v1';
export const CAPABILITY = 'ai.reason';

const isNode = is.object({
  id: is.id,
  organizationId: is.text(),
  employeeId: is.text(),
  label: is.text(),
  capabilities: is.list(is.text()),
  fingerprint: is.digest,
  signingPublicKey: is.text(),
  encryptionPublicKey: is.text(),
  invitedBy: is.text(),
  status: is.oneOf('pending', 'active', 'revoked'),
  challenge: is.nullable(is.text()),
  inviteExpiresAt: is.number(),
  expiresAt: is.number(),
  createdAt: is.text(),
  nonces: is.list(is.object({ nonce: is.text(), timestamp: is.number() })),
  activatedAt: is.optional(is.text()),
  lastSeenAt: is.optional(is.text()),
  telemetry: is.optional(
    is.object({
      availableRamMb: is.number(),
      modelReady: is.boolean,
      reportedByWorker: is.boolean,
      unverified: is.boolean,
    }),
  ),
  revokedAt: is.optional(is.text()),
});

const isJob = is.object({
  id: is.id,
  organizationId: is.text(),
  employeeId: is.text(),
  assignmentId: is.text(),
  nodeId: is.id,
  requestedBy: is.text(),
  createdAt: is.text(),
  dueAt: is.text(),
  expiresAt: is.number(),
  status: is.oneOf('queued', 'leased', 'review-required', 'interrupted'),
  sealed: is.nullable(isSealedJob),
  sourceSnapshotSha256: is.digest,
  receiptId: is.nullable(is.text()),
  completedAt: is.nullable(is.text()),
  leasedAt: is.optional(is.text()),
  leaseUntil: is.optional(is.number()),
  error: is.optional(is.text()),
});

const isRegistry = is.object({
  schema: is.oneOf(SCHEMA),
  nodes: is.list(isNode),
  jobs: is.list(isJob),
});

export type MeshNode = Infer<typeof isNode>;
export type MeshJob = Infer<typeof isJob>;
export type Registry = JournalFile<Infer<typeof isRegistry>>;
export type RegistryDraft = JournalDraft<Infer<typeof isRegistry>>;

export const registryPath = (root: string): string => join(root, MESH_FOLDER, 'mesh-state.json');

export const openRegistry = (root: string): Registry =>
  openJournalFile({
    path: registryPath(root),
    shape: isRegistry,
    empty: { schema: SCHEMA, nodes: [], jobs: [] },
    damaged: (cause) => new Error('Wovent mesh journal corrupted', { cause }),
  });

export const isOpen = ({ status }: MeshJob): boolean => status === 'queued' || status === 'leased';

/** Ends a job for good. Its envelope goes too, since nobody can be given it again. */
export function interrupt(
  jobs: MeshJob[],
  job: MeshJob,
  error: string,
  completedAt: string | null = null,
): void {
  amend(jobs, job, { status: 'interrupted', sealed: null, completedAt, error });
}

export const metadata = (node: MeshNode): NodeView => ({
  id: node.id,
  organizationId: node.organizationId,
  employeeId: node.employeeId,
  label: node.label,
  capabilities: node.capabilities,
  status: node.status,
  fingerprint: node.fingerprint,
  createdAt: node.createdAt,
  activatedAt: node.activatedAt ?? null,
  lastSeenAt: node.lastSeenAt ?? null,
  expiresAt: node.expiresAt,
  hardwareAttested: false,
  softwareKey: true,
  trainingState: 'independent-worker-validation-required',
});

export const jobMetadata = (job: MeshJob): JobView => ({
  id: job.id,
  organizationId: job.organizationId,
  employeeId: job.employeeId,
  assignmentId: job.assignmentId,
  nodeId: job.nodeId,
  status: job.status,
  createdAt: job.createdAt,
  dueAt: job.dueAt,
  completedAt: job.completedAt,
  receiptId: job.receiptId,
  sourceSnapshotSha256: job.sourceSnapshotSha256,
  error: job.error ?? null,
});
