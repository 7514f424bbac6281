// Corra's review task for a template or a legal source.

import { isFeatureOrganization, MAKER_ORGANIZATION } from '../../common/feature-organizations.js';
import { isOwnerOrAdmin } from '../../common/roles.js';
import { cutText } from '../../common/text.js';
import { roleIn } from '../../ui/roles.js';
import { findCorra, hasReview, PEOPLE_REVIEW, WITHOUT_CORRA } from '../corra-review.js';
import type { TemplateLibraryOptions } from './options.js';

const CREATED = `Corra review task created in this organization; source release needs human approval. ${PEOPLE_REVIEW}`;

interface ReviewSource {
  readonly title: string;
  readonly sourceKind: string;
  readonly sourceId?: string;
  readonly sha256?: string;
  readonly category?: string;
  readonly description?: string;
}

/** Returns whether a task was written. */
export type CorraAssignment = (source: ReviewSource) => boolean;

export function createCorraAssignment(options: TemplateLibraryOptions): CorraAssignment {
  const { account, notify, setPage, commit } = options;

  return ({ title, sourceKind, sourceId = '', sha256 = '', category = '', description = '' }) => {
    const workspace = options.workspace();
    const corra = findCorra(workspace);
    if (!corra) {
      notify(
        `Corra is not enrolled in this organization. Add Document Control AI through AI Workforce. ${WITHOUT_CORRA}`,
        'failure',
      );
      setPage('workforce');
      return false;
    }
    if (!isOwnerOrAdmin(roleIn(account(), workspace))) {
      notify('Owner or administrator authorization required', 'failure');
      return false;
    }
    const templateReviewKey = `${sourceKind}:${sourceId}:${sha256}`;
    if (hasReview(workspace, templateReviewKey)) {
      notify(
        `Corra already has an assignment for this source revision. ${PEOPLE_REVIEW}`,
        'failure',
      );
      return false;
    }
    void commit('ai-assignment', crypto.randomUUID(), {
      employeeId: corra.id,
      employeeName: 'Corra',
      title: `Controlled template review: ${cutText(title, 100)}`,
      description: `Review version/classification/provenance and document-control release of ${title}. Source category: ${category}. ${description}. The actual source text is NOT provided to this AI. Human owner must review and explicitly approve the protected document before AI text analysis.`,
      templateReviewKey,
      sourceTemplateType: sourceKind,
      sourceTemplateId: sourceId,
      sourceSha256: sha256,
      portfolioKey: isFeatureOrganization(MAKER_ORGANIZATION, workspace)
        ? 'wovent'
        : 'document-control',
      state: 'awaiting-human-source-review',
      reviewState: 'pending',
      externalActionsAuthorized: false,
      createdAt: new Date().toISOString(),
    }).then((saved) => saved && notify(CREATED));
    return true;
  };
}
