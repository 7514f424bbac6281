// A data folder has one writer. Two nodes would each replace files from their own memory and drop
// what the other has acknowledged.

import type { Dirent } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { hasErrorCode, isTemporaryName, OWNER_FOLDER, removeFile } from './files.js';
import { claimFolder } from './folder-claim.js';
import { refusal } from './refusal.js';

const CLAIM_TRIES = 4;
const LONGEST_PAUSE_MS = 120;
/** No store keeps its files deeper below the data root. */
const DEEPEST_STORE = 4;

/**
 * Claims the data folder for this process, or refuses with 503 while a node or the member removal
 * tool uses it. Completes with the function that releases it. Recovery and clean-up must wait for
 * this.
 */
export async function holdDataFolder(root: string): Promise<() => Promise<void>> {
  for (let attempt = 1; ; attempt += 1) {
    const claim = await claimFolder(join(root, OWNER_FOLDER));
    if ('release' in claim) return claim.release;
    if (attempt === CLAIM_TRIES) {
      throw refusal(
        503,
        `Wovent is already running on the data folder ${root} (process ${claim.heldBy}); stop it first.`,
        'DATA_FOLDER_IN_USE',
      );
    }
    // Two processes that start at the same time may each have seen the other's claim and withdrawn.
    await sleep(Math.random() * LONGEST_PAUSE_MS);
  }
}

async function entriesOf(folder: string): Promise<readonly Dirent[]> {
  try {
    return await readdir(folder, { withFileTypes: true });
  } catch (error) {
    // A folder that can't be read, such as `lost+found` where the data folder is a disk of its own.
    if (hasErrorCode(error, 'EACCES', 'EPERM', 'ENOENT')) return [];
    throw error;
  }
}

/**
 * Removes the temporary files of writes that a kill cut short. Those of the account file hold every
 * organization's key, and would outlive a member's removal. Only for the holder of the folder.
 */
export async function removeTemporaryFiles(folder: string, levels = DEEPEST_STORE): Promise<void> {
  for (const entry of await entriesOf(folder)) {
    const path = join(folder, entry.name);
    if (entry.isFile() && isTemporaryName(entry.name)) await removeFile(path);
    else if (entry.isDirectory() && levels > 0) await removeTemporaryFiles(path, levels - 1);
  }
}
