// On a computer with several users, each has a node of their own, and only one of them can listen on
// the usual port. The others' nodes get a port that is always the same for its user, because a browser
// keeps what it stores by the address of a page.

import { FOLDER_HEADER, folderDigest } from '../node-runtime/common/desktop-folders.js';
import { DESKTOP_PORT, nodeBase } from './addresses.js';

const PROBE_MS = 1400;
/** Below the ports that systems hand out for a moment to any program. */
const OTHER_PORTS = { first: 20_000, count: 10_000 };

/**
 * The digest of the desktop folder that the node on a port serves. It is null when none answers there,
 * and when the node serves another kind of folder, which is anybody's who reaches it.
 */
async function folderOn(port: number): Promise<string | null> {
  try {
    const signal = AbortSignal.timeout(PROBE_MS);
    const { headers } = await fetch(`${nodeBase(port)}/api/health`, { signal, redirect: 'manual' });
    return headers.get(FOLDER_HEADER);
  } catch {
    return null;
  }
}

/** The port for a user's node: the usual one, unless it is taken by the node of another user. */
export async function ownPort(dataRoot: string, usual = DESKTOP_PORT): Promise<number> {
  const own = folderDigest(dataRoot);
  const other = OTHER_PORTS.first + (Number.parseInt(own.slice(0, 8), 16) % OTHER_PORTS.count);
  const [onUsual, onOther] = await Promise.all([folderOn(usual), folderOn(other)]);
  if (onUsual === own) return usual;
  // The own node may still run there, although the usual port has become free.
  if (onOther === own) return other;
  return onUsual === null ? usual : other;
}

/** Two users may have started their nodes at the same moment. */
export async function requireOwnNode(dataRoot: string, port: number): Promise<void> {
  const found = await folderOn(port);
  if (found === null || found === folderDigest(dataRoot)) return;
  throw new Error('Another user of this computer has just started Wovent. Start yours again');
}
