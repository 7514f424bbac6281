// What the catalog says about one file.

import { posix } from 'node:path';
import { DOCX_TYPE } from '../../../../public/common/media-types.js';
import { cutText, oneLine } from '../../../../public/common/text.js';
import type { LegalSourceEntry } from '../../../../public/documents/legal-source.js';
import { sha256Hex, sha256HexInSteps } from '../../../common/digests.js';

const MARKDOWN = 'text/markdown';
const MEDIA_TYPES: ReadonlyMap<string, string> = new Map([
  ['.md', MARKDOWN],
  ['.pdf', 'application/pdf'],
  ['.docx', DOCX_TYPE],
  ['.txt', 'text/plain'],
]);
const HEADING = /^\uFEFF?#[ \t](.*)/m;
const CLASSIFICATION = /^\uFEFF?\*{0,2}classification\*{0,2}[ \t]*:(.*)/im;

export interface LegalFolder {
  readonly label: string;
  /** Empty when the installation names none. */
  readonly folder: string;
}

/** A file of the archive or of a binder. */
export interface LegalFile {
  readonly label: string;
  readonly isArchived: boolean;
  readonly path: string;
  /** Below its source's folder, with "/" between the parts. */
  readonly relativePath: string;
  readonly mime: string;
}

export interface CatalogEntry extends LegalSourceEntry {
  readonly bytes: number;
  readonly reviewState: 'source-unreviewed';
  readonly confidentialByDefault: true;
  readonly approvedForAIAccess: false;
}

/**
 * The media type of a file, or nothing for one that is not listed. Of the archive's files, only
 * Markdown is listed.
 */
export function listedType(name: string, isArchived: boolean): string | undefined {
  const mime = MEDIA_TYPES.get(posix.extname(name).toLowerCase());
  return isArchived && mime !== MARKDOWN ? undefined : mime;
}

export const idOf = ({ label, isArchived, relativePath }: LegalFile): string =>
  sha256Hex((isArchived ? relativePath : `${label}/${relativePath}`).toLowerCase());

/** The text of a file; null for a type that is only offered as a download. */
export const bodyOf = (mime: string, bytes: Buffer): string | null =>
  mime.startsWith('text/') ? bytes.toString('utf8') : null;

function originalOwner({ isArchived }: LegalFile, text: string): string {
  if (!isArchived) return 'KRT corporate binder – ownership/revision unverified';
  return /quarrow limited/i.test(text.slice(0, 1800))
    ? 'Quarrow Limited historical source'
    : 'Original legal source requires verification';
}

export async function describeFile(file: LegalFile, bytes: Buffer): Promise<CatalogEntry> {
  const { label, relativePath, mime } = file;
  const { base, name, dir } = posix.parse(relativePath);
  const text = bodyOf(mime, bytes) ?? '';
  const heading = oneLine(HEADING.exec(text)?.[1] ?? '');
  const classification = CLASSIFICATION.exec(text)?.[1]?.replaceAll('*', '').trim() ?? '';
  // Copied, since a piece of a text keeps the whole text in memory.
  return structuredClone({
    id: idOf(file),
    category: `${label} / ${dir.split('/')[0] || 'General'}`,
    title: cutText(heading, 150) || name.replaceAll('_', ' '),
    filename: base,
    relativePath: `${label}/${relativePath}`,
    bytes: bytes.length,
    mime,
    sha256: await sha256HexInSteps(bytes),
    classification:
      cutText(classification, 90) || 'Unreviewed corporate source – classification required',
    originalOwner: originalOwner(file, text),
    reviewState: 'source-unreviewed',
    confidentialByDefault: true,
    approvedForAIAccess: false,
  });
}
