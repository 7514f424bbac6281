// The node runs this module too.

// What the node tells a page about its workers and their jobs.

import { type Infer, is } from '../common/shapes.js';

/** How the worker's command is called from the folder of an installation. */
export const WORKER_COMMAND = 'node dist/node-runtime/mesh/mesh-worker.js';

const isNodeView = is.object({
  id: is.text(),
  organizationId: is.text(),
  employeeId: is.text(),
  label: is.text(),
  capabilities: is.list(is.text()),
  status: is.oneOf('pending', 'active', 'revoked'),
  fingerprint: is.text(),
  createdAt: is.text(),
  activatedAt: is.nullable(is.text()),
  lastSeenAt: is.nullable(is.text()),
  expiresAt: is.number(),
  hardwareAttested: is.boolean,
  softwareKey: is.boolean,
  trainingState: is.text(),
});

const isJobView = is.object({
  id: is.text(),
  organizationId: is.text(),
  employeeId: is.text(),
  assignmentId: is.text(),
  nodeId: is.text(),
  status: is.oneOf('queued', 'leased', 'review-required', 'interrupted'),
  createdAt: is.text(),
  dueAt: is.text(),
  completedAt: is.nullable(is.text()),
  receiptId: is.nullable(is.text()),
  sourceSnapshotSha256: is.text(),
  error: is.nullable(is.text()),
});

export const isListing = is.object({ nodes: is.list(isNodeView), jobs: is.list(isJobView) });
export const isEnrolment = is.object({
  node: isNodeView,
  challenge: is.text(),
  gateway: is.nullable(is.text()),
});

export type NodeView = Infer<typeof isNodeView>;
export type JobView = Infer<typeof isJobView>;
export type Listing = Infer<typeof isListing>;
export type Enrolment = Infer<typeof isEnrolment>;
