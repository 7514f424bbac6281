// A program that is killed while it starts the node, or that loses its power, leaves the lock of its
// launch behind. The launcher only reports such a lock, and Wovent could not be opened again until
// somebody had found and deleted it.

import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { isProcessAlive } from '../node-runtime/common/child-process.js';
import { readJsonFile, removeFolder } from '../node-runtime/common/files.js';
import { withLockFile } from '../node-runtime/common/lock-file.js';
import { fieldsOf } from '../public/common/fields.js';
import { is } from '../public/common/shapes.js';
import { LAUNCH_JOURNAL, launchLockIn } from './local-node-launcher.js';
import { startOfMachine } from './vesk-microphone-lease.js';

/** A launcher writes its journal right after it has taken the lock. */
const JOURNAL_MS = 5000;
const ProcessId = is.integer({ min: 1 });

async function isAbandoned(lock: string): Promise<boolean> {
  const found = await stat(lock).catch(() => null);
  if (!found) return false;
  // Since the machine's last start, any program may have got the launcher's process id.
  if (found.mtimeMs < startOfMachine()) return true;
  const journal = await readJsonFile(join(lock, LAUNCH_JOURNAL)).catch(() => null);
  const { pid } = fieldsOf(journal);
  return ProcessId(pid) ? !isProcessAlive(pid) : Date.now() - found.mtimeMs > JOURNAL_MS;
}

/** Takes away the lock of a launcher that has ended. That of a living one stays. */
export async function clearAbandonedLaunch(dataRoot: string): Promise<void> {
  const lock = launchLockIn(dataRoot);
  if (!(await isAbandoned(lock))) return;
  // Of two programs that have found the same lock, the slower one would remove the new lock of the
  // faster.
  await withLockFile(lock, async () => {
    if (await isAbandoned(lock)) await removeFolder(lock);
  });
}
