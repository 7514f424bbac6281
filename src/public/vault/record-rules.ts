// The node runs this module too.

// What a protected record may hold, for the page that offers it and the vault that checks it.

import {
  hasJpegSignature,
  hasPdfSignature,
  hasPngSignature,
  hasZipSignature,
} from '../common/file-signatures.js';
import { DOCX_TYPE, XLSX_TYPE } from '../common/media-types.js';
import { type Infer, is } from '../common/shapes.js';

export const CLASSIFICATIONS = [
  'confidential',
  'board',
  'personnel',
  'financial',
  'medical',
  'youth',
  'beneficial-owner',
  'legal',
] as const;

export const TITLE_LENGTH = { min: 3, max: 150 } as const;
export const LONGEST_CONTENT = 12_000;
export const ATTACHMENT_BYTES = { min: 32, max: 2 * 1024 * 1024 } as const;

interface AttachmentType {
  readonly mime: string;
  readonly endings: readonly string[];
  readonly hasSignature: (bytes: Uint8Array) => boolean;
}

export const ATTACHMENT_TYPES: readonly AttachmentType[] = [
  { mime: 'application/pdf', endings: ['.pdf'], hasSignature: hasPdfSignature },
  { mime: 'image/jpeg', endings: ['.jpg', '.jpeg'], hasSignature: hasJpegSignature },
  { mime: 'image/png', endings: ['.png'], hasSignature: hasPngSignature },
  { mime: DOCX_TYPE, endings: ['.docx'], hasSignature: hasZipSignature },
  { mime: XLSX_TYPE, endings: ['.xlsx'], hasSignature: hasZipSignature },
];

const SAFE_NAME = /^[\w .(),-]{4,140}$/;

/** The type that a file's name announces; none for a name that is unsafe or has another ending. */
export const attachmentTypeOf = (filename: string): AttachmentType | undefined =>
  SAFE_NAME.test(filename)
    ? ATTACHMENT_TYPES.find(({ endings }) =>
        endings.some((ending) => filename.toLowerCase().endsWith(ending)),
      )
    : undefined;

export const PrivateAttachment = is.object({
  filename: is.text(),
  mime: is.text(),
  size: is.integer(),
  sha256: is.digest,
  base64: is.text(),
});
export type PrivateAttachment = Infer<typeof PrivateAttachment>;
