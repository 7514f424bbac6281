// Whether a record's status says that nobody waits for it any more.

import { textOf } from './text.js';

/**
 * The pages write only "done". Other programs and imported lists have words of their own, and a
 * misplaced capital.
 */
const FINISHED: ReadonlySet<string> = new Set([
  'done',
  'complete',
  'completed',
  'closed',
  'cancelled',
  'canceled',
  'rejected',
  'archived',
]);

export const isFinished = (status: unknown): boolean =>
  FINISHED.has(textOf(status).trim().toLowerCase());
