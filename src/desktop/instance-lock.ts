// One instance of a program for each user. The lock is a local socket, so it ends with its process,
// and a later start calls on it to bring the running instance forward.

import { once } from 'node:events';
import { connect, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { sha256Hex } from '../node-runtime/common/digests.js';
import { makePrivateFolder, removeFile } from '../node-runtime/common/files.js';
import { claimFolder } from '../node-runtime/common/folder-claim.js';

const IS_WINDOWS = process.platform === 'win32';
/** The system silently cuts off a longer socket path. */
const LONGEST_PATH = 100;
const ANSWER_MS = 3000;
const PATIENCE_MS = 30_000;

async function socketPath(folder: string): Promise<string> {
  const name = `wovent-${sha256Hex(folder).slice(0, 24)}`;
  if (IS_WINDOWS) return `\\\\.\\pipe\\${name}`;
  const path = join(folder, 'instance.sock');
  if (Buffer.byteLength(path) <= LONGEST_PATH) return path;
  await makePrivateFolder(join(tmpdir(), name));
  return join(tmpdir(), name, 'instance.sock');
}

/**
 * Calls the instance that holds the lock. One that is too busy to answer counts as running, and one
 * that closes the connection is about to quit.
 */
const callHolder = (path: string): Promise<'running' | 'quitting' | 'none'> =>
  new Promise((resolve) => {
    const socket = connect(path).setTimeout(ANSWER_MS);
    const end = (holder: 'running' | 'quitting' | 'none') => (): void => {
      socket.destroy();
      resolve(holder);
    };
    socket.on('data', end('running')).on('timeout', end('running'));
    socket.on('end', end('quitting')).on('error', end('none'));
  });

/**
 * Completes with the function that releases the lock, or with null when another instance has it.
 * `onCall` is called for each later start. It returns false while this instance is quitting, and
 * the later start then waits.
 */
export async function takeInstanceLock(
  folder: string,
  onCall: () => boolean,
): Promise<(() => void) | null> {
  await makePrivateFolder(folder);
  const path = await socketPath(folder);

  async function attempt() {
    // One start at a time: of two that found a killed holder's socket, the second would remove the
    // socket that the first has just made.
    const claim = await claimFolder(folder);
    if (!('release' in claim)) return undefined;
    try {
      const holder = await callHolder(path);
      if (holder !== 'none') return holder === 'running' ? null : undefined;
      if (!IS_WINDOWS) await removeFile(path);
      const server = createServer((socket) =>
        socket.on('error', () => undefined).end(onCall() ? 'running' : ''),
      );
      await once(server.listen(path), 'listening');
      return () => void server.close();
    } finally {
      await claim.release();
    }
  }

  for (const deadline = Date.now() + PATIENCE_MS; Date.now() < deadline; ) {
    const outcome = await attempt();
    if (outcome !== undefined) return outcome;
    await sleep(20 + Math.random() * 100);
  }
  throw new Error('An earlier start of this program has not ended yet; try again in a moment');
}
