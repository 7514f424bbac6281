// Turns a finished source-bound draft into lasting technical evidence. It takes no result on trust:
// it verifies the three receipts again and reads the document from the store's own files.

import { readFile } from 'node:fs/promises';
import { deepFreeze } from '../../../public/common/frozen.js';
import { isSha256Hex, isUuidInAnyCase } from '../../../public/common/identifiers.js';
import { is } from '../../../public/common/shapes.js';
import type { ControlledDocumentEntry } from '../../../public/documents/document-entry.js';
import { sha256Hex } from '../../common/digests.js';
import { namesIn } from '../../common/files.js';
import { refusal, refusalsOf } from '../../common/refusal.js';
import { openDocumentFiles } from '../../documents/document-store/files.js';
import {
  isDraftOf,
  isVersion,
  openStoredDraft,
} from '../../telk-specialist-tools/corra-document-action/stored-draft.js';
import { activeEmployee, assignmentOf } from '../../workforce/employees.js';
import {
  type JobMode,
  resultDigest,
  type SignedNodeReceipt,
} from '../../workforce/node-authority.js';
import type { LoadOrganization } from '../../workspace/organization-loader.js';
import { approvedDraftSource } from '../work-basis/document-effect-selector.js';
import { createOnce } from './shared/evidence-files.js';
import {
  CORRA_REAL_ARTIFACT_SCHEMA,
  isDraftOfPacket,
  PACKET_ENDING,
  packetFolder,
  packetPath,
  readPacket,
} from './shared/evidence-packet.js';
import { mayReview } from './shared/present-rights.js';
import { proveReceipt, sole } from './shared/signed-work.js';
import type { SkillOrder } from './shared/skill.js';
import { CORRA_SOURCE_BOUND_MODEL, type CorraReasonResult } from './source-bound-corra-draft.js';
import type { SpecialistEffectOutcome } from './specialist-effect-host.js';

export { CORRA_REAL_ARTIFACT_SCHEMA };

const refuse = refusalsOf('CORRA_REAL_ARTIFACT_QUALIFICATION');

/** A packet exists only when all have passed. */
const CHECKS = [
  'current-org-and-specialist',
  'human-approved-source-exact-sha256',
  'reasoning-receipt-software-signature',
  'document-draft-receipt-software-signature',
  'document-verify-receipt-software-signature',
  'real-controlled-index-draft-state',
  'stored-ciphertext-sha256',
  'aes-gcm-authenticated-stored-plaintext',
  'verbatim-source-content-provenance',
  'document-payload-source-and-task-binding',
  'human-approval-remains-mandatory',
];

const CURRENT = 'technically-verified-human-review-required';

interface Artifact extends Omit<SkillOrder, 'portableTask'> {
  readonly root: string;
  readonly loadOrganization: LoadOrganization;
  readonly documentId: string;
  readonly sourceId: string;
  readonly sourceSha256: string;
  readonly reasonResult: CorraReasonResult;
  readonly draftEffect: SpecialistEffectOutcome<'document.draft'>;
  readonly verificationEffect: SpecialistEffectOutcome<'document.verify'>;
}

async function signedEvidence(artifact: Artifact, mode: JobMode, signed: SignedNodeReceipt) {
  const { receipt } = signed;
  if (
    receipt.mode !== mode ||
    receipt.organizationId !== artifact.organizationId ||
    receipt.employeeId !== artifact.employeeId ||
    receipt.outcome !== 'review-required'
  ) {
    throw refuse(422, `missing real signed ${mode} operation receipt`);
  }
  const otherJob = () => refuse(422, 'signature not verified by live node authority');
  await proveReceipt(artifact, signed, { otherJob }, receipt.taskId);
  return { mode, receiptSha256: resultDigest(receipt), signedTaskId: receipt.taskId };
}

