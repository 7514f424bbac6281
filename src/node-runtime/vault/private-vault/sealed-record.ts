// One version of a record: its content under a data key of its own, and that key wrapped once for
// every member who may read it.

import { hkdfSync, randomBytes } from 'node:crypto';
import { fieldsOf } from '../../../public/common/fields.js';
import { is } from '../../../public/common/shapes.js';
import type { PrivateAttachment } from '../../../public/vault/record-rules.js';
import { sameSecret } from '../../common/digests.js';
import { openBox, type SealedBox, sealBox } from '../../common/envelopes.js';
import { demand, type Refusal, refusal } from '../../common/refusal.js';
import { KEY_BYTES, macOf } from './master-key.js';

const SCHEMA = 'wovent.vault.record.v1';

export interface VaultContent {
  readonly title: string;
  readonly content: string;
  readonly attachment?: PrivateAttachment;
}

/** What a record says about itself in the clear. */
export interface RecordHeading {
  readonly organizationId: string;
  readonly id: string;
  readonly version: number;
  readonly ownerId: string;
  readonly classification: string;
  readonly allowedUserIds: readonly string[];
  readonly createdAt: string;
  readonly updatedAt: string;
}

export interface VaultRecord extends RecordHeading {
  readonly schema: typeof SCHEMA;
  readonly payload: SealedBox;
  readonly wrapped: Readonly<Record<string, SealedBox>>;
  readonly integrity: string;
}

export const accessDenied = (): Refusal => refusal(403, 'Private record access denied');

/** Only the heading of a record, with the fields in their stored order. */
export const headingOf = (record: RecordHeading): RecordHeading => ({
  organizationId: record.organizationId,
  id: record.id,
  version: record.version,
  ownerId: record.ownerId,
  classification: record.classification,
  allowedUserIds: [...new Set(record.allowedUserIds)].sort(),
  createdAt: record.createdAt,
  updatedAt: record.updatedAt,
});

/**
 * The authenticated data of each encrypted part, so that it opens only for the organization,
 * record, version and purpose for which it was sealed.
 */
const boundTo = ({ organizationId, id, version }: RecordHeading, purpose: string): Buffer =>
  Buffer.from(['wovent-vault-v1', organizationId, id, version, purpose].join('|'));

const memberKey = (master: Buffer, organizationId: string, userId: string): Buffer =>
  Buffer.from(
    hkdfSync('sha256', master, organizationId, `wovent-private-user-v1:${userId}`, KEY_BYTES),
  );

export function sealRecord(master: Buffer, of: RecordHeading, content: VaultContent): VaultRecord {
  const heading = headingOf(of);
  const dataKey = randomBytes(KEY_BYTES);
  try {
    const wrapFor = (userId: string): SealedBox =>
      sealBox(
        memberKey(master, heading.organizationId, userId),
        dataKey,
        boundTo(heading, `wrap:${userId}`),
      );
    const record = {
      schema: SCHEMA,
      ...heading,
      payload: sealBox(dataKey, JSON.stringify(content), boundTo(heading, 'content')),
      wrapped: Object.fromEntries(
        heading.allowedUserIds.map((userId) => [userId, wrapFor(userId)]),
      ),
    } as const;
    return { ...record, integrity: macOf(master, record) };
  } finally {
    dataKey.fill(0);
  }
}

/**
 * Opens the content with the reader's own copy of the data key. The owner is a reader like any
 * other.
 */
export function openRecord(master: Buffer, record: VaultRecord, userId: string): VaultContent {
  const wrap = record.allowedUserIds.includes(userId) ? record.wrapped[userId] : undefined;
  if (!wrap) throw accessDenied();
  const dataKey = openBox(
    memberKey(master, record.organizationId, userId),
    wrap,
    boundTo(record, `wrap:${userId}`),
  );
  try {
    const plain = openBox(dataKey, record.payload, boundTo(record, 'content'));
    return JSON.parse(plain.toString('utf8')) as VaultContent;
  } finally {
    dataKey.fill(0);
  }
}

/** The record in a file's text, if the vault wrote exactly this record for this place. */
export function verifiedRecord(
  master: Buffer,
  text: string,
  organizationId: string,
  id: string,
): VaultRecord {
  const stored: unknown = JSON.parse(text);
  const Metadata = is.object({
    schema: is.oneOf(SCHEMA),
    organizationId: is.oneOf(organizationId),
    id: is.oneOf(id),
    version: is.integer({ min: 1 }),
    allowedUserIds: is.list(is.anything),
  });
  demand(Metadata, stored, 500, 'Private record metadata integrity failure');
  const { integrity, ...fields } = fieldsOf(stored);
  if (!sameSecret(integrity, macOf(master, fields))) {
    throw refusal(500, 'Private record integrity validation failed');
  }
  return stored as VaultRecord;
}
