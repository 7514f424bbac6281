// Lets people assess the AI employees who control documents. What they assess is a source-bound
// draft with its evidence packet, for as long as the stored document still is that draft.

import { readFile } from 'node:fs/promises';
import { fieldsOf } from '../../../public/common/fields.js';
import { isUuidInAnyCase } from '../../../public/common/identifiers.js';
import { sha256Hex } from '../../common/digests.js';
import { refusalsOf } from '../../common/refusal.js';
import { openDocumentFiles } from '../../documents/document-store/files.js';
import { isDraftOf } from '../../telk-specialist-tools/corra-document-action/stored-draft.js';
import { resultDigest } from '../../workforce/node-authority.js';
import { approvedDraftSource } from '../work-basis/document-effect-selector.js';
import { type EvidencePacket, isDraftOfPacket, readPacket } from './shared/evidence-packet.js';
import {
  type Artifact,
  createQualification,
  type QualificationServices,
  type ReviewerQuery,
  SCENARIO_COUNT,
} from './shared/qualification.js';
import { SEALED_STORES } from './shared/sealed-stores.js';
import { claimedReceipt, proveWorklog, sole, worklogsOfStep } from './shared/signed-work.js';

const store = SEALED_STORES.documentReviews;
const { schema } = store;
export const CORRA_INDEPENDENT_REVIEW_SCHEMA = schema;

const refuse = refusalsOf('CORRA_INDEPENDENT_REVIEW');

const TEXTS = {
  badReviewer: 'valid authenticated reviewer required',
  notAdministrator: 'current organization owner/admin reviewer required',
  badInspection: 'valid real work and employee ID required',
  inactiveAtInspection: 'current Corra specialist required',
  badReview: 'complete independent human review and exact artifact digest required',
  unknownScenario: 'known role-specific assessment scenario required',
  criteriaUnassessed: 'independent human assessment of every role criterion is required',
  criteriaUnpassed: 'cannot accept an artifact with unpassed role criteria',
  inactiveAtReview: 'Corra role is not currently enrolled in this organization',
  reviewedTwice: 'one real artifact cannot be reviewed twice for qualification',
  scenarioAccepted: 'the assessment scenario has already been accepted',
  ledgerFull: 'qualification ledger full',
  badEmployee: 'employee ID required',
  noSuchEmployee: 'document specialist absent',
};

/** The receipt of the step's reasoning, which the packet names by its digest. */
async function proveReasoning(artifact: Artifact, packet: EvidencePacket) {
  const { organization, organizationId, employeeId, graphTaskId } = artifact;
  const [reasoning] = packet.nodeSignedEvidence;
  const worklog = worklogsOfStep(organization, graphTaskId).find(
    (each) => each.employeeId === employeeId && each.executionNodeSigned === true,
  );
  const claimed = claimedReceipt(worklog);
  if (
    !worklog ||
    !reasoning ||
    worklog.nodeTaskId !== reasoning.signedTaskId ||
    !isUuidInAnyCase(fieldsOf(worklog.requestedBy).userId ?? claimed.requestedBy) ||
    claimed.organizationId !== organizationId ||
    claimed.employeeId !== employeeId ||
    claimed.mode !== 'reason' ||
    claimed.outcome !== 'review-required' ||
    resultDigest(claimed) !== reasoning.receiptSha256
  ) {
    throw refuse(422, 'no actual independently signed VESK worklog exists');
  }
  const otherJob = () => refuse(422, 'signed employee worklog authenticity failed');
  return proveWorklog(artifact, worklog, { otherJob });
}

const record = (packet: EvidencePacket) => ({
  evidenceSha256: packet.evidenceSha256,
  documentId: packet.documentId,
  technicalCapabilityEvidenceVerified: true,
  independentlyDomainReviewedByHuman: true,
  externalProfessionalCredentialIndependentlyVerified: false,
});

export function createCorraIndependentQualification(services: QualificationServices) {
  const documents = openDocumentFiles(services.root);

  async function evidence(artifact: Artifact): Promise<EvidencePacket> {
    const { organization, organizationId, employeeId, graphTaskId, expected } = artifact;
    const packet = await readPacket(services.root, organizationId, graphTaskId);
    if (
      packet?.employeeId !== employeeId ||
      (expected && expected.evidenceSha256 !== packet.evidenceSha256)
    ) {
      throw refuse(422, 'actual specialist technical evidence is absent or inconsistent');
    }
    if (!approvedDraftSource(organization, packet)) {
      throw refuse(409, 'approved original source was revoked or modified');
    }
    const { requestedBy } = await proveReasoning(artifact, packet);
    if (requestedBy === artifact.requester.userId) {
      throw refuse(403, 'reviewer must be independent from the requesting operator');
    }
    const register = await documents.readIndex(organizationId);
    const entry = sole(register.filter(({ id }) => id === packet.documentId));
    if (!entry || !isDraftOf(entry, packet.sourceId) || !isDraftOfPacket(entry, packet)) {
      throw refuse(409, 'controlled document metadata changed or disappeared');
    }
    const bytes = await readFile(documents.ciphertextPath(organizationId, entry.id));
    if (sha256Hex(bytes) !== entry.sha256 || bytes.length !== entry.size) {
      throw refuse(409, 'artifact ciphertext was altered');
    }
    return packet;
  }

  const qualification = createQualification(services, {
    roles: ['document-controller'],
    refuse,
    texts: TEXTS,
    store,
    wording: {
      refuse: (text) => refuse(503, text),
      identity: 'qualification ledger identity invalid',
      authentication: 'qualification ledger cryptographic authentication failed',
      content: 'qualification history malformed',
    },
    closesAcceptedScenario: true,
    evidence,
    record,
  });

  return {
    async inspect(query: ReviewerQuery) {
      const { about, artifact, evidence: packet, scenarios } = await qualification.inspect(query);
      return {
        ...about,
        evidenceSha256: packet.evidenceSha256,
        documentId: packet.documentId,
        sourceSha256: packet.sourceSha256,
        technicalCapabilityPassed: true,
        scenarios,
        reviewerUserId: artifact.requester.userId,
        professionalCompetenceCertified: false,
        humanReviewStillRequired: true,
      } as const;
    },

    async evaluate(order: ReviewerQuery) {
      const review = await qualification.evaluate(order);
      return {
        schema,
        organizationId: review.organizationId,
        employeeId: review.employeeId,
        reviewId: review.id,
        scenarioId: review.scenarioId,
        decision: review.decision,
        realArtifactVerified: true,
        humanReviewerIndependentFromRequester: true,
        qualificationState: 'professional-qualification-not-certified',
        professionalCompetenceCertified: false,
      } as const;
    },

    async status(query: ReviewerQuery) {
      const tally = await qualification.status(query);
      return {
        ...tally.about,
        minimumScenarioCount: SCENARIO_COUNT,
        acceptedHumanReviewedScenarios: tally.acceptedScenarios,
        allScenarioEvidenceAccepted: tally.missingScenarioIds.length === 0,
        missingScenarioIds: tally.missingScenarioIds,
        assessedRealArtifacts: tally.valid,
        invalidatedOrUnverifiableReviews: tally.invalidated,
        technicalCapabilityEvidenceReviewed: tally.valid > 0,
        professionalCompetenceCertified: false,
        independentProfessionalCredentialVerified: false,
        professionalReleaseEligible: false,
      } as const;
    },
  };
}
