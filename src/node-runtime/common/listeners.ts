// Whether a program listens on this machine. It is how the offline tools notice a running node.

import { connect } from 'node:net';
import { join } from 'node:path';
import { OWNER_FOLDER, readTextFile, replaceFile } from './files.js';

/** Where a node listens by default, and where the desktop program runs its own. */
const USUAL_PORTS = [4173, 4177];

const noteOf = (root: string): string => join(root, OWNER_FOLDER, 'listening-port');

/** Notes in the data root where its node is going to listen, unless everybody looks there anyway. */
export async function notePort(root: string, port: number): Promise<void> {
  if (port > 0 && !USUAL_PORTS.includes(port)) await replaceFile(noteOf(root), String(port));
}

/** Where a node of this data root may be listening; a note may be older than the latest start. */
export async function portsOf(root: string): Promise<readonly number[]> {
  const noted = await readTextFile(noteOf(root));
  return noted === null ? USUAL_PORTS : [...USUAL_PORTS, Number(noted)];
}

const PATIENCE = 500;
/** A node that is told to listen on `localhost` gets the one or the other. */
const LOOPBACK = ['127.0.0.1', '::1'];

/** What doesn't answer counts as well. */
const answers = (port: number, host: string): Promise<boolean> =>
  new Promise((resolve) => {
    const socket = connect({ port, host, timeout: PATIENCE });
    const answer = (isTaken: boolean): void => {
      socket.destroy();
      resolve(isTaken);
    };
    socket.on('connect', () => answer(true));
    // On a busy machine the answer may have come already and only waits to be read.
    socket.on('timeout', () => setImmediate(() => answer(true)));
    socket.on('error', () => answer(false));
  });

/** Whether something listens on a port of this machine's own addresses. */
export const hasListener = async (port: number): Promise<boolean> =>
  (await Promise.all(LOOPBACK.map((host) => answers(port, host)))).includes(true);
