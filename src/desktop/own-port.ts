// On a computer with several users, each has a node of their own, and only one of them can listen on
// the usual port. A browser keeps what it stores by the address of a page: unsent changes, drafts, and
// the keys of the device's chats. So a user's pages keep the address that they had first, wherever the
// user's node has to listen today.

import { join } from 'node:path';
import {
  BUILD_HEADER,
  FOLDER_HEADER,
  folderDigest,
} from '../node-runtime/common/desktop-folders.js';
import { randomToken } from '../node-runtime/common/digests.js';
import { isFolder, OWNER_FOLDER } from '../node-runtime/common/files.js';
import { buildDigest } from '../node-runtime/common/installation.js';
import { notedPort } from '../node-runtime/common/listeners.js';
import { CHALLENGE_HEADER, isProofOf, PROOF_HEADER } from '../node-runtime/common/node-proof.js';
import { DESKTOP_PORT, nodeBase } from './addresses.js';

const PROBE_MS = 1400;
/** A node that has just started may have much to do. */
const PROOF_MS = 10_000;
/**
 * Where the users' other ports begin: above the last that browsers refuse, and below those that systems
 * hand out for a moment to any program.
 */
const STAND_IN_PORTS = 10_100;
const OTHER_PORTS = 20_000;
const PORTS_OF_A_KIND = 10_000;

export interface Ports {
  /** The port in the address of the pages. */
  readonly port: number;
  /** Where the node listens. It differs only while another user's node has the pages' port. */
  readonly nodePort: number;
}

/** The headers of the health answer on a port, or null when nothing answers there. */
async function askForHealth(port: number, patience: number, headers = {}): Promise<Headers | null> {
  try {
    const signal = AbortSignal.timeout(patience);
    const address = `${nodeBase(port)}/api/health`;
    return (await fetch(address, { headers, signal, redirect: 'manual' })).headers;
  } catch {
    return null;
  }
}

/**
 * The desktop folder that the node on a port says it serves, or null when no such node answers there. Any program
 * can say so: only `requireOwnNode` has it proven.
 */
export const folderOn = async (port: number): Promise<string | null> =>
  (await askForHealth(port, PROBE_MS))?.get(FOLDER_HEADER) ?? null;

/**
 * A user's pages have the usual port, unless another user's node was there when this user first started.
 * They then have a port of their own for good.
 */
export async function ownPorts(dataRoot: string, usual = DESKTOP_PORT): Promise<Ports> {
  const own = folderDigest(dataRoot);
  const place = Number.parseInt(own.slice(0, 8), 16) % PORTS_OF_A_KIND;
  const [other, standIn] = [OTHER_PORTS + place, STAND_IN_PORTS + place];
  const [onUsual, onOther, onStandIn] = await Promise.all([usual, other, standIn].map(folderOn));
  const atUsual = { port: usual, nodePort: usual };
  const atOther = { port: other, nodePort: other };
  const standingIn = { port: usual, nodePort: standIn };
  if (onUsual === own) return atUsual;
  if (onOther === own || (await notedPort(dataRoot)) === other) return atOther;
  if (onStandIn === own) return standingIn;
  if (onUsual === null) return atUsual;
  const hasStartedBefore = await isFolder(join(dataRoot, OWNER_FOLDER));
  return hasStartedBefore ? standingIn : atOther;
}

/**
 * Refuses the node of another user, who may have started it at the same moment, and any program that passes for
 * this user's node: its pages could read all that the browser has stored for them. Also refuses a node that has
 * outlived an update: it would load the rest of its files from the new version, and fail.
 */
export async function requireOwnNode(
  dataRoot: string,
  port: number,
  installed = buildDigest(),
): Promise<void> {
  const challenge = randomToken();
  const said = await askForHealth(port, PROOF_MS, { [CHALLENGE_HEADER]: challenge });
  if (!said) throw new Error('Wovent’s node does not answer. Start Wovent again');
  const folder = said.get(FOLDER_HEADER);
  if (folder !== null && folder !== folderDigest(dataRoot)) {
    throw new Error('Another user of this computer has just started Wovent. Start yours again');
  }
  // The first versions didn't name their build.
  if (installed !== '' && said.get(BUILD_HEADER) !== installed) {
    throw new Error(
      'Wovent was updated, but its node still runs in the old version. Restart the computer, or stop the node as docs/desktop.md describes. Then start Wovent again. Nothing is lost.',
    );
  }
  if (!(await isProofOf(dataRoot, port, challenge, said.get(PROOF_HEADER) ?? ''))) {
    throw new Error('Wovent relay port is occupied by another service');
  }
}
