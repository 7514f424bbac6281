// Which operations may enter an organization's log. The relay's gate asks this of every push, and a
// page asks the same of what reaches it from another device without passing the relay.

import { canBeWritten, hasOnlyFields } from '../common/fields.js';
import { validOperation, type WorkspaceOperation } from './core.js';

const OPERATION_FIELDS = ['opId', 'actor', 'clock', 'entityType', 'entityId', 'patch', 'deleted'];

/** How many changes an organization's log can hold. */
export const MOST_OPERATIONS = 30_000;

/**
 * The highest clock that is allowed for the operation at a place in the room. Places count from 1.
 *
 * Every new operation takes the highest clock so far plus one. After one at the largest safe
 * integer, all later edits would share that clock and lose to older ones at random. A fixed cap
 * would do the same at the cap; this one rises with every envelope, so there is always room above.
 */
const highestClockAt = (place: number): number => place * 2 ** 32;

/** Whether a value is an operation that may stand at this place in the room. */
export const isAdmissibleOperation = (value: unknown, place: number): value is WorkspaceOperation =>
  validOperation(value) &&
  value.clock <= highestClockAt(place) &&
  hasOnlyFields({ ...value }, OPERATION_FIELDS) &&
  canBeWritten(value);
