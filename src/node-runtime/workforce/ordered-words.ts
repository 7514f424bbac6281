// The words of an assignment as somebody ordered them. Work may wait for days, and meanwhile any editor
// can reword its record: what they wrote would run in the name of whoever ordered the work.

import { textOf } from '../../public/common/text.js';
import type { MaterializedRecord } from '../../public/log/core.js';
import { sha256Hex } from '../common/digests.js';
import { type Refusal, refusal } from '../common/refusal.js';
import type { LoadedOrganization } from '../workspace/organization-loader.js';

/** The digest that an order keeps of its assignment's words. */
export const wordsDigest = ({ values }: Pick<MaterializedRecord, 'values'>): string =>
  sha256Hex(textOf(values.description));

/**
 * Refuses an order whose giver has read other words than the assignment holds now. It may have been
 * reworded while they were choosing it.
 */
export function requireReadWords(
  present: string,
  /** The digest of what they have read. Pages from before it was sent leave it out. */
  read: unknown,
): void {
  if (read === undefined || read === null || read === present) return;
  throw refusal(
    409,
    'The words of this assignment have changed since you read them. Read them again before you order it',
  );
}

/** The code of the refusal of work whose assignment a member has reworded since it was ordered. */
export const REWORDED = 'ASSIGNMENT_REWORDED';

export const rewordedRefusal = (): Refusal =>
  refusal(
    409,
    'A member changed the words of this assignment after it was ordered. Review it and order it again',
    REWORDED,
  );

/**
 * Refuses work whose assignment was reworded after the order by somebody who may not order work.
 */
export function requireOrderedWords(
  { standing }: Pick<LoadedOrganization, 'standing'>,
  assignment: MaterializedRecord,
  /** Orders from before digests were kept have none. */
  ordered: string | null | undefined,
): void {
  if (!ordered || wordsDigest(assignment) === ordered) return;
  if (standing('ai-assignment', assignment.id).isWritten(['description'])) return;
  throw rewordedRefusal();
}
