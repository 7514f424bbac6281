// Lets an organization run assignments on worker machines of its own. A worker gets one sealed request
// at a time and never a key of the organization; what it returns waits for a person's review.

import { isoTime } from '../common/time.js';
import type { MeshOptions } from './mesh-coordinator/collaborators.js';
import { createOwnerOperations } from './mesh-coordinator/owner-operations.js';
import { interrupt, openRegistry } from './mesh-coordinator/registry.js';
import { createWorkerOperations } from './mesh-coordinator/worker-operations.js';

export function createWoventMesh({ root, clock = Date.now, ...collaborators }: MeshOptions) {
  const registry = openRegistry(root);
  const mesh = { ...collaborators, registry, clock };

  /**
   * Interrupts the jobs that workers had leased when the node stopped. Nobody knows how far they
   * had come, so they need a new approval.
   */
  const recover = (): Promise<{ interrupted: number }> =>
    registry.change(({ jobs }) => {
      const leased = jobs.filter(({ status }) => status === 'leased');
      for (const job of leased) {
        interrupt(jobs, job, 'Coordinator restarted; human reapproval required', isoTime(clock()));
      }
      return { interrupted: leased.length };
    });

  return { ...createOwnerOperations(mesh), ...createWorkerOperations(mesh), recover };
}

export type WoventMesh = ReturnType<typeof createWoventMesh>;
