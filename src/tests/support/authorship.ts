import { NODE, type StandingOf, standingIn } from '../../public/log/authorship.js';
import type { OperationLog } from '../../public/log/core.js';

/** A log with its `standing`, as if the node had written every operation in it. */
export const nodesOwn = <Log extends OperationLog>(
  ops: Log,
): { ops: Log; standing: StandingOf } => ({
  ops,
  // Asked anew each time, since a test's log may have grown.
  standing: (type, id) =>
    standingIn(ops, (opId) => ({
      userId: NODE,
      isInCharge: true,
      place: ops.findIndex((operation) => operation.opId === opId),
    }))(type, id),
});
