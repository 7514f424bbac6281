// Decides whether one piece of signed human evidence is genuine and about this very batch. The public
// key always comes from the trusted signer directory, never with the evidence.

import { createPublicKey, verify } from 'node:crypto';
import { fieldsOf, listOf } from '../../../public/common/fields.js';
import { isUuidInAnyCase } from '../../../public/common/identifiers.js';
import { areFunctions, is } from '../../../public/common/shapes.js';
import { textOf } from '../../../public/common/text.js';
import { sha256Hex } from '../../common/digests.js';
import { DAY_MS } from '../../common/time.js';
import {
  type BatchIds,
  EVIDENCE_KINDS,
  type EvidenceKind,
  type EvidenceQuestion,
  PRODUCTION_EVIDENCE_SCHEMA,
} from './production-records.js';

export { PRODUCTION_EVIDENCE_SCHEMA };

const MOST_AHEAD_MS = 300_000;
const OLDEST_MS = 365 * DAY_MS;
const DocumentSize = is.integer({ min: 20, max: 16 * 1024 * 1024 });
const Signature = is.text({ min: 40, max: 180, pattern: /^[\w-]+$/ });
const Receipt = is.object({
  record: is.fields,
  signature: is.text({ min: 1 }),
  signatureAlgorithm: is.anything,
});

export interface EvidenceSources {
  /** Completes with the signer's role, permissions and public key, or with nothing. */
  readonly resolveTrustedSigner: (asked: {
    readonly organizationId: string;
    readonly userId: string;
    readonly kind: EvidenceKind;
    readonly batchId: string;
  }) => Promise<unknown>;
  /** Completes with the bytes of the attested document. */
  readonly readControlledDocument: (
    asked: BatchIds & {
      readonly documentSha256: string;
      readonly inventoryId: unknown;
      readonly kind: EvidenceKind;
      readonly signedBy: string;
    },
  ) => Promise<unknown>;
  readonly now?: () => number;
}

const refuse = (reason: string) => ({ valid: false, reason }) as const;

/** Absent, null and empty all mean the whole batch. */
const stockItem = (value: unknown): unknown => (value === '' ? null : (value ?? null));

const recordAbout = (asked: EvidenceQuestion) =>
  is.object({
    schema: is.oneOf(PRODUCTION_EVIDENCE_SCHEMA),
    organizationId: is.oneOf(asked.organizationId),
    batchId: is.oneOf(asked.batchId),
    productId: is.oneOf(asked.productId),
    kind: is.oneOf(asked.expectedKind),
    inventoryId: (value): value is unknown => stockItem(value) === stockItem(asked.inventoryId),
    signerId: isUuidInAnyCase,
    signerRole: asked.expectedSignerRole ? is.oneOf(asked.expectedSignerRole) : is.text(),
    documentSha256: is.digest,
    nonce: isUuidInAnyCase,
    issuedAt: is.anything,
  });

/** What is wrong with a signature, or null. */
function signatureFault(record: object, signature: string, publicKeyPem: string): string | null {
  const invalid = 'Evidence signature cryptographically invalid';
  try {
    const key = createPublicKey(publicKeyPem);
    if (key.asymmetricKeyType !== 'ed25519') return 'Signer public key is not Ed25519';
    const signed = Buffer.from(JSON.stringify(record));
    return verify(null, signed, key, Buffer.from(signature, 'base64url')) ? null : invalid;
  } catch {
    return invalid;
  }
}

function documentFault(bytes: unknown, sha256: string): string | null {
  if (!(bytes instanceof Uint8Array)) return 'Original production evidence bytes not available';
  if (!DocumentSize(bytes.length)) return 'Production evidence document outside size limit';
  return sha256Hex(bytes) === sha256 ? null : 'Original controlled evidence SHA-256 changed';
}

export function createProductionEvidenceVerifier({
  resolveTrustedSigner,
  readControlledDocument,
  now = Date.now,
}: EvidenceSources) {
  if (!areFunctions(resolveTrustedSigner, readControlledDocument, now)) {
    throw new Error(
      'Independent qualified-human signer resolver and controlled document store required',
    );
  }

  /** Never fails: whatever is wrong is the verdict's reason. */
  async function verifyQualifiedEvidence(asked: EvidenceQuestion) {
    const { organizationId, batchId, productId, expectedKind: kind, receipt } = asked;
    const hasIds = [organizationId, batchId, productId].every(isUuidInAnyCase);
    if (!Receipt(receipt) || !EVIDENCE_KINDS.includes(kind) || !hasIds) {
      return refuse('Missing production evidence record or signed identity');
    }
    const { record, signature, signatureAlgorithm } = receipt;
    if (!recordAbout(asked)(record)) {
      return refuse('Signed evidence is not bound to this exact product, batch and ingredient');
    }
    const { signerId, signerRole, documentSha256 } = record;
    const age = now() - Date.parse(textOf(record.issuedAt));
    if (!is.number({ min: -MOST_AHEAD_MS, max: OLDEST_MS })(age)) {
      return refuse('Evidence signature outside approved period');
    }
    if (signatureAlgorithm !== 'Ed25519' || !Signature(signature)) {
      return refuse('Unsupported or malformed signing algorithm');
    }

    let signer: unknown;
    try {
      signer = await resolveTrustedSigner({ organizationId, userId: signerId, kind, batchId });
    } catch {
      return refuse('Signer authority cannot be resolved');
    }
    const TrustedSigner = is.object({
      organizationId: is.oneOf(organizationId),
      userId: is.oneOf(signerId),
      active: is.oneOf(true),
      signerRole: is.oneOf(signerRole),
      ed25519PublicKeyPem: is.text({ min: 1 }),
    });
    const maySign = listOf(fieldsOf(signer).permissions).includes(`production.evidence.${kind}`);
    if (!TrustedSigner(signer) || !maySign) {
      return refuse('Signer revoked, unknown or lacking manufacturing permission');
    }
    const forged = signatureFault(record, signature, signer.ed25519PublicKeyPem);
    if (forged) return refuse(forged);

    let bytes: unknown;
    try {
      bytes = await readControlledDocument({
        organizationId,
        documentSha256,
        batchId,
        productId,
        inventoryId: asked.inventoryId ?? null,
        kind,
        signedBy: signerId,
      });
    } catch {
      return refuse('Original signed evidence document cannot be recovered');
    }
    const altered = documentFault(bytes, documentSha256);
    if (altered) return refuse(altered);
    return {
      valid: true,
      organizationId,
      batchId,
      kind,
      documentSha256,
      signerId,
      signerRole,
      sourceDocumentVerified: true,
    } as const;
  }

  return { verifyQualifiedEvidence };
}
