// What the evidence verifier, the release gate and the ledger agree on. Signatures and digests are
// taken over JSON text in the fields' own order, so nothing here may be sorted or rebuilt.

import { isUuidInAnyCase } from '../../../public/common/identifiers.js';
import { type Infer, is } from '../../../public/common/shapes.js';
import { sha256Hex } from '../../common/digests.js';

export const PRODUCTION_EVIDENCE_SCHEMA = 'wovent.telk.production-evidence.ed25519.v1';
export const PRODUCTION_RELEASE_SCHEMA = 'wovent.telk.soap-production-release.v1';
export const RELEASE_DECISION = 'HUMAN_AUTHORIZED_MANUFACTURING_RELEASE';

export const EVIDENCE_KINDS = [
  'stock-lot',
  'source-identity',
  'supplier-compliance',
  'batch-execution',
  'quality-control',
  'finished-weight',
  'label-regulatory',
  'sales-notification-plan',
] as const;

export type EvidenceKind = (typeof EVIDENCE_KINDS)[number];

export interface BatchIds {
  readonly organizationId: string;
  readonly productId: string;
  readonly batchId: string;
}

export interface EvidenceQuestion extends BatchIds {
  /**
   * The stock item that the evidence is about, when it concerns one line of the bill of materials.
   */
  readonly inventoryId?: unknown;
  readonly expectedKind: EvidenceKind;
  readonly expectedSignerRole?: string | null;
  readonly receipt: unknown;
}

export const ProductionReleaseRecord = is.object({
  schema: is.oneOf(PRODUCTION_RELEASE_SCHEMA),
  organizationId: isUuidInAnyCase,
  productId: isUuidInAnyCase,
  batchId: isUuidInAnyCase,
  decision: is.oneOf(RELEASE_DECISION),
  approvedBy: isUuidInAnyCase,
  approvedAt: (value): value is string => is.text()(value) && !Number.isNaN(Date.parse(value)),
  evidenceSha256: is.digest,
  sourceRegisterSha256: is.digest,
  actualVerifiedSupplierPdfFiles: is.anything,
  softwareProducedReceiptOnly: is.oneOf(true),
  productSafetyEvidenceValidated: is.oneOf(true),
});
export type ProductionReleaseRecord = Infer<typeof ProductionReleaseRecord>;

export const digestOf = (value: unknown): string => sha256Hex(JSON.stringify(value));
