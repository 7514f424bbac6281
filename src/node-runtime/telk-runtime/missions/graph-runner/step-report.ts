// What a finished step tells about itself, beyond its ids.

type PeerReviewState =
  | 'not-applicable'
  | 'awaiting-authorized-second-specialist'
  | 'owner-monitoring-disabled'
  | 'independent-peer-review-requires-attention'
  | 'signed-peer-verification-complete';

type Id = string | null;

/** The report of a step that left nothing but its worklog. */
export const PLAIN_REPORT = {
  controlledDocumentId: null as Id,
  controlledDocumentDraftWritten: false,
  controlledDocumentIntegrityVerified: false,
  verifiedVersionCount: 0,
  technicalCapabilityPassed: false,
  technicalCapabilityEvidenceSha256: null as Id,
  independentProfessionalQualification: false as const,
  observedWorkCoached: false,
  observedWorkMissingCount: 0,
  verifiedCalendarDraftWritten: false,
  verifiedCalendarDraftId: null as Id,
  verifiedCalendarSourceSha256: null as Id,
  verifiedSheetAuditWritten: false,
  verifiedSheetAuditSha256: null as Id,
  auditedSheetFormulaCount: 0,
  autonomouslyPeerVerifiedSheet: false,
  autonomousPeerReviewerId: null as Id,
  autonomousPeerSignedTaskId: null as Id,
  autonomousPeerIndependentMathProofSha256: null as Id,
  autonomousPeerReviewState: 'not-applicable' as PeerReviewState,
  autonomousPeerReviewError: null as string | null,
  usedReasoningModel: false,
  ownerApprovalRequired: false,
};

/** What follow-up work adds to a step's outcome. */
export interface FollowUp {
  /** What the evidence digest covers, when that is not the signed receipt alone. */
  readonly evidence?: object;
  /** What the step refers to as its output, when that is not the worklog's id. */
  readonly outputRef?: string;
  readonly report: Partial<typeof PLAIN_REPORT>;
}
