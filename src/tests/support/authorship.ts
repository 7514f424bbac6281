import { NODE, type StandingOf, standingIn } from '../../public/log/authorship.js';
import type { OperationLog } from '../../public/log/core.js';

/** A log all of which the node wrote, with the answer to who stands behind its records. */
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
