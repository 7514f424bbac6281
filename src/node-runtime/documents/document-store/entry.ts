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

/** The version that the next upload of a logical document gets. */
export const nextVersion = (
  entries: readonly ControlledDocumentEntry[],
  logicalKey: string,
): number =>
  entries
    .filter((entry) => logicalKeyOf(entry) === logicalKey)
    .reduce((highest, { version }) => Math.max(highest, version || 1), 0) + 1;
