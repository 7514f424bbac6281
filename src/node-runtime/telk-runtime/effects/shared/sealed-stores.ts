// What the node keeps of AI work and its reviews, sealed under the organization's key. The services
// and the key rotation both go by this table, so a store that is listed here outlives a key change.

import { type Fields, fieldsOf } from '../../../../public/common/fields.js';
import { isIvText } from '../../../../public/common/identifiers.js';
import { SHEET_MATH_SCHEMA } from '../../sheets/verified-sheet-math.js';

interface Store {
  /** Below the owner's folder. */
  readonly folder: string;
  readonly schema: string;
  /** The fields of a file in their order. With `ciphertextSha256` it names its own digest. */
  readonly fields: readonly string[];
  /** What a file needs besides its identity and its digests. */
  readonly hasSoundMetadata?: (file: Fields) => boolean;
  /** Asked of each record of a ledger, and of the one record of a task's file. */
  readonly isSound?: (record: Fields, file: Fields) => boolean;
  /** What a key change does besides sealing the content again. */
  readonly onKeyChange?: {
    readonly record?: (record: Fields, changedAt: string) => Fields;
    readonly addToFile?: (file: Fields) => Fields;
  };
}

/** One list for each organization, replaced whole. */
export interface Ledger extends Store {
  readonly mostRecords: number;
}

/** One file for each mission step, written once. */
export interface TaskFiles extends Store {
  /** The field that has the digest of the plaintext. */
  readonly contentDigest: string;
}

export type SealedStore = Ledger | TaskFiles;

export const isLedger = (store: SealedStore): store is Ledger => 'mostRecords' in store;

const LEDGER_FIELDS = ['schema', 'organizationId', 'iv', 'data'];
const ANALYST_REVIEW_SCHEMA = 'krt.telk.human-reviewed-sheet-qualification.v1';

const isOwnAndUncertified = (record: Fields, file: Fields): boolean =>
  record.organizationId === file.organizationId &&
  record.graphTaskId === file.graphTaskId &&
  record.professionalCompetenceCertified === false;

const receiptOf = ({ signed }: Fields): Fields => fieldsOf(fieldsOf(signed).receipt);

/** In the order in which a key change replaces them. */
export const SEALED_STORES = {
  lessons: {
    folder: 'telk-reviewed-experience',
    schema: 'krt.telk.reviewed-experience.v1',
    fields: LEDGER_FIELDS,
    mostRecords: 1000,
    hasSoundMetadata: ({ iv }) => isIvText(iv),
  },
  documentReviews: {
    folder: 'telk-qualification-reviews',
    schema: 'krt.telk.corra-independent-qualification-review.v1',
    fields: LEDGER_FIELDS,
    mostRecords: 2000,
    onKeyChange: {
      // Each review binds the digest of a document's ciphertext, which is another one now.
      record: (review, changedAt) => ({
        ...review,
        revokedAt: review.revokedAt || changedAt,
        revocationReason:
          review.revocationReason || 'ORG_KEY_ROTATION_REQUIRES_NEW_DOCUMENT_CIPHERTEXT_EVIDENCE',
        professionalCompetenceCertified: false,
      }),
    },
  },
  audits: {
    folder: 'telk-sheet-audits',
    schema: 'krt.telk.sheet-audit-effect.v1',
    fields: [
      'schema',
      'organizationId',
      'graphTaskId',
      'sourceSha256',
      'auditSha256',
      'iv',
      'ciphertextSha256',
      'data',
    ],
    contentDigest: 'auditSha256',
    isSound: (audit, file) =>
      isOwnAndUncertified(audit, file) &&
      audit.sourceSha256 === file.sourceSha256 &&
      fieldsOf(audit.analysis).schema === SHEET_MATH_SCHEMA &&
      audit.userSheetCellsModified === 0,
    onKeyChange: {
      // The node's receipt binds the ciphertext that was written first, whatever replaced it since.
      addToFile: ({ signedOriginalCiphertextSha256, ciphertextSha256 }) => ({
        signedOriginalCiphertextSha256: signedOriginalCiphertextSha256 || ciphertextSha256,
      }),
    },
  },
  peerReviews: {
    folder: 'telk-sheet-peer-reviews',
    schema: 'krt.telk.signed-sheet-peer-verification.v1',
    fields: [
      'schema',
      'organizationId',
      'graphTaskId',
      'iv',
      'data',
      'payloadSha256',
      'ciphertextSha256',
      'signed',
    ],
    contentDigest: 'payloadSha256',
    hasSoundMetadata: (file) => receiptOf(file).mode === 'sheet-peer-verify',
    isSound: (review, file) =>
      isOwnAndUncertified(review, file) &&
      review.reviewerEmployeeId === receiptOf(file).employeeId &&
      review.technicalReplayMatched === true,
  },
  // These bind what was reviewed and not its ciphertext, so they stay in force under a new key.
  analystReviews: {
    folder: 'telk-sheet-qualification-reviews',
    schema: ANALYST_REVIEW_SCHEMA,
    fields: [...LEDGER_FIELDS, 'ciphertextSha256'],
    mostRecords: 2000,
    isSound: (review, file) =>
      review.schema === ANALYST_REVIEW_SCHEMA &&
      review.organizationId === file.organizationId &&
      review.professionalCompetenceCertified === false,
  },
} as const satisfies Readonly<Record<string, SealedStore>>;

export type StoreName = keyof typeof SEALED_STORES;
