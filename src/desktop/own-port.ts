// On a computer with several users, each has a node of their own, and only one of them can listen on
// the usual port. The others' nodes get a port of their own and keep it, because a browser keeps what it
// stores by the address of a page: unsent changes, drafts, and the keys of the device's chats.

import { FOLDER_HEADER, folderDigest } from '../node-runtime/common/desktop-folders.js';
import { notedPort } from '../node-runtime/common/listeners.js';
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

/**
 * The port for a user's node: the usual one, unless it is taken by the node of another user, or was so
 * once before.
 */
export async function ownPort(dataRoot: string, usual = DESKTOP_PORT): Promise<number> {
  const own = folderDigest(dataRoot);
  const other = OTHER_PORTS.first + (Number.parseInt(own.slice(0, 8), 16) % OTHER_PORTS.count);
  const [onUsual, onOther] = await Promise.all([folderOn(usual), folderOn(other)]);
  if (onUsual === own) return usual;
  // Whoever starts first would otherwise change from day to day, and each user's address with it.
  if (onOther === own || (await notedPort(dataRoot)) === other) return other;
  return onUsual === null ? usual : other;
}

/** Two users may have started their nodes at the same moment. */
export async function requireOwnNode(dataRoot: string, port: number): Promise<void> {
  const found = await folderOn(port);
  if (found === null || found === folderDigest(dataRoot)) return;
  throw new Error('Another user of this computer has just started Wovent. Start yours again');
}
