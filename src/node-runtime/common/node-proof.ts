// How a desktop program tells its user's own node from another user's program that was first at the port and
// says of itself what the node would say. It sends a random text, and the node signs that with the key in its
// data folder, which no other user can read.

import { createPublicKey, type KeyObject, sign, verify } from 'node:crypto';
import { join } from 'node:path';
import { OWNER_FOLDER, readTextFile } from './files.js';

export const CHALLENGE_HEADER = 'x-wovent-challenge';
export const PROOF_HEADER = 'x-wovent-proof';

const KEY_FILE = 'software-node-ed25519-private.pem';
export const nodeKeyPath = (root: string): string => join(root, OWNER_FOLDER, KEY_FILE);

/**
 * The other program could pass the text on to the user's node at another port, so the port is signed too. The
 * beginning keeps the signature from being one under anything else, since receipts begin with a bracket.
 */
const signedText = (port: number, challenge: string): Buffer =>
  Buffer.from(`wovent.desktop-node.v1 ${port} ${challenge}`);

export const proveNode = (privateKey: KeyObject, port: number, challenge: string): string =>
  sign(null, signedText(port, challenge), privateKey).toString('base64url');

/** Whether the node with this data folder has signed the challenge, and listens at this port. */
export async function isProofOf(
  root: string,
  port: number,
  challenge: string,
  proof: string,
): Promise<boolean> {
  const path = nodeKeyPath(root);
  const key = await readTextFile(path);
  if (key === null) return false;
  try {
    const publicKey = createPublicKey(key);
    return verify(null, signedText(port, challenge), publicKey, Buffer.from(proof, 'base64url'));
  } catch {
    throw new Error(`${path} is damaged. Take it from a backup, or delete it if you have none.`);
  }
}
