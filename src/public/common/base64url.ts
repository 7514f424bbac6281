// Bytes as text: unpadded base64url, as every key, proof, IV and ciphertext travels.

const ALPHABET = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_';
const FOREIGN = 255;
const digits = new Uint8Array(128).fill(FOREIGN);
for (let digit = 0; digit < ALPHABET.length; digit += 1) digits[ALPHABET.charCodeAt(digit)] = digit;

/** Padded standard base64, in which whole files travel. */
export function toBase64(bytes: Uint8Array): string {
  let binary = '';
  for (const byte of bytes) binary += String.fromCharCode(byte);
  return btoa(binary);
}

const asBase64url = (base64: string): string =>
  base64.replaceAll('+', '-').replaceAll('/', '_').replaceAll('=', '');

export const toBase64url = (bytes: Uint8Array): string => asBase64url(toBase64(bytes));

export const fromBase64 = (text: string): Uint8Array<ArrayBuffer> =>
  fromBase64url(asBase64url(text));

/** The bytes of a text; throws when it has a character that base64url has not. */
export function fromBase64url(text: string): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array((text.length * 3) >> 2);
  let length = 0;
  let pending = 0;
  let pendingBits = 0;
  // A whole log is decoded on every first visit; this takes a third of the time of `atob`.
  for (let index = 0; index < text.length; index += 1) {
    const digit = digits[text.charCodeAt(index)] ?? FOREIGN;
    if (digit === FOREIGN) throw new Error('Invalid base64url text');
    pending = (pending << 6) | digit;
    pendingBits += 6;
    if (pendingBits >= 8) {
      pendingBits -= 8;
      bytes[length] = pending >> pendingBits;
      length += 1;
    }
  }
  return bytes;
}
