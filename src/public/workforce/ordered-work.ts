// The node runs this module too.

// Monitoring orders two reviews of every record and has them done by itself. After an afternoon these would
// hide the one letter that somebody has ordered, so whoever lists AI work tells the two kinds apart here.

import type { MaterializedRecord } from '../log/core.js';

type Records = readonly MaterializedRecord[];

/** The assignments that people have ordered, and the reviews from monitoring. */
export function byOrigin(assignments: Records) {
  const isReview = ({ values }: MaterializedRecord): boolean => Boolean(values.managerSourceId);
  return {
    ordered: assignments.filter((assignment) => !isReview(assignment)),
    reviews: assignments.filter(isReview),
  };
}

/** Results in their order, those of monitoring's reviews last. */
export function orderedFirst<Log extends MaterializedRecord>(
  logs: readonly Log[],
  assignments: Records,
): readonly Log[] {
  const reviews = new Set<unknown>(byOrigin(assignments).reviews.map(({ id }) => id));
  const isReview = ({ values }: Log): boolean => reviews.has(values.assignmentId);
  return [...logs.filter((log) => !isReview(log)), ...logs.filter(isReview)];
}
