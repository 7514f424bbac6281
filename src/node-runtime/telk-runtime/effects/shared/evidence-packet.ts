// The technical evidence of one controlled draft: plain JSON that carries its own digest.

import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isUuidInAnyCase } from '../../../../public/common/identifiers.js';
import { type Infer, is } from '../../../../public/common/shapes.js';
import type { ControlledDocumentEntry } from '../../../../public/documents/document-entry.js';
import { OWNER_FOLDER } from '../../../common/files.js';
import { resultDigest } from '../../../workforce/node-authority.js';

export const CORRA_REAL_ARTIFACT_SCHEMA = 'krt.telk.corra-real-artifact-qualification.v1';
export const PACKET_ENDING = '.json';

const EvidencePacket = is.object({
  schema: is.oneOf(CORRA_REAL_ARTIFACT_SCHEMA),
  organizationId: is.text(),
  employeeId: isUuidInAnyCase,
  graphTaskId: isUuidInAnyCase,
  documentId: isUuidInAnyCase,
  sourceId: is.text(),
  sourceSha256: is.digest,
  documentCiphertextSha256: is.digest,
  /** The receipts of the reasoning, the draft and the verification, in this order. */
  nodeSignedEvidence: is.list(is.object({ receiptSha256: is.digest, signedTaskId: is.text() }), {
    min: 3,
    max: 3,
  }),
  checksPassed: is.integer(),
  technicalCapabilityPassed: is.oneOf(true),
  scenario: is.text(),
  requiresQualifiedHumanDomainReview: is.oneOf(true),
  professionalQualificationCertified: is.oneOf(false),
  evidenceSha256: is.digest,
});
export type EvidencePacket = Infer<typeof EvidencePacket>;

export const packetFolder = (root: string, organizationId: string): string =>
  join(root, OWNER_FOLDER, 'telk-qualification-evidence', organizationId);

export const packetPath = (root: string, organizationId: string, graphTaskId: string): string =>
  join(packetFolder(root, organizationId), `${graphTaskId}${PACKET_ENDING}`);

/**
 * Null for a packet that was changed or belongs to another task. Fails when it is missing or isn't
 * JSON.
 */
export async function readPacket(
  root: string,
  organizationId: string,
  graphTaskId: string,
): Promise<EvidencePacket | null> {
  const text = await readFile(packetPath(root, organizationId, graphTaskId), 'utf8');
  const packet: unknown = JSON.parse(text);
  if (!EvidencePacket(packet)) return null;
  const { evidenceSha256, ...covered } = packet;
  const isOwn = packet.organizationId === organizationId && packet.graphTaskId === graphTaskId;
  return isOwn && resultDigest(covered) === evidenceSha256 ? packet : null;
}

/** Whether the register still has the packet's very bytes as a draft; a review or a new key ends that. */
export const isDraftOfPacket = (
  entry: ControlledDocumentEntry | undefined,
  packet: EvidencePacket,
): boolean =>
  entry?.sha256 === packet.documentCiphertextSha256 &&
  entry.recordId === packet.sourceId &&
  entry.lifecycle === 'draft';