/** Whether reasoning, draft and verification are all about this one document. */
function stagesAgree({ reasonResult, draftEffect, verificationEffect, ...artifact }: Artifact) {
  const { documentId, sourceSha256 } = artifact;
  const planned = reasonResult.groundedSkillReceipt;
  const written = draftEffect.toolReceipt;
  const checked = verificationEffect.toolReceipt;
  return (
    reasonResult.model === CORRA_SOURCE_BOUND_MODEL &&
    planned.sourceId === artifact.sourceId &&
    planned.sourceSha256 === sourceSha256 &&
    planned.draftSha256 === sha256Hex(reasonResult.response) &&
    written.documentId === documentId &&
    written.organizationId === artifact.organizationId &&
    written.sourceSha256 === sourceSha256 &&
    written.taskId === artifact.graphTaskId &&
    checked.integrityPassed &&
    checked.versions.some((version) => version.documentId === documentId && version.integrityPassed)
  );
}

/** Proves from the store's files that the document is this task's signed draft of this source. */
async function proveStoredDraft(artifact: Artifact, key: Uint8Array, sourceContent: string) {
  const { organizationId, documentId, sourceId, reasonResult } = artifact;
  const written = artifact.draftEffect.toolReceipt;
  const files = openDocumentFiles(artifact.root);
  const entry = sole((await files.readIndex(organizationId)).filter(({ id }) => id === documentId));
  if (!entry) throw refuse(422, 'real controlled document index entry absent');
  if (
    !isDraftOf(entry, sourceId) ||
    entry.sha256 !== written.encryptedSha256 ||
    !isVersion(entry.version)
  ) {
    throw refuse(422, 'controlled document metadata is not a real unapproved draft');
  }
  const bytes = await readFile(files.ciphertextPath(organizationId, documentId));
  if (sha256Hex(bytes) !== entry.sha256 || bytes.length !== entry.size) {
    throw refuse(422, 'stored document bytes differ from signed digest');
  }
  const stored = openStoredDraft(key, entry, bytes, artifact);
  if (!stored) throw refuse(422, 'stored controlled document failed AES-GCM authentication');
  const { draft, plaintextSha256 } = stored;
  if (
    draft?.employeeId !== artifact.employeeId ||
    draft.taskId !== artifact.graphTaskId ||
    draft.content !== reasonResult.response ||
    draft.contentSha256 !== written.contentSha256 ||
    !draft.content.includes(sourceContent) ||
    plaintextSha256 !== written.plaintextSha256
  ) {
    throw refuse(422, 'stored document is not the authentic source-grounded executed artifact');
  }
  return {
    documentCiphertextSha256: entry.sha256,
    documentPlaintextSha256: plaintextSha256,
    sourceBoundDraftSha256: draft.contentSha256,
    documentVersion: entry.version,
    documentState: entry.lifecycle,
  };
}

