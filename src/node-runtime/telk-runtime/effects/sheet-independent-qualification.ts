// Lets people assess the AI analysts. What they assess is a signed audit that a second analyst has
// verified with the independent engine, for as long as its sheet stays the same.

import { ANALYST_ROLES } from '../../../public/workforce/named-employees.js';
import { refusalsOf } from '../../common/refusal.js';
import { isRevoked } from '../../workforce/employees.js';
import { resultDigest } from '../../workforce/node-authority.js';
import {
  type Artifact,
  createQualification,
  type QualificationServices,
  type ReviewerQuery,
  SCENARIO_COUNT,
} from './shared/qualification.js';
import { SEALED_STORES } from './shared/sealed-stores.js';
import { proveSheetAudit } from './sheet-audit-effect.js';
import { proveSheetPeerReview } from './sheet-peer-verification.js';

const store = SEALED_STORES.analystReviews;
const { schema } = store;
export const SHEET_HUMAN_QUALIFICATION_SCHEMA = schema;

const refuse = refusalsOf('TELK_SHEET_QUALIFICATION');

const INACTIVE = 'active Data/Financial Analyst employee required';
const TEXTS = {
  badReviewer: 'current authenticated reviewer required',
  notAdministrator: 'current organization owner or administrator required',
  badInspection: 'real employee and task IDs required',
  inactiveAtInspection: INACTIVE,
  badReview: 'complete independent review, exact digest and substantive findings required',
  otherRole: 'valid analytical role required',
  unknownScenario: 'known role-specific analyst scenario required',
  criteriaUnassessed: 'every role-specific human criterion must be assessed',
  criteriaUnpassed: 'cannot accept incomplete professional criteria',
  inactiveAtReview: INACTIVE,
  reviewedTwice: 'a real specialist work product cannot be reviewed twice',
  scenarioAccepted: 'scenario already has an accepted independent human assessment',
  sameSource: 'different scenarios require distinct real source sheets',
  ledgerFull: 'human assessment ledger full',
  badEmployee: 'analyst employee ID required',
  noSuchEmployee: 'active analyst profile required',
};

async function realEvidence(root: string, artifact: Artifact) {
  const { organization, organizationId, employeeId, graphTaskId, expected } = artifact;
  if (isRevoked(artifact.employee)) throw refuse(403, INACTIVE);
  const request = { ...artifact, root };
  const proven = await proveSheetAudit(request, organization);
  const { sourceId, sourceSha256, auditSha256, ...audit } = proven.audit;
  if (audit.employeeId !== employeeId || !audit.sourceStillCurrent) {
    throw refuse(409, 'signed original analyst work is stale or invalid');
  }
  const peer = await proveSheetPeerReview(request, organization, proven);
  const { independentProofSha256, signedTaskId } = peer;
  if (!independentProofSha256) {
    throw refuse(422, 'separate mathematical peer verification is missing');
  }
  // From the receipt that signed this very audit: a worklog can name anybody.
  const { requestedBy } = proven.receipt;
  if (requestedBy === artifact.requester.userId) {
    throw refuse(403, 'human reviewer must be distinct from the original work requester');
  }
  const evidenceSha256 = resultDigest({
    schema,
    organizationId,
    employeeId,
    graphTaskId,
    sourceId,
    sourceSha256,
    auditSha256,
    peerSignedTaskId: signedTaskId,
    peerEmployeeId: peer.reviewerEmployeeId,
    independentProofSha256,
    peerReportSha256: peer.reportSha256,
  });
  if (
    expected &&
    (expected.evidenceSha256 !== evidenceSha256 || expected.roleId !== artifact.roleId)
  ) {
    throw refuse(409, 'signed mathematical source evidence changed');
  }
  return {
    source: { sourceId, sourceSha256 },
    proofs: {
      evidenceSha256,
      originalAuditSha256: auditSha256,
      independentMathProofSha256: independentProofSha256,
      signedPeerTaskId: signedTaskId,
    },
    requestedBy,
    openIssues: audit.unsupportedOrInvalid.length,
  };
}

type Evidence = Awaited<ReturnType<typeof realEvidence>>;

const record = (evidence: Evidence) => ({
  ...evidence.source,
  ...evidence.proofs,
  originalRequesterUserId: evidence.requestedBy,
  independentlyReviewedByHuman: true,
  externalProfessionalCredentialVerified: false,
});

export function createSheetIndependentQualification(services: QualificationServices) {
  const qualification = createQualification<Evidence>(services, {
    roles: ANALYST_ROLES,
    refuse,
    texts: TEXTS,
    store,
    wording: {
      refuse: (text) => refuse(422, text),
      identity: 'encrypted qualification ledger identity invalid',
      ciphertext: 'human assessment ledger ciphertext changed',
      authentication: 'human assessment ledger decryption failed',
      content: 'invalid human assessment ledger records',
    },
    closesAcceptedScenario: false,
    evidence: (artifact) => realEvidence(services.root, artifact),
    requireAcceptable({ openIssues }) {
      if (openIssues > 0) throw refuse(422, 'cannot accept unresolved sampled formula errors');
    },
    isReviewOf: (review, { source, proofs }) =>
      Object.entries({ ...source, ...proofs }).every(([name, value]) => review[name] === value),
    record,
  });

  return {
    async inspect(query: ReviewerQuery) {
      const { about, artifact, evidence, scenarios } = await qualification.inspect(query);
      return {
        ...about,
        roleId: artifact.roleId,
        ...evidence.source,
        ...evidence.proofs,
        openIssuesNeedingHumanReview: evidence.openIssues,
        scenarios,
        independentHumanReviewerId: artifact.requester.userId,
        technicallyCrossChecked: true,
        professionalCompetenceCertified: false,
      } as const;
    },

    async evaluate(order: ReviewerQuery) {
      const review = await qualification.evaluate(order);
      return {
        schema,
        organizationId: review.organizationId,
        employeeId: review.employeeId,
        graphTaskId: review.graphTaskId,
        roleId: review.roleId,
        reviewId: review.id,
        scenarioId: review.scenarioId,
        decision: review.decision,
        realArtifactVerified: true,
        secondSpecialistMathematicalProofVerified: true,
        independentHumanReviewerVerified: true,
        professionalCompetenceCertified: false,
        professionalReleaseEligible: false,
      } as const;
    },

    async status(query: ReviewerQuery) {
      const tally = await qualification.status(query);
      return {
        ...tally.about,
        minimumDistinctScenarioCount: SCENARIO_COUNT,
        authenticatedRealArtifactReviews: tally.valid,
        acceptedDistinctHumanReviewedScenarios: tally.acceptedScenarios,
        missingScenarioIds: tally.missingScenarioIds,
        technicallyReviewedAllScenarios: tally.missingScenarioIds.length === 0,
        invalidatedOrUnverifiableReviews: tally.invalidated,
        professionalCompetenceCertified: false,
        professionalReleaseEligible: false,
        professionalHumanCredentialIndependentlyVerified: false,
      } as const;
    },
  };
}
