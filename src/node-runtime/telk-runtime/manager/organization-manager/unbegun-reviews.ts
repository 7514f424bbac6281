// Records whose review never came about: somebody edited them before the work's turn came, or the node
// was killed before there was a mission or a result. They are taken up again, as they are now.

import { textOf } from '../../../../public/common/text.js';
import { historyOf, itemsByType } from '../../../../public/log/core.js';
import { isGenuineWork } from '../../../../public/workforce/vouched.js';
import type { LoadedOrganization } from '../../../workspace/organization-loader.js';
import { isManagersOwn } from '../../work-basis/organization-work-context.js';
import { recordKeyOf } from '../organization-work-observer.js';
import type { Barred } from './barred-employees.js';

/**
 * How often the review of one state of a record is taken up again. Somebody who writes on for an evening may
 * cross each of the tries, and their record is to be reviewed all the same.
 */
const MOST_REPEATS = 3;

/** An assignment is pinned when it is written, and anew each time that its record is taken up again. */
const PIN = 'veskPinnedWorkContextSha256';

/**
 * The keys of the records that may be taken up again.
 *
 * @param begun the assignments whose work has begun, or still may
 * @param writtenBefore whoever wrote an assignment since may be about to start its mission
 * @param barred their records wait until an owner gives them permission
 */
export function unbegunReviews(
  { ops, orgId, standing }: LoadedOrganization,
  begun: ReadonlySet<string>,
  writtenBefore: number,
  barred: Barred,
): ReadonlySet<string> {
  const history = historyOf(ops);
  const unbegun = new Set<string>();
  const others = new Set<string>();
  // The node can be killed between storing a result and noting that the step is done.
  const delivered = new Set(
    itemsByType(ops, 'ai-worklog')
      .filter((worklog) => isGenuineWork(standing, worklog))
      .map(({ values }) => values.assignmentId),
  );
  for (const assignment of itemsByType(ops, 'ai-assignment')) {
    const { id, values } = assignment;
    if (values.scopeOrganizationId !== orgId || !isManagersOwn(standing, assignment)) continue;
    const mayRepeat = (): boolean => {
      const pins = history('ai-assignment', id).flatMap(({ patch }) =>
        patch && Object.hasOwn(patch, PIN) ? [patch[PIN]] : [],
      );
      const earlierState = pins.findLastIndex((pin) => pin !== pins.at(-1));
      const tries = pins.length - 1 - earlierState;
      return tries > 0 && tries <= MOST_REPEATS;
    };
    const isSettled = Date.parse(textOf(values.createdAt)) < writtenBefore;
    const isBarred = barred.has(textOf(values.employeeId));
    const mayRestart = !begun.has(id) && !delivered.has(id) && !isBarred;
    const isUnbegun = mayRestart && isSettled && mayRepeat();
    (isUnbegun ? unbegun : others).add(
      recordKeyOf(values.managerSourceType, values.managerSourceId),
    );
  }
  return new Set([...unbegun].filter((key) => !others.has(key)));
}
