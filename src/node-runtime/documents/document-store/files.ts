// An organization's folder: the index and one ciphertext file for each of its entries.
//
// An upload writes two files, and a kill between them leaves a ciphertext that the index doesn't list.
// So does a lost index, whose documents must be kept. A marker `<id>.uploading` tells the two apart:
// it is there from before the ciphertext is written until just before the upload is acknowledged.

import { join } from 'node:path';
import { isUuid } from '../../../public/common/identifiers.js';
import type { ControlledDocumentEntry } from '../../../public/documents/document-entry.js';
import { createFile, flushFolder, namesIn, removeFile, replaceFile } from '../../common/files.js';
import { createRecentlyUsed } from '../../common/recently-used.js';
import { type RememberedFile, rememberFile } from '../../common/remembered-file.js';
import { indexText, parseIndex } from './entry.js';

const REMEMBERED_INDEXES = 100;
const FOLDER = 'documents';
const MARKER = '.uploading';

type IndexFile = RememberedFile<readonly ControlledDocumentEntry[]>;

export function openDocumentFiles(root: string) {
  const indexes = createRecentlyUsed<IndexFile>(REMEMBERED_INDEXES, () => 1);
  const pathOf = (organizationId: string, name: string): string =>
    join(root, FOLDER, organizationId, name);

  function indexOf(organizationId: string): IndexFile {
    const index =
      indexes.get(organizationId) ?? rememberFile(pathOf(organizationId, 'index.json'), parseIndex);
    return indexes.keep(organizationId, index);
  }

  const files = {
    readIndex: async (organizationId: string) => (await indexOf(organizationId).read()) ?? [],
    writeIndex: (organizationId: string, entries: readonly ControlledDocumentEntry[]) =>
      indexOf(organizationId).replace([indexText(entries)], entries),
    ciphertextPath: (organizationId: string, documentId: string) =>
      pathOf(organizationId, `${documentId}.wvn`),
    /** Stores a new ciphertext and the index that lists it, or neither. */
    async addDocument(
      organizationId: string,
      documentId: string,
      ciphertext: readonly Uint8Array[],
      entries: readonly ControlledDocumentEntry[],
    ): Promise<void> {
      const path = files.ciphertextPath(organizationId, documentId);
      const marker = pathOf(organizationId, `${documentId}${MARKER}`);
      await createFile(marker, '');
      try {
        await replaceFile(path, ciphertext);
        await files.writeIndex(organizationId, entries);
      } catch (error) {
        await removeFile(path);
        await removeFile(marker);
        throw error;
      }
      await removeFile(marker);
      // Else a power cut could bring back the marker of a document that was acknowledged.
      await flushFolder(pathOf(organizationId, ''));
    },
  };
  return files;
}

/** Clears up after the uploads that a kill cut short. Only for the holder of the data folder. */
export async function removeUnfinishedUploads(root: string): Promise<void> {
  const files = openDocumentFiles(root);
  for (const organizationId of (await namesIn(join(root, FOLDER))).filter(isUuid)) {
    const folder = join(root, FOLDER, organizationId);
    for (const marker of (await namesIn(folder)).filter((name) => name.endsWith(MARKER))) {
      const entries = await files.readIndex(organizationId).catch(() => null);
      // A damaged index may list the document; that shows once it has been repaired.
      if (!entries) break;
      const documentId = marker.slice(0, -MARKER.length);
      if (!entries.some(({ id }) => id === documentId)) {
        await removeFile(files.ciphertextPath(organizationId, documentId));
      }
      await removeFile(join(folder, marker));
    }
  }
}
