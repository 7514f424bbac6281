// Review tasks for Corra, the document-control AI employee. A task is a record for people: it names
// its source and never carries the source's content.

import { itemsByType, type MaterializedRecord } from '../log/core.js';
import type { LocalWorkspace } from '../ui/page.js';

export const findCorra = (workspace: LocalWorkspace | null): MaterializedRecord | undefined =>
  itemsByType(workspace?.ops, 'ai-employee').find(
    ({ values }) => values.name === 'Corra' && values.templateId === 'document-controller',
  );

export const hasReview = (workspace: LocalWorkspace | null, key: string): boolean =>
  itemsByType(workspace?.ops, 'ai-assignment').some(
    ({ values }) => values.templateReviewKey === key,
  );
