// An organization's folder: the index and one ciphertext file for each of its entries.

import { join } from 'node:path';
import { type RememberedFile, rememberFile } from '../../common/files.js';
import { type ControlledDocumentEntry, parseIndex } from './entry.js';

const REMEMBERED_INDEXES = 100;

type IndexFile = RememberedFile<readonly ControlledDocumentEntry[]>;

export interface DocumentFiles {
  readIndex(organizationId: string): Promise<readonly ControlledDocumentEntry[]>;
  writeIndex(organizationId: string, entries: readonly ControlledDocumentEntry[]): Promise<void>;
  ciphertextPath(organizationId: string, documentId: string): string;
}

export function openDocumentFiles(root: string): DocumentFiles {
  /** The parsed indexes, the last used one last. */
  const indexes = new Map<string, IndexFile>();
  const pathOf = (organizationId: string, name: string): string =>
    join(root, 'documents', organizationId, name);

  function indexOf(organizationId: string): IndexFile {
    const index =
      indexes.get(organizationId) ?? rememberFile(pathOf(organizationId, 'index.json'), parseIndex);
    indexes.delete(organizationId);
    indexes.set(organizationId, index);
    const [oldest] = indexes.keys();
    if (indexes.size > REMEMBERED_INDEXES && oldest !== undefined) indexes.delete(oldest);
    return index;
  }

  return {
    readIndex: async (organizationId) => (await indexOf(organizationId).read()) ?? [],
    writeIndex: (organizationId, entries) =>
      indexOf(organizationId).replace(JSON.stringify(entries), entries),
    ciphertextPath: (organizationId, documentId) => pathOf(organizationId, `${documentId}.wvn`),
  };
}
