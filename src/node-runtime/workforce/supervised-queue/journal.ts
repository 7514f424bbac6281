import { join } from 'node:path';
import { type Infer, is } from '../../../public/common/shapes.js';
import { OWNER_FOLDER } from '../../common/files.js';
import { openJournalFile } from '../../common/journal-file.js';
import { WORK_STATUSES } from '../unattended-work.js';

const SCHEMA = 'wovent.supervised-queue.v1';

const text = is.text();

const SupervisedQueueItem = is.object({
  id: text,
  organizationId: text,
  employeeId: text,
  assignmentId: text,
  /** The user id of the owner or admin who queued it. */
  scheduledBy: text,
  createdAt: text,
  dueAt: text,
  runTests: is.boolean,
  status: is.oneOf(...WORK_STATUSES),
  attempts: is.integer({ min: 0 }),
  completedAt: is.nullable(text),
  /** The node job of its run. */
  taskId: is.nullable(text),
  error: is.nullable(text),
  /** What the refusal behind `error` is called. */
  errorCode: is.optional(text),
  startedAt: is.optional(text),
  /** What the assignment said when it was queued (`ordered-words`). */
  wordsSha256: is.optional(text),
});
export type SupervisedQueueItem = Infer<typeof SupervisedQueueItem>;

/** The items of all organizations, in the order in which they were queued. */
export const openQueueJournal = (root: string) =>
  openJournalFile({
    path: join(root, OWNER_FOLDER, 'supervised-queue.json'),
    shape: is.object({ schema: is.oneOf(SCHEMA), items: is.list(SupervisedQueueItem) }),
    empty: { schema: SCHEMA, items: [] },
    damaged: () => new Error('Supervised queue state invalid'),
  });
