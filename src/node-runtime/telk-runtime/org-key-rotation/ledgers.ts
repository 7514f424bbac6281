// What the node's services keep of AI work and its reviews, sealed under the organization's key.

import { basename, join } from 'node:path';
import { fieldsOf } from '../../../public/common/fields.js';
import { isSha256Hex, isTypedUuid } from '../../../public/common/identifiers.js';
import { sha256Hex } from '../../common/digests.js';
import { namesIn, OWNER_FOLDER, readBytesFile } from '../../common/files.js';
import { refused, workOn } from './refused.js';
import {
  bytesOf,
  compact,
  type Fields,
  open,
  parsed,
  type Rekeying,
  readListed,
  sealAnew,
} from './sealing.js';

const FILE_ENDING = '.enc.json';
const MOST_REVIEWS = 2000;

/** A file's fields with its content sealed again. */
function sealedFields(rekeying: Rekeying, container: Fields, plain: Uint8Array): Fields {
  const { iv, data } = sealAnew(rekeying, plain);
  return {
    ...container,
    iv,
    data: data.toString('base64url'),
    ...('ciphertextSha256' in container && { ciphertextSha256: sha256Hex(data) }),
    encryptionKeyEpoch: rekeying.keyEpoch,
  };
}

interface Ledger {
  readonly folder: string;
  readonly schema: string;
  readonly unknownFile: string;
  readonly unknownContent: string;
  /** Whether the file names the digest of its ciphertext. */
  readonly hasDigest?: true;
  readonly isSound?: (record: Fields) => boolean;
  readonly most?: number;
  /** What becomes of each record; without it the content stays as it is. */
  readonly change?: (record: Fields) => Fields;
}

/** One sealed list; completes with the number of its records. */
async function rekeyLedger(rekeying: Rekeying, ledger: Ledger): Promise<number> {
  const { root, organizationId, stageFile } = rekeying;
  const { folder, schema, hasDigest, isSound, most = Number.POSITIVE_INFINITY, change } = ledger;
  const path = `${OWNER_FOLDER}/${folder}/${organizationId}${FILE_ENDING}`;
  const prior = await readBytesFile(join(root, path));
  if (!prior) return 0;
  return workOn(path, async () => {
    const container = fieldsOf(parsed(prior));
    const data = bytesOf(container.data);
    if (
      container.schema !== schema ||
      container.organizationId !== organizationId ||
      (hasDigest && container.ciphertextSha256 !== sha256Hex(data))
    ) {
      throw refused(ledger.unknownFile);
    }
    const plain = open(rekeying, container.iv, data);
    const records = parsed(plain);
    if (
      !Array.isArray(records) ||
      records.length > most ||
      (isSound && !records.map(fieldsOf).every(isSound))
    ) {
      throw refused(ledger.unknownContent);
    }
    const next = change ? compact(records.map(fieldsOf).map(change)) : plain;
    await stageFile(path, prior, compact(sealedFields(rekeying, container, next)));
    return records.length;
  });
}

/** What people confirmed of their AI employees' work. */
export const rekeyReviewedExperiences = (rekeying: Rekeying): Promise<number> =>
  rekeyLedger(rekeying, {
    folder: 'telk-reviewed-experience',
    schema: 'krt.telk.reviewed-experience.v1',
    unknownFile: 'unknown reviewed memory format',
    unknownContent: 'reviewed memory data invalid',
  });

/**
 * The reviews of document specialists. Each binds the digest of a document's ciphertext, which is
 * another one now, so none of them stays in force.
 */
export function invalidateDocumentReviews(rekeying: Rekeying): Promise<number> {
  const now = new Date().toISOString();
  return rekeyLedger(rekeying, {
    folder: 'telk-qualification-reviews',
    schema: 'krt.telk.corra-independent-qualification-review.v1',
    unknownFile: 'unknown independent qualification review format',
    unknownContent: 'qualification review format invalid',
    most: MOST_REVIEWS,
    change: (record) => ({
      ...record,
      revokedAt: record.revokedAt || now,
      revocationReason:
        record.revocationReason || 'ORG_KEY_ROTATION_REQUIRES_NEW_DOCUMENT_CIPHERTEXT_EVIDENCE',
      professionalCompetenceCertified: false,
    }),
  });
}

/** The reviews of analysts. They bind what was reviewed and not its ciphertext, so they stay. */
export function rekeyAnalystReviews(rekeying: Rekeying): Promise<number> {
  const schema = 'krt.telk.human-reviewed-sheet-qualification.v1';
  return rekeyLedger(rekeying, {
    folder: 'telk-sheet-qualification-reviews',
    schema,
    unknownFile: 'human-reviewed analyst qualification ledger malformed',
    unknownContent: 'analyst qualification provenance invalid',
    hasDigest: true,
    most: MOST_REVIEWS,
    isSound: (record) =>
      record.schema === schema &&
      record.organizationId === rekeying.organizationId &&
      record.professionalCompetenceCertified === false,
  });
}

