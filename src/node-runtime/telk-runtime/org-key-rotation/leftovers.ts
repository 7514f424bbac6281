// What killed nodes and killed removals leave in a data folder, and what would outlive or block the
// next removal of a member.

import { join } from 'node:path';
import { removeTemporaryFiles } from '../../common/data-folder.js';
import { namesIn, removeFolder } from '../../common/files.js';
import { removeUnfinishedUploads } from '../../documents/document-store/files.js';
import { listPendingOrgKeyRotations, rotationsOf } from '../../workspace/key-rotation/pending.js';

/** Clears up at the start of the node and of the removal tool, once they hold the data folder. */
export async function clearLeftovers(root: string): Promise<void> {
  // An interrupted rotation needs all that it has put aside until it has been undone.
  if ((await listPendingOrgKeyRotations(root)).length > 0) return;
  // A stage without a journal has copies of the account file, with the keys, and no use.
  for (const name of await namesIn(rotationsOf(root))) {
    if (name.startsWith('stage-')) await removeFolder(join(rotationsOf(root), name));
  }
  await removeTemporaryFiles(root);
  await removeUnfinishedUploads(root);
}
