// Says which of a user's programs may listen. Creating the lease's folder is the claim.

import { randomUUID } from 'node:crypto';
import { stat } from 'node:fs/promises';
import { tmpdir, uptime } from 'node:os';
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
/** Taking over a lease takes milliseconds. One that has lasted this long was interrupted. */
const TAKEOVER_MS = 5000;
const ProcessId = is.integer({ min: 1 });

export function leaseDirectory(temporary = tmpdir()): string {
  // On Linux all users share that folder, and one could never take over another's lease.
  const user = process.platform === 'linux' ? `-${process.getuid?.()}` : '';
  return join(temporary, `krt-wovent-vesk-microphone-lease${user}`);
}

export const startOfMachine = (): number => Date.now() - uptime() * 1000;

/**
 * Whether this process may take over the lease, which only the creator of the marker file may. When
 * that creator was interrupted, the next numbered marker decides.
 */
async function claimTakeover(marker: string, attempt = 1): Promise<boolean> {
  const path = attempt === 1 ? marker : `${marker}-${attempt}`;
  try {
    await createMarker(path);
    return true;
  } catch {
    const madeAt = await stat(path).then(
      ({ mtimeMs }) => mtimeMs,
      () => NaN,
    );
    const isAbandoned = Math.abs(Date.now() - madeAt) > TAKEOVER_MS;
    return isAbandoned && claimTakeover(marker, attempt + 1);
  }
}

export function createVESKMicrophoneLease(
  options: {
    readonly directory?: string;
    readonly pid?: number;
    readonly alive?: (processId: number) => boolean;
    /** In milliseconds since the epoch. */
    readonly machineStart?: () => number;
  } = {},
) {
  const { directory = leaseDirectory(), pid = process.pid, alive = isProcessAlive } = options;
  const { machineStart = startOfMachine } = options;
  const ownerFile = join(directory, 'owner.json');
  const readOwner = (): Promise<unknown> => readJsonFile(ownerFile).catch(() => null);
  let token: string | null = null;

  function isDead(owner: unknown): boolean {
    if (!is.fields(owner)) return false;
    const createdAt = Number(owner.createdAt ?? 0);
    // The lease is older than the machine's last start, so its process id may belong to any program
    // now, even to this one.
    if (createdAt > 0 && createdAt < machineStart()) return true;
    if (owner.pid === pid) return false;
    // The clock may have been set back since, and then the lease seems to be made in the future.
    const age = Math.abs(Date.now() - createdAt);
    return age > GRACE_MS && !(ProcessId(owner.pid) && alive(owner.pid));
  }

  async function clearDeadHolder(): Promise<boolean> {
    const owner = await readOwner();
    if (!isDead(owner)) return false;
    // Two programs may find the same dead holder, and the slower one would remove the new lease of
    // the faster. Only the maker of this marker goes on, and only while that holder is still named.
    const holder = JSON.stringify(owner);
    if (!(await claimTakeover(join(directory, `cleared-${sha256Hex(holder)}`)))) return false;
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
