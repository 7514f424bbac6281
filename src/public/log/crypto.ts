// How a device seals and opens what its organization shares: AES-256-GCM under the organization
// key. The node has the same in common/envelopes, with its own ciphers.

import { fromBase64url, toBase64url } from '../common/base64url.js';
import { type Infer, is } from '../common/shapes.js';
import type { WorkspaceOperation } from './core.js';

/** An organization key, ready for sealing and opening. */
export type WorkspaceKey = Awaited<ReturnType<typeof crypto.subtle.importKey>>;

/** One sealed operation as its writer makes it; `id` is the operation's `opId`. */
export const Envelope = is.object({ id: is.text(), iv: is.text(), data: is.text() });
export type OperationEnvelope = Infer<typeof Envelope>;

/** A new organization key as text. */
export const generateSecret = (): string => toBase64url(crypto.getRandomValues(new Uint8Array(32)));

export const getWorkspaceKey = (secret: string): Promise<WorkspaceKey> =>
  crypto.subtle.importKey('raw', fromBase64url(secret), 'AES-GCM', false, ['encrypt', 'decrypt']);

/** The room proof: shows the node that this device holds the key, without revealing the key. */
export const inviteProof = async (secret: string): Promise<string> =>
  toBase64url(new Uint8Array(await crypto.subtle.digest('SHA-256', fromBase64url(secret))));

// Made once: a first visit opens some ten thousand envelopes.
const encoder = new TextEncoder();
const decoder = new TextDecoder();

/** Seals a value's JSON text; `boundTo` is a text that must be the same again when it is opened. */
export async function sealJson(
  value: unknown,
  key: WorkspaceKey,
  boundTo = '',
): Promise<{ readonly iv: string; readonly data: string }> {
  const iv = crypto.getRandomValues(new Uint8Array(12));
  const data = await crypto.subtle.encrypt(
    { name: 'AES-GCM', iv, additionalData: encoder.encode(boundTo) },
    key,
    encoder.encode(JSON.stringify(value)),
  );
  return { iv: toBase64url(iv), data: toBase64url(new Uint8Array(data)) };
}

/** Opens what `sealJson` made; rejects when the key is another or anything was changed. */
export async function openJson(
  sealed: { readonly iv: string; readonly data: string },
  key: WorkspaceKey,
  boundTo = '',
): Promise<unknown> {
  const plain = await crypto.subtle.decrypt(
    {
      name: 'AES-GCM',
      iv: fromBase64url(sealed.iv),
      additionalData: encoder.encode(boundTo),
    },
    key,
    fromBase64url(sealed.data),
  );
  return JSON.parse(decoder.decode(plain));
}

export const encryptOperation = async (
  operation: WorkspaceOperation,
  key: WorkspaceKey,
): Promise<OperationEnvelope> => ({ id: operation.opId, ...(await sealJson(operation, key)) });

/**
 * Rejects when the envelope was not sealed under this key. Whether it holds a valid operation isn't
 * checked here: the log drops invalid ones when it merges.
 */
export const decryptOperation = async (
  envelope: OperationEnvelope,
  key: WorkspaceKey,
): Promise<WorkspaceOperation> => (await openJson(envelope, key)) as WorkspaceOperation;
