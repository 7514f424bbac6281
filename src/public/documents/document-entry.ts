// The node runs this module too.

// One revision of a document, as the node's store keeps and lists it. Several revisions with the same
// logical key are the versions of one document.

import { isIvText } from '../common/identifiers.js';
import { DOCX_TYPE, XLSX_TYPE } from '../common/media-types.js';
import { type Infer, is } from '../common/shapes.js';

/** The store's refusal of a file that was encrypted under an earlier organization key. */
export const KEY_CHANGED = 'Organization key changed; upload the document again';

/** In bytes, before encryption. */
export const LARGEST_DOCUMENT = 12 * 1024 * 1024;

export const FileType = is.oneOf(
  'application/pdf',
  'image/png',
  'image/jpeg',
  DOCX_TYPE,
  XLSX_TYPE,
  'application/json',
);
export type FileType = Infer<typeof FileType>;

export const RecordType = is.oneOf(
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
);
export type RecordType = Infer<typeof RecordType>;

export const LIFECYCLES = ['draft', 'in-review', 'approved', 'superseded', 'archived'] as const;
export const Lifecycle = is.oneOf(...LIFECYCLES);
export type Lifecycle = Infer<typeof Lifecycle>;

const Review = is.object({
  state: Lifecycle,
  at: is.text(),
  reviewedBy: is.optional(is.text()),
  reason: is.optional(is.text()),
});
export type Review = Infer<typeof Review>;

export const ControlledDocumentEntry = is.object({
  id: is.id,
  name: is.text(),
  mime: FileType,
  encrypted: is.oneOf(true),
  iv: isIvText,
  // Length and digest of the ciphertext.
  size: is.integer({ min: 0 }),
  sha256: is.digest,
  uploadedAt: is.text(),
  // The oldest entries have none of the following.
  linkedEvent: is.optional(is.text()),
  recordType: is.optional(RecordType),
  recordId: is.optional(is.text()),
  logicalKey: is.optional(is.text()),
  version: is.optional(is.integer()),
  lifecycle: is.optional(Lifecycle),
  classification: is.optional(is.oneOf('general')),
  reviewHistory: is.optional(is.list(Review)),
  sourceFormat: is.optional(is.oneOf('organization-shared-key-encrypted')),
  // Present once a key rotation encrypted the file anew.
  encryptionKeyEpoch: is.optional(is.integer()),
});
export type ControlledDocumentEntry = Infer<typeof ControlledDocumentEntry>;

// Accents and vowel signs are replaced together with the character before them.
const UNWANTED = /[^\p{L}\p{M}\p{N} .,_()-]\p{M}*/gu;

/** A file's name without unsafe characters, the same however a device composes its accents. */
export const safeName = (name: string): string => name.normalize('NFC').replace(UNWANTED, '_');

export const uploadKey = (name: string): string => `upload:${name.toLowerCase()}`;

export const logicalKeyOf = ({ logicalKey, name }: ControlledDocumentEntry): string =>
  logicalKey ?? uploadKey(name);

export const lifecycleOf = ({ lifecycle }: ControlledDocumentEntry): Lifecycle =>
  lifecycle ?? 'draft';

/** The oldest entries have no version. */
export const versionOf = ({ version }: ControlledDocumentEntry): number => version ?? 1;
