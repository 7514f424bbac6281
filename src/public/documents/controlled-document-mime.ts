// Which files the document store takes, and under which media type.

import { DOCX_TYPE, XLSX_TYPE } from '../common/media-types.js';
import { parseJson, textOf } from '../common/text.js';
import { LARGEST_DOCUMENT } from './document-entry.js';

const UNKNOWN_FILE = 'application/octet-stream';

interface FileType {
  readonly mime: string;
  /** Other types under which browsers and systems declare such a file. */
  readonly aliases: readonly string[];
}

const JPEG: FileType = { mime: 'image/jpeg', aliases: ['image/jpg', 'image/pjpeg'] };
const FILE_TYPES: ReadonlyMap<string, FileType> = new Map([
  ['pdf', { mime: 'application/pdf', aliases: [] }],
  ['docx', { mime: DOCX_TYPE, aliases: ['application/zip'] }],
  ['xlsx', { mime: XLSX_TYPE, aliases: ['application/zip'] }],
  [
    'json',
    { mime: 'application/json', aliases: ['text/plain', 'text/json', 'application/x-json'] },
  ],
  ['png', { mime: 'image/png', aliases: [] }],
  ['jpg', JPEG],
  ['jpeg', JPEG],
  ['webp', { mime: 'image/webp', aliases: [] }],
]);
const CONTROLLED_TYPES = new Set([...FILE_TYPES.values()].map(({ mime }) => mime));

/**
 * The type that a chosen file declares, or "" for a name that only its device uses. Browsers ask the device
 * what an extension means, and office programs register names of their own for ordinary documents.
 */
export const declaredTypeOf = ({ type }: Pick<Blob, 'type'>): string =>
  CONTROLLED_TYPES.has(type) ? type : '';

/** The media type of a chosen file, when its extension and its declared type agree. */
export function controlledDocumentMime(fileName: unknown, declaredType: unknown = ''): string {
  const name = textOf(fileName).trim();
  if (name === '' || name.includes('\0')) throw new Error('Document file name required');
  const extension = name.slice(name.lastIndexOf('.') + 1).toLowerCase();
  const type = FILE_TYPES.get(extension);
  if (!type) throw new Error(`Unsupported document extension: ${extension}`);
  const [declaredHead = ''] = textOf(declaredType).toLowerCase().split(';');
  const declared = declaredHead.trim();
  if (['', UNKNOWN_FILE, type.mime, ...type.aliases].includes(declared)) return type.mime;
  if (CONTROLLED_TYPES.has(declared)) {
    throw new Error('Document extension and file type disagree');
  }
  throw new Error(`Unsupported declared document type for .${extension}: ${declared}`);
}

/**
 * The name under which a device saves a stored file. With a page of their own making, a member could have sent a
 * program as "Invoice.exe", which would run when a colleague opens the supposed PDF document.
 */
export function nameToSave({
  name,
  mime,
}: {
  readonly name: string;
  readonly mime: string;
}): string {
  const extension = name.slice(name.lastIndexOf('.') + 1).toLowerCase();
  if (FILE_TYPES.get(extension)?.mime === mime) return name;
  const [fitting] = [...FILE_TYPES].find(([, type]) => type.mime === mime) ?? [];
  return `${name}.${fitting}`;
}

function textOfFile(bytes: Uint8Array | ArrayBuffer): string {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    throw new Error('JSON document must contain valid UTF-8 text');
  }
}

/** Refuses a JSON file that no program could read back; files of other types pass. */
export function validateJSONDocument(
  _fileName: unknown,
  type: string,
  bytes: Uint8Array | ArrayBuffer,
): void {
  if (type !== 'application/json') return;
  if (bytes.byteLength > LARGEST_DOCUMENT) throw new Error('JSON document exceeds 12 MB');
  const text = textOfFile(bytes);
  if (parseJson(text) === undefined) throw new Error('Selected .json file is not valid JSON');
}
