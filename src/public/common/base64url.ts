// Bytes as text: unpadded base64url, the form in which keys, proofs, IVs and ciphertexts are sent
// and stored.

const ALPHABET = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_';
const FOREIGN = 255;
const digits = new Uint8Array(128).fill(FOREIGN);
for (let digit = 0; digit < ALPHABET.length; digit += 1) digits[ALPHABET.charCodeAt(digit)] = digit;

/** Padded standard base64, the form in which whole files are sent. */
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

/** The bytes that a base64url text stands for. Throws when it contains any other character. */
export function fromBase64url(text: string): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array((text.length * 3) >> 2);
  let length = 0;
  let pending = 0;
  let pendingBits = 0;
  // Decoded by hand because a whole log is decoded on the first visit, and this takes a third of
  // the time of `atob`.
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
