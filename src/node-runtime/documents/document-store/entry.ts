// An organization's index: its entries in the order of their upload.

import { is, read } from '../../../public/common/shapes.js';
import { ControlledDocumentEntry, logicalKeyOf } from '../../../public/documents/document-entry.js';

/** The entries of an index file. A damaged one stops its organization's documents until repaired. */
export const parseIndex = (text: string): readonly ControlledDocumentEntry[] =>
  read(
    is.list(ControlledDocumentEntry),
    JSON.parse(text),
    () => new Error('Document index corrupt'),
  );

const LIST_START = Buffer.from('{"schema":"wovent.organization.documents.v2","documents":');
const LIST_END = Buffer.from('}');
const listTexts = new WeakMap<readonly ControlledDocumentEntry[], Buffer>();

/** The answer that lists an index. All its readers share these bytes: a long list takes some megabytes. */
export function listText(entries: readonly ControlledDocumentEntry[]): Buffer {
  const text =
    listTexts.get(entries) ??
    Buffer.concat([LIST_START, Buffer.from(JSON.stringify(entries)), LIST_END]);
  listTexts.set(entries, text);
  return text;
}

/** The content of an index file. */
export const indexText = (entries: readonly ControlledDocumentEntry[]): Buffer =>
  listText(entries).subarray(LIST_START.length, -LIST_END.length);

/** The version that the next upload of a logical document gets. */
export const nextVersion = (
  entries: readonly ControlledDocumentEntry[],
  logicalKey: string,
): number =>
  entries
    .filter((entry) => logicalKeyOf(entry) === logicalKey)
    .reduce((highest, { version }) => Math.max(highest, version || 1), 0) + 1;