/** Writes the task's one evidence packet; a second one fails with EEXIST. */
export async function qualifyCorraRealArtifact(artifact: Artifact) {
  const { root, organizationId, employeeId, assignmentId, graphTaskId } = artifact;
  const { documentId, sourceId, sourceSha256 } = artifact;
  if (
    !mayReview(artifact) ||
    ![employeeId, assignmentId, documentId, sourceId].every(isUuidInAnyCase) ||
    !isSha256Hex(sourceSha256)
  ) {
    throw refuse(403, 'live tenant, signed receipts and exact source binding required');
  }
  const organization = await artifact.loadOrganization(organizationId);
  const employee = activeEmployee(organization, employeeId);
  const source = approvedDraftSource(organization, artifact);
  if (!employee || !source || !assignmentOf(organization, employeeId, assignmentId)) {
    throw refuse(422, 'current specialist, assignment and approved source are not bound');
  }
  const nodeSignedEvidence = [
    await signedEvidence(artifact, 'reason', artifact.reasonResult.nodeSignedReceipt),
    await signedEvidence(artifact, 'document-draft', artifact.draftEffect.nodeSignedReceipt),
    await signedEvidence(
      artifact,
      'document-verify',
      artifact.verificationEffect.nodeSignedReceipt,
    ),
  ];
  if (!stagesAgree(artifact)) {
    throw refuse(422, 'source-grounded plan, executed document and independent check disagree');
  }
  const packet = {
    schema: CORRA_REAL_ARTIFACT_SCHEMA,
    organizationId,
    employeeId,
    templateId: employee.values.templateId,
    assignmentId,
    graphTaskId,
    documentId,
    sourceId,
    sourceSha256,
    ...(await proveStoredDraft(artifact, organization.key, source.values.content)),
    nodeSignedEvidence,
    checks: CHECKS,
    checksPassed: CHECKS.length,
    technicalCapabilityPassed: true,
    scenario: 'source-bound-controlled-document-draft-and-integrity-verification',
    assessmentType: 'actual-organization-encrypted-document',
    requiresQualifiedHumanDomainReview: true,
    professionalQualificationCertified: false,
    outsideEffectsVerified: false,
    externalSideEffectsAuthorized: false,
    acceptedForProductionProfessionalWorkforce: false,
    checkedAt: new Date().toISOString(),
  };
  const evidenceSha256 = resultDigest(packet);
  await createOnce(packetPath(root, organizationId, graphTaskId), { ...packet, evidenceSha256 });
  return Object.freeze({
    schema: CORRA_REAL_ARTIFACT_SCHEMA,
    organizationId,
    employeeId,
    documentId,
    technicalCapabilityPassed: true,
    checksPassed: CHECKS.length,
    evidenceSha256,
    professionalQualificationCertified: false,
    humanDomainReviewRequired: true,
  } as const);
}

async function evidenceRow(
  { root, organizationId }: { readonly root: string; readonly organizationId: string },
  register: readonly ControlledDocumentEntry[],
  graphTaskId: string,
) {
  const packet = await readPacket(root, organizationId, graphTaskId).catch(() => undefined);
  if (!packet) {
    const state = packet === null ? 'invalid-evidence' : 'unreadable-evidence';
    return { state, professionallyCertified: false } as const;
  }
  const { employeeId, documentId, evidenceSha256, checksPassed, sourceSha256 } = packet;
  const entry = register.findLast(({ id }) => id === documentId);
  return {
    employeeId,
    documentId,
    graphTaskId,
    evidenceSha256,
    technicalCapability: packet.scenario,
    checksPassed,
    state: isDraftOfPacket(entry, packet) ? CURRENT : 'requires-revalidation-after-document-change',
    sourceSha256,
    professionallyCertified: false,
    humanDomainReviewRequired: true,
  } as const;
}

/** Tells which evidence packets still match the document register, without decrypting anything. */
export async function readVESKTechnicalQualificationStatus(query: {
  readonly root: string;
  readonly organizationId: string;
  readonly maxEvidence?: number;
}) {
  const { root, organizationId, maxEvidence = 60 } = query;
  if (!isUuidInAnyCase(organizationId) || !is.integer({ min: 1, max: 100 })(maxEvidence)) {
    throw refusal(400, 'Qualified tenant evidence scope required');
  }
  const tasks = (await namesIn(packetFolder(root, organizationId)))
    .filter((name) => name.endsWith(PACKET_ENDING))
    .map((name) => name.slice(0, -PACKET_ENDING.length))
    .filter(isUuidInAnyCase)
    .sort()
    .slice(0, maxEvidence);
  const register = await openDocumentFiles(root)
    .readIndex(organizationId)
    .catch((cause: unknown) => {
      throw new Error('Controlled document register invalid', { cause });
    });
  const evidence = await Promise.all(tasks.map((task) => evidenceRow(query, register, task)));
  const current = evidence.filter(({ state }) => state === CURRENT).length;
  return deepFreeze({
    schema: 'krt.telk.qualification-evidence-status.v1',
    organizationId,
    observedTechnicalEvidence: evidence.length,
    currentTechnicalCapabilities: current,
    staleOrInvalidEvidence: evidence.length - current,
    independentlyProfessionallyCertifiedEmployees: 0,
    proofType: 'actual-encrypted-document-and-three-signed-receipts',
    evidence,
    professionalCompetenceCertified: false,
  } as const);
}
