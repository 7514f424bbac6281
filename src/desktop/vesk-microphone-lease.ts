// Says which of a user's programs may listen. Creating the lease's folder is the claim.

import { randomUUID } from 'node:crypto';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isProcessAlive } from '../node-runtime/common/child-process.js';
import { sha256Hex } from '../node-runtime/common/digests.js';
import {
  createFile,
  createFolder,
  createMarker,
  discardFolder,
  readJsonFile,
  removeFolder,
} from '../node-runtime/common/files.js';
import { fieldsOf } from '../public/common/fields.js';
import { is } from '../public/common/shapes.js';

const GRACE_MS = 1000;
const ProcessId = is.integer({ min: 1 });

export function leaseDirectory(temporary = tmpdir()): string {
  // On Linux all users share that folder, and one could never take over another's lease.
  const user = process.platform === 'linux' ? `-${process.getuid?.()}` : '';
  return join(temporary, `krt-wovent-vesk-microphone-lease${user}`);
}

export function createVESKMicrophoneLease(
  options: {
    readonly directory?: string;
    readonly pid?: number;
    readonly alive?: (processId: number) => boolean;
  } = {},
) {
  const { directory = leaseDirectory(), pid = process.pid, alive = isProcessAlive } = options;
  const ownerFile = join(directory, 'owner.json');
  const readOwner = (): Promise<unknown> => readJsonFile(ownerFile).catch(() => null);
  let token: string | null = null;

  function isDead(owner: unknown): boolean {
    if (!is.fields(owner) || owner.pid === pid) return false;
    const age = Date.now() - Number(owner.createdAt ?? 0);
    return age > GRACE_MS && !(ProcessId(owner.pid) && alive(owner.pid));
  }

  async function clearDeadHolder(): Promise<boolean> {
    const owner = await readOwner();
    if (!isDead(owner)) return false;
    // Two programs may find the same dead holder, and the slower one would remove the new lease of
    // the faster. Only the maker of this marker goes on, and only while that holder is still named.
    const holder = JSON.stringify(owner);
    try {
      await createMarker(join(directory, `cleared-${sha256Hex(holder)}`));
    } catch {
      return false;
    }
    if (JSON.stringify(await readOwner()) !== holder) return false;
    await discardFolder(directory);
    return true;
  }

  async function acquire(): Promise<{ readonly acquired: true; readonly alreadyOwned: boolean }> {
    if (token) return { acquired: true, alreadyOwned: true };
    while (!(await createFolder(directory))) {
      if (await clearDeadHolder()) continue;
      throw new Error('Another Wovent VESK voice HUD is already using the microphone');
    }
    const schema = 'wovent.vesk.microphone-lease.v1';
    const owner = { schema, pid, token: randomUUID(), createdAt: Date.now() };
    try {
      await createFile(ownerFile, JSON.stringify(owner));
    } catch (error) {
      await removeFolder(directory);
      throw error;
    }
    token = owner.token;
    return { acquired: true, alreadyOwned: false };
  }

  async function release(): Promise<boolean> {
    if (!token) return false;
    const owner = fieldsOf(await readOwner());
    if (owner.token === token && owner.pid === pid) await discardFolder(directory);
    token = null;
    return true;
  }

  return { acquire, release, isHeld: (): boolean => token !== null };
}
