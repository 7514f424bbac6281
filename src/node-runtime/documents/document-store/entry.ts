// One revision of a document, as an organization's index keeps it. Several revisions with the same
// logical key are the versions of one document.

import { fieldsOf } from '../../../public/common/fields.js';

export const FILE_TYPES = [
  'application/pdf',
  'image/png',
  'image/jpeg',
  'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  'application/json',
] as const;
export type FileType = (typeof FILE_TYPES)[number];

export const RECORD_TYPES = [
  'project',
  'task',
  'note',
  'event',
  'decision',
  'form',
  'ai-worklog',
  'ai-report',
  'template',
  'upload',
] as const;
export type RecordType = (typeof RECORD_TYPES)[number];

export const LIFECYCLES = ['draft', 'in-review', 'approved', 'superseded', 'archived'] as const;
export type Lifecycle = (typeof LIFECYCLES)[number];

export interface Review {
  readonly state: Lifecycle;
  readonly at: string;
  readonly reviewedBy?: string;
  readonly reason?: string;
}

export interface ControlledDocumentEntry {
  readonly id: string;
  readonly name: string;
  readonly mime: FileType;
  readonly encrypted: true;
  readonly iv: string;
  /** Length and digest of the ciphertext. */
  readonly size: number;
  readonly sha256: string;
  readonly uploadedAt: string;
  readonly linkedEvent: string;
  readonly recordType: RecordType;
  readonly recordId: string;
  /** Missing in the oldest entries, like the version, the lifecycle and the reviews. */
  readonly logicalKey?: string;
  readonly version?: number;
  readonly lifecycle?: Lifecycle;
  readonly classification: 'general';
  readonly reviewHistory?: readonly Review[];
  readonly sourceFormat: 'organization-shared-key-encrypted';
  /** Present once a key rotation encrypted the file anew. */
  readonly encryptionKeyEpoch?: number;
}

export const isOneOf = <Value extends string>(
  values: readonly Value[],
  value: unknown,
): value is Value => (values as readonly unknown[]).includes(value);

function isEntry(row: unknown): row is ControlledDocumentEntry {
  const { id, name, sha256, lifecycle, reviewHistory } = fieldsOf(row);
  return (
    typeof id === 'string' &&
    typeof name === 'string' &&
    typeof sha256 === 'string' &&
    (lifecycle === undefined || isOneOf(LIFECYCLES, lifecycle)) &&
    (reviewHistory === undefined || Array.isArray(reviewHistory))
  );
}

/** The entries of an index file. A damaged one stops its organization's documents until repaired. */
export function parseIndex(text: string): readonly ControlledDocumentEntry[] {
  const rows: unknown = JSON.parse(text);
  if (!Array.isArray(rows) || !rows.every(isEntry)) throw new Error('Document index corrupt');
  return rows;
}

export const uploadKey = (name: string): string => `upload:${name.toLowerCase()}`;

export const logicalKeyOf = ({ logicalKey, name }: ControlledDocumentEntry): string =>
  logicalKey ?? uploadKey(name);

/** The version that the next upload of a logical document gets. */
export const nextVersion = (
  entries: readonly ControlledDocumentEntry[],
  logicalKey: string,
): number =>
  entries
    .filter((entry) => logicalKeyOf(entry) === logicalKey)
    .reduce((highest, { version }) => Math.max(highest, Number(version) || 1), 0) + 1;
