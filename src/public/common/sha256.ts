// SHA-256 through Web Crypto, which pages and node both have.

export async function sha256Bytes(content: string | Uint8Array<ArrayBuffer>): Promise<Uint8Array> {
  const bytes = typeof content === 'string' ? new TextEncoder().encode(content) : content;
  return new Uint8Array(await crypto.subtle.digest('SHA-256', bytes));
}

export const toHex = (bytes: Uint8Array): string =>
  Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('');

/**
 * The digest in lower-case hex, the form that records and receipts use. A text is hashed as UTF-8.
 */
export const sha256Of = async (content: string | Uint8Array<ArrayBuffer>): Promise<string> =>
  toHex(await sha256Bytes(content));
