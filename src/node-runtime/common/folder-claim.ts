// Lets one process at a time work in a folder, in a way that a killed process cannot block.
//
// A claim is an empty file whose name says who made it: the process id, a loopback port on which that
// process listens for this purpose alone, and the folder's inode. The system closes the port however
// the process ends, and the inode tells a backup of the folder from the folder itself. Everybody
// writes their claim first and looks for others afterwards, so of two at once at least one gives way.

import { once } from 'node:events';
import { stat } from 'node:fs/promises';
import { type AddressInfo, createServer } from 'node:net';
import { join } from 'node:path';
import { isProcessAlive } from './child-process.js';
import { createFile, makeFolder, namesIn, removeFile } from './files.js';
import { hasListener } from './listeners.js';

const CLAIM = /^at-work-(\d+)-(\d+)-(\d+)$/;

export type Claim =
  | { readonly release: () => Promise<void> }
  | { /** The id of the process that works there. */ readonly heldBy: number };

/** The process of another living claim, if there is one. Dead claims are removed on the way. */
async function findRival(folder: string, inode: string, own: string): Promise<number | null> {
  for (const name of await namesIn(folder)) {
    const [, processId, port, claimed] = CLAIM.exec(name) ?? [];
    if (port === undefined || name === own) continue;
    // Another program may have got the id or the port of a killed process, but hardly both.
    if (
      claimed === inode &&
      isProcessAlive(Number(processId)) &&
      (await hasListener(Number(port)))
    ) {
      return Number(processId);
    }
    await removeFile(join(folder, name));
  }
  return null;
}

/** Claims a folder, which is created when missing, or says who has it. */
export async function claimFolder(folder: string): Promise<Claim> {
  await makeFolder(folder);
  const inode = String((await stat(folder, { bigint: true })).ino);
  const listener = createServer((socket) => socket.destroy()).listen(0, '127.0.0.1');
  await once(listener, 'listening');
  listener.unref();
  const own = `at-work-${process.pid}-${(listener.address() as AddressInfo).port}-${inode}`;
  const release = async (): Promise<void> => {
    await removeFile(join(folder, own)).catch(() => undefined);
    listener.close();
  };
  try {
    // A killed process may have had the same id and port, as is usual in a container.
    await removeFile(join(folder, own));
    await createFile(join(folder, own), '');
    const heldBy = await findRival(folder, inode, own);
    if (heldBy === null) return { release };
    await release();
    return { heldBy };
  } catch (error) {
    await release();
    throw error;
  }
}
