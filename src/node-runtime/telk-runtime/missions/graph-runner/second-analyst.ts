// After an audit, the first other analyst with grants of their own calculates the sheet again. Whatever
// goes wrong here, the audit stands and its step completes.

import { compareTexts } from '../../../../public/common/text.js';
import { itemsByType } from '../../../../public/log/core.js';
import { isAnalyst } from '../../../../public/workforce/named-employees.js';
import { logFailure } from '../../../common/log.js';
import { hasStopMarker } from '../../../common/stop-marker.js';
import { isRevoked } from '../../../workforce/employees.js';
import { failureText } from '../../../workforce/unattended-work.js';
import { requireGrants } from '../../effects/shared/skill.js';
import { executeVerifiedSheetPeerReview } from '../../effects/sheet-peer-verification.js';
import { standingApproval } from '../../work-basis/standing-approval.js';
import { type Dispatch, skillOrder } from './dispatch.js';
import { runnerRefusal } from './services.js';
import type { FollowUp } from './step-report.js';

async function reviewBy(dispatch: Dispatch, reviewerEmployeeId: string) {
  const order = skillOrder(dispatch);
  await requireGrants(order, reviewerEmployeeId, 'ai.reason', 'sheet.verify');
  if (await hasStopMarker(order.root)) {
    throw runnerRefusal(409, 'OWNER_STOP prevents VESK peer delegation');
  }
  const review = await executeVerifiedSheetPeerReview({ ...order, reviewerEmployeeId }).catch(
    (error: unknown) => {
      // The audit's page only says that nobody has checked it, and this may be a wrong result.
      const { services, claim } = dispatch;
      const subject = `the second analyst's check of step ${claim.taskId} failed`;
      (services.log ?? logFailure)(`TELK continuity: ${subject}: ${failureText(error, 200)}`);
      throw error;
    },
  );
  if (!review.mathematicallyCrossChecked || review.originalEmployeeId !== order.employeeId) {
    throw runnerRefusal(502, 'VESK second-specialist result failed source-bound validation');
  }
  return review;
}

/** There is evidence only when a review has passed. */
export async function askSecondAnalyst(dispatch: Dispatch): Promise<FollowUp> {
  const { services, claim, requester } = dispatch;
  const organization = await services.loadOrganization(claim.organizationId);
  if (standingApproval(organization)?.ownerId !== requester.userId) {
    return { report: { autonomousPeerReviewState: 'owner-monitoring-disabled' } };
  }
  const candidateIds = itemsByType(organization.ops, 'ai-employee')
    .filter((each) => each.id !== claim.employeeId && !isRevoked(each) && isAnalyst(each))
    .map(({ id }) => id)
    .sort(compareTexts);

  let report: FollowUp['report'] = {
    autonomousPeerReviewState: 'awaiting-authorized-second-specialist',
  };
  for (const reviewerId of candidateIds) {
    try {
      const review = await reviewBy(dispatch, reviewerId);
      return {
        evidence: {
          peerSignedTaskId: review.signedTaskId,
          peerReportSha256: review.reportSha256,
          independentMathProofSha256: review.independentProofSha256,
        },
        report: {
          ...report,
          autonomouslyPeerVerifiedSheet: true,
          autonomousPeerReviewerId: reviewerId,
          autonomousPeerSignedTaskId: review.signedTaskId,
          autonomousPeerIndependentMathProofSha256: review.independentProofSha256,
          autonomousPeerReviewState: 'signed-peer-verification-complete',
        },
      };
    } catch (error) {
      report = {
        autonomousPeerReviewState: 'independent-peer-review-requires-attention',
        autonomousPeerReviewError: failureText(error, 160),
      };
    }
  }
  return { report };
}
