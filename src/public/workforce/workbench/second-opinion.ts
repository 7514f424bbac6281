// Two people may review the same record at the same time. Whoever decides second reads what the first has
// decided, or nobody would notice that a rejected lesson is in force again.

import type { MaterializedRecord } from '../../log/core.js';
import { isInForce, type Records, withId } from './roster.js';

type Decision = 'approved' | 'rejected';

const decisionOn = (record: MaterializedRecord | undefined): Decision | undefined => {
  if (record && isInForce(record)) return 'approved';
  return record?.values.reviewState === 'rejected' ? 'rejected' : undefined;
};

/**
 * Whether to go on with a decision. Asks when it would overrule one that was made in the meantime.
 *
 * @param opened the record as it was when its review was opened
 * @param present the records as they are now
 */
export function wantsToDecide(
  opened: MaterializedRecord,
  present: Records,
  decision: Decision,
): boolean {
  const earlier = decisionOn(withId(present, opened.id));
  if (!earlier || earlier === decision || earlier === decisionOn(opened)) return true;
  const wish = decision === 'approved' ? 'approve' : 'reject';
  return confirm(
    `Somebody else has ${earlier} this in the meantime. Do you want to ${wish} it all the same?`,
  );
}
