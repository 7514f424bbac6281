// The services that keep AI work on record: signed jobs, the queue, missions and their graph. They are
// there from the start, since they must be recovered, and reach the engine only to run something.

import { createWorkClock } from '../node-runtime/common/awake-time.js';
import { createLazyGraph } from '../node-runtime/telk-runtime/missions/lazy-graph.js';
import { createAutonomousWorkforce } from '../node-runtime/workforce/autonomous-workforce.js';
import { createNodeAuthority } from '../node-runtime/workforce/node-authority.js';
import { createSupervisedQueue } from '../node-runtime/workforce/supervised-queue.js';
import type { UnattendedServices } from '../node-runtime/workforce/unattended-work.js';
import { createWorklogs } from '../node-runtime/workforce/worklogs.js';
import type { Core } from './core.js';

export function assembleJournals(core: Core, executor: UnattendedServices['executor']) {
  const { root, accounts, loadOrganization, writeToRoom } = core;
  const authority = createNodeAuthority(root);
  const worklogs = createWorklogs({ writeToRoom });
  const resolvePrincipal = accounts.currentAIPrincipal;
  const graphClock = createWorkClock();
  const unattended = { root, loadOrganization, authority, executor, resolvePrincipal };

  return {
    authority,
    worklogs,
    queue: createSupervisedQueue({ ...unattended, appendReceipt: worklogs.appendQueuedReceipt }),
    workforce: createAutonomousWorkforce({
      ...unattended,
      appendReceipt: worklogs.appendAutonomousReceipt,
    }),
    graph: createLazyGraph(root, graphClock.now),
    graphClock,
  };
}

export type Journals = ReturnType<typeof assembleJournals>;
