// Seals small secrets under a random key that only the system's credential store holds.

import { randomToken } from '../node-runtime/common/digests.js';
import { seal, unseal } from '../node-runtime/common/envelopes.js';
import { createQueueLock } from '../node-runtime/common/queue-lock.js';
import { isKeyText } from '../public/common/identifiers.js';

const IV_BYTES = 12;

export type ProtectedStore = ReturnType<typeof createProtectedStore>;

export interface Credential {
  /** Null only when the store says that there is none; a store that can't be asked fails. */
  getSecret(): Promise<ArrayLike<number> | null>;
  setSecret(secret: Uint8Array): Promise<void>;
}

export async function systemCredential(applicationId: string): Promise<Credential> {
  const { AsyncEntry } = await import('@napi-rs/keyring');
  // Linux would otherwise fall back to the kernel's keyring, which forgets the key at a restart.
  return new AsyncEntry(applicationId, 'sign-in key', { linux: { store: 'secret-service' } });
}

export function createProtectedStore(credential: () => Promise<Credential>) {
  const withLock = createQueueLock();

  async function readKey(): Promise<Buffer | null> {
    const secret = await (await credential()).getSecret();
    if (!secret) return null;
    const text = Buffer.from(Uint8Array.from(secret)).toString();
    if (!isKeyText(text)) throw new Error('The credential store holds a damaged key');
    return Buffer.from(text, 'base64url');
  }

  async function makeKey(): Promise<Buffer> {
    // As text, because some stores keep nothing else.
    const text = randomToken();
    await (await credential()).setSecret(Buffer.from(text));
    return Buffer.from(text, 'base64url');
  }

  return {
    isAvailable: () =>
      readKey().then(
        () => true,
        () => false,
      ),
    async encrypt(text: string): Promise<Buffer> {
      const key = await withLock('key', async () => (await readKey()) ?? makeKey());
      const { iv, data } = seal(key, text);
      return Buffer.concat([iv, data]);
    },
    async decrypt(sealed: Buffer): Promise<string> {
      const key = await readKey();
      if (!key) throw new Error('The credential store holds no key');
      return unseal(key, sealed.subarray(0, IV_BYTES), sealed.subarray(IV_BYTES)).toString();
    },
  };
}
