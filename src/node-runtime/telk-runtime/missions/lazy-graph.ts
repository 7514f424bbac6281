// The node's graph. A node that never had a mission has no database file and never loads SQLite.

import { statSync } from 'node:fs';
import { join } from 'node:path';
import { OWNER_FOLDER } from '../../common/files.js';
import { graphRefusal } from './durable-graph/submission.js';
import { createTELKDurableGraph, type DurableGraph } from './durable-graph.js';

export const graphPath = (root: string): string => join(root, OWNER_FOLDER, 'telk-graph.sqlite');

export function createLazyGraph(root: string, clock = Date.now): DurableGraph {
  const path = graphPath(root);
  let graph: DurableGraph | undefined;
  let isClosed = false;

  function open(): DurableGraph {
    if (isClosed) throw graphRefusal(503, 'graph closed');
    graph ??= createTELKDurableGraph({ path, clock });
    return graph;
  }

  const existing = (): DurableGraph | undefined =>
    graph || statSync(path, { throwIfNoEntry: false }) ? open() : undefined;

  return {
    submit: (order) => open().submit(order),
    renew: (lease) => open().renew(lease),
    complete: (order) => open().complete(order),
    failTask: (order) => open().failTask(order),
    claim: (order) => existing()?.claim(order) ?? null,
    recover: () => existing()?.recover() ?? { interrupted: 0, replayedExternalEffects: false },
    hasOpenSteps: () => existing()?.hasOpenSteps() ?? false,
    hasWaitingReviews: () => existing()?.hasWaitingReviews() ?? false,
    list: (asker) => existing()?.list(asker) ?? [],
    summarize: (asker) => existing()?.summarize(asker) ?? { counts: [], recent: [] },
    begunAssignments: (asker) => existing()?.begunAssignments(asker) ?? new Set(),
    findMission: (asker) => existing()?.findMission(asker) ?? null,
    endMonitored: (asker) => existing()?.endMonitored(asker),
    close() {
      isClosed = true;
      graph?.close();
    },
  };
}
