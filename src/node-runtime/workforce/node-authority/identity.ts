// The node's own software key. It is made once and never leaves the process.

import {
  createPrivateKey,
  createPublicKey,
  generateKeyPairSync,
  type KeyObject,
} from 'node:crypto';
import { sha256Hex } from '../../common/digests.js';
import { hasErrorCode, publishFile, readTextFile, withPath } from '../../common/files.js';
import { loadOnce } from '../../common/load-once.js';
import { nodeKeyPath } from '../../common/node-proof.js';

/**
 * Part of every answer about the node, so that nobody takes its software key for one that hardware
 * protects.
 */
export const SOFTWARE_KEY = {
  softwareKey: true,
  hardwareAttested: false,
  remoteEnrolled: false,
} as const;

async function readOrMakeKey(path: string): Promise<KeyObject> {
  const stored = await readTextFile(path);
  if (stored !== null) return withPath(path, () => createPrivateKey(stored));
  const { privateKey } = generateKeyPairSync('ed25519');
  try {
    await publishFile(path, privateKey.export({ type: 'pkcs8', format: 'pem' }));
    return privateKey;
  } catch (error) {
    // Another process was first, and its key counts.
    const other = hasErrorCode(error, 'EEXIST') ? await readTextFile(path) : null;
    if (other === null) throw error;
    return createPrivateKey(other);
  }
}

async function loadIdentity(root: string) {
  const privateKey = await readOrMakeKey(nodeKeyPath(root));
  const publicKey = createPublicKey(privateKey);
  const spki = publicKey.export({ type: 'spki', format: 'der' });
  const fingerprint = sha256Hex(spki);
  return Object.freeze({
    privateKey,
    publicKey,
    publicKeySpki: spki.toString('base64url'),
    fingerprint,
    nodeId: fingerprint.slice(0, 32),
  });
}

export type NodeIdentity = Awaited<ReturnType<typeof loadIdentity>>;

/** Reads or makes the key on first use; after a failure the next call tries again. */
export const openIdentity = (root: string): (() => Promise<NodeIdentity>) =>
  loadOnce(() => loadIdentity(root));
