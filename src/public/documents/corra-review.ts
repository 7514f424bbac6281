// Review tasks for Corra, the document-control AI employee. A task is a record for people: it names
// its source and never carries the source's content.

import { itemsByType, type MaterializedRecord } from '../log/core.js';
import type { LocalWorkspace } from '../ui/page.js';
import { rightfulOnes } from '../workforce/vouched.js';

/** Stands behind each confirmation of such a task. Whoever reads only that would wait for Corra. */
export const PEOPLE_REVIEW = 'Corra doesn’t do this herself: ask a member to review it.';
/** Stands behind the refusal while the organization has no Corra. */
export const WITHOUT_CORRA =
  'People do the review, so you can simply ask a member. To have it listed as Corra’s task, first hire her from the AI Employee Directory.';

const isCorra = ({ values }: MaterializedRecord): boolean =>
  values.name === 'Corra' && values.templateId === 'document-controller';

export const findCorra = (workspace: LocalWorkspace | null): MaterializedRecord | undefined =>
  workspace
    ? rightfulOnes(workspace.standing, itemsByType(workspace.ops, 'ai-employee'), isCorra)[0]
    : undefined;

/** Whether a source has its review task. One that an editor has made up doesn't prevent the real one. */
export const hasReview = (workspace: LocalWorkspace | null, key: string): boolean =>
  itemsByType(workspace?.ops, 'ai-assignment').some(
    ({ id, values }) =>
      values.templateReviewKey === key &&
      workspace?.standing('ai-assignment', id).isWritten(['templateReviewKey']) !== false,
  );
