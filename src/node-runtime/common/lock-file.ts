// A short lock between processes, for a step of a few system calls on one file.
//
// Whoever wants it puts a sign with a name of their own beside the file and then looks for other
// signs. Of two that come at once, at least one sees the other and steps back. A single lock file
// would not do: two waiters could both find its holder dead, and the slower would remove the lock
// that the faster has just taken.

import { randomInt, randomUUID } from 'node:crypto';
import { basename, dirname, join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { isProcessAlive } from './child-process.js';
import { createMarker, namesIn, removeFile } from './files.js';

/** An older sign is a dead holder's, even if another program has its process id by now. */
const LONGEST_HOLD_MS = 30_000;
const SIGN = /^(\d+)-(\d+)-/;

const ownSigns = new Set<string>();

function isHeld(name: string, prefix: string): boolean {
  const [, processId, since] = SIGN.exec(name.slice(prefix.length)) ?? [];
  // After a restart in a container this process has the id of the one that was killed.
  if (Number(processId) === process.pid) return ownSigns.has(name);
  return (
    Math.abs(Date.now() - Number(since)) < LONGEST_HOLD_MS && isProcessAlive(Number(processId))
  );
}

const prefixOf = (path: string): string => `${basename(path)}.lock-`;

async function isAlone(path: string, own?: string): Promise<boolean> {
  const [folder, prefix] = [dirname(path), prefixOf(path)];
  for (const name of await namesIn(folder)) {
    if (name === own || !name.startsWith(prefix)) continue;
    if (isHeld(name, prefix)) return false;
    await removeFile(join(folder, name));
  }
  return true;
}

/** Completes at a moment when nobody holds the lock of this path, without taking it. */
export async function untilUnlocked(path: string): Promise<void> {
  while (!(await isAlone(path))) await setTimeout(10);
}

/** Runs the holder while no other process holds the lock of this path. */
export async function withLockFile<Result>(
  path: string,
  holder: () => Promise<Result>,
): Promise<Result> {
  const folder = dirname(path);
  for (;;) {
    const sign = `${prefixOf(path)}${process.pid}-${Date.now()}-${randomUUID()}`;
    ownSigns.add(sign);
    try {
      await createMarker(join(folder, sign));
      if (await isAlone(path, sign)) return await holder();
    } finally {
      // If the sign can't be removed, this process ignores it from now on, and all others do when
      // it expires.
      await removeFile(join(folder, sign)).catch(() => undefined);
      ownSigns.delete(sign);
    }
    await setTimeout(randomInt(2, 20));
  }
}