interface TaskRecords {
  readonly folder: string;
  readonly schema: string;
  /** The field that has the digest of the content. */
  readonly digest: string;
  readonly unknownName: string;
  readonly unknownFile: string;
  readonly unknownContent: string;
  readonly isSoundFile?: (container: Fields) => boolean;
  readonly isSoundContent: (content: Fields, container: Fields) => boolean;
  /** Fields that a file gains besides those of its encryption. */
  readonly added?: (container: Fields) => Fields;
}

/** The record of the task after which the file is named. */
async function rekeyTaskRecord(
  rekeying: Rekeying,
  records: TaskRecords,
  path: string,
): Promise<void> {
  const { root, organizationId, stageFile } = rekeying;
  const { schema, digest, isSoundFile, isSoundContent, added } = records;
  const prior = await readListed(root, path);
  const container = fieldsOf(parsed(prior));
  const data = bytesOf(container.data);
  const { graphTaskId } = container;
  if (
    container.schema !== schema ||
    container.organizationId !== organizationId ||
    graphTaskId !== basename(path, FILE_ENDING) ||
    !isSha256Hex(container[digest]) ||
    container.ciphertextSha256 !== sha256Hex(data) ||
    isSoundFile?.(container) === false
  ) {
    throw refused(records.unknownFile);
  }
  const plain = open(rekeying, container.iv, data);
  const content = fieldsOf(parsed(plain));
  if (
    container[digest] !== sha256Hex(plain) ||
    content.organizationId !== organizationId ||
    content.graphTaskId !== graphTaskId ||
    content.professionalCompetenceCertified !== false ||
    !isSoundContent(content, container)
  ) {
    throw refused(records.unknownContent);
  }
  const next = { ...sealedFields(rekeying, container, plain), ...added?.(container) };
  await stageFile(path, prior, compact(next));
}

/** Records of single tasks, each in a file of its own; completes with their number. */
async function rekeyTaskRecords(rekeying: Rekeying, records: TaskRecords): Promise<number> {
  const folder = `${OWNER_FOLDER}/${records.folder}/${rekeying.organizationId}`;
  const names = await namesIn(join(rekeying.root, folder));
  for (const name of names) {
    if (!name.endsWith(FILE_ENDING) || !isTypedUuid(name.slice(0, -FILE_ENDING.length))) {
      throw refused(`${records.unknownName} requires owner reconciliation: ${name}`);
    }
    const path = `${folder}/${name}`;
    await workOn(path, () => rekeyTaskRecord(rekeying, records, path));
  }
  return names.length;
}

/** Audits of spreadsheets. */
export const rekeySheetAudits = (rekeying: Rekeying): Promise<number> =>
  rekeyTaskRecords(rekeying, {
    folder: 'telk-sheet-audits',
    schema: 'krt.telk.sheet-audit-effect.v1',
    digest: 'auditSha256',
    unknownName: 'unknown sheet audit file',
    unknownFile: 'old sheet audit lacks cryptographic metadata',
    unknownContent: 'old spreadsheet audit failed signed payload binding',
    isSoundContent: (audit, { sourceSha256 }) => audit.sourceSha256 === sourceSha256,
    // The node's receipt binds the ciphertext that was written first, whatever replaced it since.
    added: ({ signedOriginalCiphertextSha256, ciphertextSha256 }) => ({
      signedOriginalCiphertextSha256: signedOriginalCiphertextSha256 || ciphertextSha256,
    }),
  });

const receiptOf = ({ signed }: Fields): Fields => fieldsOf(fieldsOf(signed).receipt);

/** Second opinions on those audits. */
export const rekeySheetPeerReviews = (rekeying: Rekeying): Promise<number> =>
  rekeyTaskRecords(rekeying, {
    folder: 'telk-sheet-peer-reviews',
    schema: 'krt.telk.signed-sheet-peer-verification.v1',
    digest: 'payloadSha256',
    unknownName: 'unknown peer review file',
    unknownFile: 'old peer review cryptographic metadata invalid',
    unknownContent: 'old peer review failed plaintext/identity checks',
    isSoundFile: (container) => receiptOf(container).mode === 'sheet-peer-verify',
    isSoundContent: (payload, container) =>
      payload.reviewerEmployeeId === receiptOf(container).employeeId &&
      payload.technicalReplayMatched === true,
  });
